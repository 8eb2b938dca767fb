/*
 * Checks how a header is cut from a definition's text, how the argument hint is taken from it, and
 * that reading from disk gives out the header alone.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { argumentHint, readDefinitionHeader } from './definition-headers.ts';
import { splitLeadingFrontmatter } from './front-matter.ts';

// A lone fence gives null because the search for the closing one starts behind its line end, at
// index 4 in a text of length 3.
test.each([
  ['---\na: b\n---\nbody', { header: '---\na: b\n---', inner: 'a: b', rest: '\nbody' }],
  ['\ufeff--- \t\n---', { header: '--- \t\n---', inner: '', rest: '' }],
  ['---\r\na: b\r\n---\r\nbody', { header: '---\r\na: b\r\n---', inner: 'a: b', rest: '\r\nbody' }],
  ['---', null],
  ['---\na: b\n', null],
  ['----\na\n---\n', null],
  [' ---\na\n---\n', null],
])('splits %j', (text, split) => {
  expect(splitLeadingFrontmatter(text)).toEqual(split);
});

// A value that YAML reads as a list or a number, or a header it cannot parse, falls back to the
// key's own line. The limit of 200 counts code points, though each emoji takes two code units.
test.each([
  ['argument-hint: "[file]"', '[file]'],
  ['argument-hint: [file] # one', '[file]'],
  ['argument-hint: 5', '5'],
  ['argument-hint: |\n  one\n  two\t three', 'one two three'],
  ['argument-hint: |\n  one\nbroken: "', null],
  ["broken: \"\nargument-hint: 'a b' # c", 'a b'],
  ['  argument-hint: x\nbroken: "', null],
  [`argument-hint: ${'😀'.repeat(201)}`, '😀'.repeat(200)],
  ['other: x', null],
])('takes the hint of %j', (inner, hint) => {
  expect(argumentHint(`---\n${inner}\n---`)).toBe(hint);
});

test('sends no more of a definition than its header, and nothing behind a link', async () => {
  const folder = await realpath(mkdtempSync(join(tmpdir(), 'larkpin-headers-')));
  try {
    writeFileSync(join(folder, 'a.md'), '---\r\nname: a\r\n---\r\nprivate');
    writeFileSync(join(folder, 'long.md'), `---\n${'x'.repeat(9_000)}\n---\n`);
    symlinkSync(join(folder, 'a.md'), join(folder, 'link.md'));
    const read = (path: string) => readDefinitionHeader(folder, path);
    expect(await read('a.md')).toEqual({ path: 'a.md', text: '---\nname: a\n---' });
    // The closing fence lies beyond the 8,192 characters that are read, so the header counts as
    // unclosed and its text is empty.
    expect(await read('long.md')).toEqual({ path: 'long.md', text: '' });
    expect(await read('link.md')).toBeNull();
    expect(await read('missing.md')).toBeNull();
  } finally {
    rmSync(folder, { recursive: true });
  }
});
