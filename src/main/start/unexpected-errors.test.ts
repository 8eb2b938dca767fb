/*
 * Plays a process with plain event emitters and checks that faults and broken outputs each find a
 * listener, and that the log leaves out a secret from the message.
 */
import { EventEmitter } from 'node:events';
import { afterEach, expect, test, vi } from 'vitest';
import { surviveUnexpectedErrors } from './unexpected-errors.ts';

afterEach(() => {
  vi.restoreAllMocks();
});

test('the app outlives a fault that nobody expected, and the terminal that it was started from', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const app = Object.assign(new EventEmitter(), { stdout: new EventEmitter(), stderr: new EventEmitter() });
  const captureException = vi.fn();
  surviveUnexpectedErrors(app as unknown as NodeJS.Process, { captureException });

  // Without a listener each of these would throw, as it ends a real process.
  expect(app.emit('unhandledRejection', new Error('for /home/ada?token=abc'))).toBe(true);
  expect(app.emit('uncaughtException', new Error('broken'))).toBe(true);
  app.stdout.emit('error', new Error('EPIPE'));
  app.stderr.emit('error', new Error('EPIPE'));

  // Two reports, for the rejection and the exception: the EPIPE errors of the outputs are
  // swallowed without one.
  expect(captureException).toHaveBeenCalledTimes(2);
  expect(log.mock.calls.flat().join()).not.toContain('abc');
});
