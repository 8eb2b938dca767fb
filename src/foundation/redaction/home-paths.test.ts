import { expect, test } from 'vitest';
import { redactHomePaths } from './home-paths.ts';

test.each([
  ['/Users/Alice Smith/Library', '/Users/[redacted]/Library'],
  ["open '/home/Alice Smith'", "open '/home/[redacted]'"],
  ['open "C:\\Users\\Alice Smith"', 'open "C:\\Users\\[redacted]"'],
  [String.raw`{"path":"C:\\Users\\Alice Smith\\x"}`, String.raw`{"path":"C:\\Users\\[redacted]\\x"}`],
  ['</Users/Alice Smith>', '</Users/[redacted]>'],
  ['lost /Users/Alice Smith', 'lost /Users/[redacted] Smith'],
  ['d:/uSeRs/alice/x', 'd:/uSeRs/[redacted]/x'],
  ['\\\\files\\Users\\alice\\x', '\\\\files\\Users\\[redacted]\\x'],
  ['\\\\files\\staff\\Users\\alice\\x', '\\\\files\\staff\\Users\\alice\\x'],
  ['(in /home/a.b-c).', '(in /home/[redacted]).'],
  ['https://a.example/HOME/alice', 'https://a.example/HOME/[redacted]'],
  ['/homestead/alice', '/homestead/alice'],
])('%s', (text, expected) => {
  expect(redactHomePaths(text)).toBe(expected);
  expect(redactHomePaths(expected)).toBe(expected);
});

test('spares the names that the caller keeps', () => {
  const keep = (name: string) => name.toLowerCase() === 'public';
  expect(redactHomePaths('C:\\Users\\Public\\a C:\\Users\\eve\\a', keep)).toBe(
    'C:\\Users\\Public\\a C:\\Users\\[redacted]\\a',
  );
});
