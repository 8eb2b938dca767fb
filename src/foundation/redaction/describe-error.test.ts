import { expect, test } from 'vitest';
import { describeStartupDiagnostic, describeUnknownError } from './describe-error.ts';

const NO_REASON = 'The startup step failed without reporting a reason.';

const unreadable = new Error('x');
Object.defineProperty(unreadable, 'message', {
  get() {
    throw new Error('gone');
  },
});

test.each([
  [new TypeError(' bad '), 'TypeError: bad'],
  [Object.assign(new Error(''), { name: '' }), `Error: ${NO_REASON}`],
  [unreadable, `Error: ${NO_REASON}`],
  [' null ', NO_REASON],
  [undefined, NO_REASON],
  [Object.create(null), NO_REASON],
  [' plain text ', 'plain text'],
  [42, '42'],
])('describes %#', (thrown, expected) => {
  expect(describeUnknownError(thrown)).toBe(expected);
});

test('prefers the stack for a failed start', () => {
  const error = new Error('boom');
  expect(describeStartupDiagnostic(error)).toBe(error.stack);
  error.stack = ' ';
  expect(describeStartupDiagnostic(error)).toBe('Error: boom');
});
