/*
 * Tests the glob expression from three sides: fixed examples, agreement with a plain recursive
 * matcher, and the time it takes on hard input. The recursive matcher shares no code with the
 * expression, so the two agree only when both read the wildcards alike.
 */
import fc from 'fast-check';
import { describe, expect, test } from 'vitest';
import { pathGlobRegex } from './path-glob.ts';

const matches = (glob: string, path: string) => pathGlobRegex(glob).test(path);

describe('path globs', () => {
  // Each row holds a glob, a path it matches and one it does not. In "[!]" the search for the
  // closing bracket starts past the first member, so none is found and all three characters stand
  // for themselves.
  test.each([
    ['*.ts', 'a.ts', 'src/a.ts'],
    ['/src/*.ts', 'src/a.ts', 'src/lib/a.ts'],
    ['**/*.ts', 'src/lib/a.ts', 'src/lib/a.js'],
    ['**/*.ts', 'a.ts', 'a.ts/b'],
    ['src/**/a.ts', 'src/a.ts', 'srca.ts'],
    ['src/**', 'src/lib/a\nb', 'src'],
    ['a?c', 'a😀c', 'a/c'],
    ['\\*', '*', 'a'],
    ['a\\', 'a\\', 'a'],
    ['[a-c]', 'b', 'd'],
    ['[!a-c]', 'd', 'b'],
    ['[^a]', 'b', 'a'],
    ['[!a]', 'b', '/'],
    ['[]a]', ']', 'b'],
    ['[!]a]', 'b', ']'],
    ['[\\]', '\\', '[\\]'],
    ['[a-]', '-', 'b'],
    ['[', '[', ''],
    ['[!]', '[!]', 'a'],
    ['a.c', 'a.c', 'abc'],
  ])('%j matches %j and not %j', (glob, path, other) => {
    expect(matches(glob, path)).toBe(true);
    expect(matches(glob, other)).toBe(false);
  });

  // The RegExp constructor throws on a backwards range, and the glob then becomes an expression
  // that can match nothing, not even its own text.
  test('matches nothing when a range runs backwards', () => {
    expect(['b', 'z', 'a', '[z-a]'].filter(path => matches('[z-a]', path))).toEqual([]);
  });

  // The tokens are chosen to put wildcards next to each other and to slashes, where sections are
  // merged or keep their first match. The leading slash is removed for the recursive matcher
  // because the expression drops it too.
  test('agrees with trying every way to spread the wildcards', () => {
    const token = fc.constantFrom('a', 'b', '/', '?', '*', '**', '**/', 'a/', '*b');
    const glob = fc.array(token, { maxLength: 8 }).map(tokens => tokens.join(''));
    const path = fc.array(fc.constantFrom('a', 'b', '/'), { maxLength: 9 }).map(units => units.join(''));
    fc.assert(
      fc.property(glob, path, (glob, path) => {
        expect(matches(glob, path)).toBe(everyWay(glob.replace(/^\//, ''), path));
      }),
      { numRuns: 5000 },
    );
  });

  // No path here holds a "b", so each match must fail at the very end. An expression free to retry
  // every split between its wildcards would go through a huge number of them first.
  test('takes no time to speak of on names made to slow it down', () => {
    const started = performance.now();
    expect(matches(`${'*a'.repeat(30)}b`, 'a'.repeat(250))).toBe(false);
    expect(matches(`${'**a'.repeat(30)}b`, 'a'.repeat(250))).toBe(false);
    expect(matches(`${'**/a/'.repeat(30)}b`, 'a/'.repeat(500))).toBe(false);
    expect(matches(`${'****/a'.repeat(9)}b`, 'a/'.repeat(500))).toBe(false);
    expect(performance.now() - started).toBeLessThan(1000);
  });
});

function everyWay(glob: string, path: string): boolean {
  if (glob === '') return path === '';
  const ends = Array.from({ length: path.length + 1 }, (_, end) => end);
  const rest = (length: number, allowed: (covered: string) => boolean) =>
    ends.some(end => allowed(path.slice(0, end)) && everyWay(glob.slice(length), path.slice(end)));
  if (glob.startsWith('**/')) return rest(3, covered => covered === '' || covered.endsWith('/'));
  if (glob.startsWith('**')) return rest(2, () => true);
  if (glob.startsWith('*')) return rest(1, covered => !covered.includes('/'));
  if (glob.startsWith('?')) return path !== '' && path[0] !== '/' && everyWay(glob.slice(1), path.slice(1));
  return path[0] === glob[0] && everyWay(glob.slice(1), path.slice(1));
}
