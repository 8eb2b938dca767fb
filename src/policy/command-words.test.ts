/*
 * Checks how a script splits into plain words, with null for anything more, and how a word is cut
 * down to a program name.
 */
import { expect, test } from 'vitest';
import { programNamed, shellWords } from './command-words.ts';

test.each([
  ["git -C 'a b' status", ['git', '-C', 'a b', 'status']],
  ['say "a \\"b\\" \\c" d\\ e', ['say', 'a "b" \\c', 'd e']],
  ["x'' '' a~b a#b", ['x', '', 'a~b', 'a#b']],
  ['', []],
  ["it's", null],
  ['say "open', null],
  ['say "$HOME"', null],
  ['ls *', null],
  ['ls ~', null],
  ['ls # all', null],
  ['a\nb', null],
  ['a \\', null],
  ['a=$(b)', null],
])('the plain words of %j are %j', (script, words) => {
  expect(shellWords(script)).toEqual(words);
});

// One ending is cut, whatever its case, so node.exe.exe keeps its first .exe.
test.each([
  ['/usr/bin/Git', 'git'],
  ['C:\\Tools\\run.PS1', 'run'],
  ['node.exe.exe', 'node.exe'],
])('%s names %s', (word, program) => {
  expect(programNamed(word)).toBe(program);
});
