/*
 * Checks the translation of Python patterns by its results: what a compiled pattern finds in a
 * text, the words of a refusal, and the texts that a match is certain to hold. The tables of
 * matches go through `compiled`, which throws when a pattern is refused, and then through
 * `finditerSpans` for the start and end offsets. The tables of refusals call `compilePythonRegex`
 * directly, because there the error object is the expected answer.
 */
import { describe, expect, test } from 'vitest';
import { finditerSpans } from './finditer-spans.ts';
import { compilePythonRegex } from './python-regex.ts';

/**
 * A refusal comes back as a value, not as an exception. Throwing it here makes a row whose pattern
 * is wrongly refused fail with the reason, not with a missing `regex`.
 */
function compiled(pattern: string) {
  const result = compilePythonRegex(pattern);
  if ('error' in result) throw new Error(result.error);
  return result;
}

const spans = (pattern: string, text: string) => [...finditerSpans(compiled(pattern).regex, text)];
const found = (pattern: string, text: string) =>
  spans(pattern, text).map(([start, end]) => text.slice(start, end));

describe('patterns mean what they mean in Python', () => {
  // A row lists its matches completely and in order, so one too many fails as well. `a$` finds
  // only the last `a` of `a\na\n`, since `$` is written out as `(?=\n?$)`. After eleven `(a)`
  // groups, `\12` means the twelfth group: an octal escape would need a leading 0 or three octal
  // digits.
  test.each<[pattern: string, text: string, matches: string[]]>([
    ['(?i)abc', 'xABC', ['ABC']],
    ['(?i)(?s)a.b', 'A\nB', ['A\nB']],
    ['(?i:a)b', 'Ab AB', ['Ab']],
    ['(?i)(?-i:a)b', 'aB AB', ['aB']],
    ['(?i:é)É', 'ÉÉ éé', ['ÉÉ']],
    ['(?u)a', 'a', ['a']],
    ['a.b', 'a\nb a\rb a\u2028b', ['a\rb', 'a\u2028b']],
    ['(?m)^b', 'a\nb', ['b']],
    ['^b', 'a\nb', []],
    ['a$', 'a\na\n', ['a']],
    ['(?m)a$', 'a\na\n', ['a', 'a']],
    ['a\\Z', 'a\n', []],
    ['\\d+', '12٣', ['12٣']],
    ['\\w+', 'é_1-x', ['é_1', 'x']],
    ['\\bé\\b', 'é éa', ['é']],
    ['\\Ba', 'aa a', ['a']],
    ['a\\sb', 'a\u00a0b', ['a\u00a0b']],
    ['(a)\\1', 'aa', ['aa']],
    ['(?P<n>a|b)(?P=n)', 'ab bb', ['bb']],
    ['(a)(?:x|\\1)', 'aax', ['aa']],
    [`${'(a)'.repeat(11)}(b)\\12`, `${'a'.repeat(11)}bb`, [`${'a'.repeat(11)}bb`]],
    ['\\012|\\0|[\\1]|\\101', '\n\0\u0001A', ['\n', '\0', '\u0001', 'A']],
    ['ba{,2}', 'baaa', ['baa']],
    ['a{x}|{|a{}', 'a{x}{', ['a{x}', '{']],
    ['a+?', 'aa', ['a', 'a']],
    ['(?#note)a(?#b)*', 'aa', ['aa', '']],
    ['[a[b]+', 'b[a', ['b[a']],
    ['[]a]+', 'a]b', ['a]']],
    ['[^]a]', ']ab', ['b']],
    ['[a\\-z]+[+--]', 'a-z,', ['a-z,']],
    ['[\\w-]+', 'é-1 ', ['é-1']],
    ['[\\b\\x41-\\u0043]+', '\bABCD', ['\bABC']],
    ['\\U0001F600\\-', '😀-', ['😀-']],
    ['\\p{Lu}\\P{Lu}', 'aBc', ['Bc']],
    ['(?i)i', 'iIİı', ['i', 'I', 'İ']],
    ['(?i)I', 'iIİı', ['i', 'I', 'ı']],
    ['(?i)İ', 'iIİı', ['i', 'İ']],
    ['(?i)ı', 'iIİı', ['I', 'ı']],
    ['(?i)[a-z]', 'Kİı', ['K', 'İ']],
    ['(?i)[^a-z]', 'Kİı', ['ı']],
    ['(?i)[İı]', 'iIİıj', ['i', 'I', 'İ', 'ı']],
    ['(?i)[а-я]+\\p{Nd}', 'ПриВет1', ['ПриВет1']],
    ['(?i)K', 'k\u212a', ['k', '\u212a']],
  ])('%j in %j', (pattern, text, matches) => {
    expect(found(pattern, text)).toEqual(matches);
  });

  test('an empty match never splits a character', () => {
    const starts = (pattern: string) => spans(pattern, 'a😀b').map(([start]) => start);
    // Offsets count UTF-16 units: `a` is at 0, the emoji takes 1 and 2, `b` is at 3 and the end is
    // 4. Offset 2 would split the emoji, so it must not appear. `\B` finds nothing because all
    // four remaining places lie between a word character and something else.
    expect([starts(''), starts('\\B'), starts('(?!😀)')]).toEqual([[0, 1, 3, 4], [], [0, 3, 4]]);
  });
});

describe('what has no equal is refused by name', () => {
  // Covers more than groups that are truly optional. In `((a))\2` the inner group does take part,
  // but it is refused because a capture inside another group records no alternative; in `(a\1)`
  // the group is not closed yet.
  const notPart = 'backreferences to a group that may not take part in the match';
  test.each([
    ['x(?i)y', 'inline flags must be at the start of the pattern'],
    ['(?#c)(?i)y', 'inline flags must be at the start of the pattern'],
    ['(?x)a b', 'the inline flag "x" is not supported on this computer'],
    ['(?i-)a', "bad inline flags: no flags after '-'"],
    ['(?i-s-m:a)', "bad inline flags: a second '-'"],
    ['(?i-i:a)', 'bad inline flags: flag turned on and off'],
    ['a\\', 'the pattern ends with a backslash'],
    ['\\q', 'bad escape \\q'],
    ['[\\8]', 'bad escape \\8'],
    ['\\x4', 'incomplete escape \\x4'],
    ['\\p', 'incomplete escape \\p'],
    ['\\P{Lu', 'incomplete escape \\P'],
    ['[a', 'unterminated character set'],
    ['[]', 'unterminated character set'],
    ['(?P<n', 'unterminated group name'],
    ['(?P<n>a)(?P=n', 'unterminated group reference'],
    ['(?#a', 'unterminated comment'],
    ['[\\W]', '\\W inside a character set is not supported on this computer'],
    [
      '(?i)[İ]',
      'an ignore-case set with a dotted or dotless I but no ASCII i is not supported on this computer',
    ],
    ...[
      ['(a)?\\1', notPart],
      ['(a){0,1}\\1', notPart],
      ['(a)|\\1', notPart],
      ['((a))\\2', notPart],
      ['\\1(a)', notPart],
      ['(a\\1)', notPart],
      ['(?P=n)', notPart],
      ['(?i)(a)\\1', 'backreferences under ignore-case'],
      ['(?i)\\p{Lu}', 'Unicode property escapes under ignore-case'],
      ['\\N{DIGIT ONE}', 'named characters (\\N{...})'],
      ['[[:alpha:]]', 'POSIX classes like [:alpha:]'],
      ['a++', 'possessive quantifiers'],
      ['a{2}+', 'possessive quantifiers'],
      ['a{e<=1}', 'fuzzy matching constraints'],
      ['a{1<=e}', 'fuzzy matching constraints'],
      ['(?>a)', 'atomic groups'],
      ['(?(1)a|b)', 'conditional groups'],
      ['(?|a)', 'branch reset groups'],
      ['(?1)', 'recursive patterns'],
      ['(?&n)', 'recursive patterns'],
      ["(?'name'x)", 'the group "(?\'na"'],
    ].map(([pattern, constructs]) => [pattern!, `${constructs} are not supported on this computer`]),
  ])('%j', (pattern, reason) => {
    expect(compilePythonRegex(pattern!)).toEqual({ error: `invalid regex: ${reason}` });
  });

  // These rows expect no fixed wording, since most of the message may come from the engine and can
  // differ between its versions.
  test.each([
    'a)',
    ')(',
    '(?P<=a>b)',
    '*a',
    'a**',
    '\\b*',
    '[z-a]',
    '[\\w-a]',
    '(a',
    'a{3,2}',
    '\\p{Nonsense}',
    '\\UFFFFFFFF',
  ])('%j is refused in the words of the engine', pattern => {
    // Allowing no slash shows that `invalidRegex` cut away the translated source, which the engine
    // quotes between slashes.
    expect(compilePythonRegex(pattern)).toEqual({ error: expect.stringMatching(/^invalid regex: [^/]+$/) });
  });
});

test('a long pattern is judged at once', () => {
  const started = performance.now();
  expect(compilePythonRegex(`[${'[:'.repeat(50_000)}`)).toHaveProperty('error');
  // Each `\b` is written out as a lookahead with several word sets, so 100,000 characters grow
  // past the limit of 500,000 and are refused before the engine sees them.
  expect(compilePythonRegex('\\b'.repeat(50_000))).toHaveProperty('error');
  // This one stays below the limit, at about 400,000 characters, and compiles. Its last
  // alternative is empty, so no text is certain.
  expect(compilePythonRegex('a|'.repeat(200_000))).toHaveProperty('required', null);
  expect(performance.now() - started).toBeLessThan(3000);
});

test('ignoring case in a group pairs the same characters as the engine does', () => {
  const engine = (set: string) => new RegExp(set, 'iu');
  const texts = Array.from({ length: 0x600 }, (_, index) => String.fromCodePoint(index + 0x80));
  for (const set of ['[à-ž]', '[α-ω]', '[^а-я]']) {
    const { regex } = compiled(`(?i:${set})`);
    const differing = texts.filter(text => regex.test(text) !== engine(set).test(text) && !/[İı]/.test(text));
    expect(differing).toEqual([]);
  }
});

// The longest certain stretch wins: `abc*defg` offers `ab` and `defg`, and keeps the latter. Under
// ignore-case letters give no exact text, so `(?i)user_id = 12` keeps ` = 12` and `(?i)ab` an
// empty one. Forty words exceed the limit of 32 texts and give null.
test.each([
  ['foo', ['foo']],
  ['foo|barb', ['foo', 'barb']],
  ['foo|\\d', null],
  ['\\bab(cde|fgh)?i', ['ab']],
  ['x(cde|fgh)+', ['cde', 'fgh']],
  ['abc?', ['ab']],
  ['abc*defg', ['defg']],
  ['abc+d', ['abc']],
  ['(?=abc)', null],
  ['a\\n', ['a']],
  ['(?i)ab', ['']],
  ['(?i)user_id = 12', [' = 12']],
  ['(?:a|b', null],
  [Array.from({ length: 40 }, (_, index) => `word${index}`).join('|'), null],
])('every match of %j holds one of %j', (pattern, texts) => {
  const result = compilePythonRegex(pattern);
  const required = 'error' in result ? null : result.required;
  expect(required?.map(({ exact }) => exact) ?? null).toEqual(texts);
});
