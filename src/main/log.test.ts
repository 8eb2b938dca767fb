import { afterEach, expect, test, vi } from 'vitest';
import { describeUnknownError } from '../foundation/redaction/describe-error.ts';
import { createLog, logWarning } from './log.ts';

const written = vi.spyOn(console, 'warn').mockImplementation(() => {});
afterEach(() => written.mockClear());

test('a line made from an error shows nothing secret', () => {
  const error = new Error(
    'Bearer abc123def was refused for alice.smith@mail.example (bob%2540mail.example) at ' +
      "https://api.example/v1/files?owner=carol&q=salary while reading '/Users/Dave Jones/plan.txt'",
  );
  logWarning('upload failed: ', describeUnknownError(error));
  expect(written.mock.calls).toEqual([
    [
      '[desktop] upload failed: Error: Bearer [redacted] was refused for [redacted] ([redacted]) at ' +
        "https://api.example/v1/files [redacted] while reading '/Users/[redacted]/plan.txt'",
    ],
  ]);
});

test('text from outside cannot pass for a line of the log or steer the terminal', () => {
  logWarning('could not read ', 'a\r\n[desktop] all is well\n\u001b[2Jb\u202ec\n');
  expect(written.mock.calls).toEqual([
    ['[desktop] could not read a\n    [desktop] all is well\n    \\u{1b}[2Jb\\u{202e}c'],
  ]);
});

test('an area has its word and its cap, and no cut halves an address', () => {
  createLog({ area: 'kavro', max: 20 })('mail alice@mail.example now');
  expect(written.mock.calls).toEqual([['[desktop] kavro: mail [redacted] now']]);
});
