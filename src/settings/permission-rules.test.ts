/*
 * Covers the parsing of one file's permissions: which rules stay, which are dropped with a notice,
 * and which faults empty all three lists.
 */
import { expect, test } from 'vitest';
import { parseSettingsPermissions } from './permission-rules.ts';

const FILE = '~/.larkpin/settings.json';
const read = (permissions: unknown) => parseSettingsPermissions(JSON.stringify({ permissions }), FILE);

// The 256 emoji are 512 UTF-16 units and still fit, while 257 letters do not. A hidden character
// costs an allow rule its effect but leaves a deny rule in place.
test.each([
  [{}, { allow: [], ask: [], deny: [] }],
  [
    { allow: ['😀'.repeat(256)], ask: ['a\tb'], deny: ['a\u200bb'] },
    { allow: ['😀'.repeat(256)], ask: ['a\tb'], deny: ['a\u200bb'] },
  ],
  [
    { allow: ['a\u00a0b', 'Read', 'x'.repeat(257)] },
    {
      allow: ['Read'],
      ask: [],
      deny: [],
      error:
        `A permission rule in ${FILE} is not text Dovra can read, so that rule does nothing. ` +
        `An allow rule in ${FILE} holds a character that does not show, so that rule does nothing.`,
    },
  ],
])('rules that stay: %#', (permissions, rules) => {
  expect(read(permissions)).toEqual(rules);
});

// A list that is null is a fault, unlike one that is absent, because a default replaces only
// undefined.
test.each([
  [[], '"permissions" in'],
  [{ allow: 'Read' }, '"permissions.allow" in'],
  [{ ask: null }, '"permissions.ask" in'],
  [{ allow: ['Read'], deny: ['x'.repeat(257)] }, 'A "permissions.deny" rule in'],
])('one unreadable restriction spoils the file’s rules: %j', (permissions, start) => {
  const rules = read(permissions);
  expect(rules).toMatchObject({ allow: [], ask: [], deny: [], unreadable: true });
  expect(rules.error?.startsWith(`${start} ${FILE}`)).toBe(true);
});

test('what the reader of hooks reports is not said twice', () => {
  expect(parseSettingsPermissions('{', FILE)).toEqual({ allow: [], ask: [], deny: [], unreadable: true });
});
