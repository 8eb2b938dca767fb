/*
 * Compares `scan` with a Python script over one random tree of files. `beforeAll` builds the tree
 * under `root`; the test then draws patterns, hands all of them to a single Python process as
 * JSON, and repeats each search here page by page. The helpers at the end follow the resume values
 * until none is left, so paging is tested together with matching. All random values come from
 * `sample`, which makes a failing run repeatable with the same seed.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import fc from 'fast-check';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { scan } from './scan.ts';
import { createSearchClock } from './search-clock.ts';
import type { GlobAnswer, GrepAnswer } from './search-request.ts';

/**
 * Searches a made-up tree for made-up patterns, here and in Python: the same matches in the same order. Another SEED in
 * the environment makes up others.
 */

const SEED = Number(process.env.SEED ?? 20);
/**
 * The salt gives each use its own stream: with seed 20, salts 1 to 4 become 2001 to 2004. Keep
 * salts below 100, or they run into those of the next seed.
 */
const sample = <T>(values: fc.Arbitrary<T>, count: number, salt: number) =>
  fc.sample(values, { numRuns: count, seed: SEED * 100 + salt });
const joined = (parts: fc.Arbitrary<string>, minLength: number, maxLength: number) =>
  fc.array(parts, { minLength, maxLength }).map(list => list.join(''));

// ── A tree ──────────────────────────────────────────────────────────────────────────────────────────────

const name = joined(
  fc.constantFrom('a', 'b', 'B', '.', '-', '_', '[', ']', '!', '*', '\\', ' ', 'é', '\ufffd', '😀', '\n'),
  1,
  4,
);
/**
 * The two dot names are dropped because `join` would resolve them, and a `..` could place a file
 * outside `root`.
 */
const path = fc.array(
  name.filter(text => text !== '.' && text !== '..'),
  { minLength: 1, maxLength: 4 },
);
const content = joined(
  fc.oneof(
    {
      weight: 6,
      arbitrary: fc.constantFrom('a', 'b', 'ab', 'foo', 'é', 'É', 'ß', '1', '٣', ' ', '_', '-', '😀', '{'),
    },
    { weight: 2, arbitrary: fc.constantFrom('\n', '\r', '\r\n', '\n\n') },
  ),
  0,
  40,
);
const malformed = Buffer.from([0xef, 0xbb, 0xbf, 0x61, 0xff, 0xe2, 0x82, 0x0a, 0x62, 0xf0, 0x9f, 0x0d, 0x61]);

let root: string;

beforeAll(() => {
  // The temporary folder may itself be reached through a link. `scan` is given the real path,
  // because a workspace that is a link is refused.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-search-')));
  const texts = sample(content, 80, 1);
  // Indexes 0, 10 and so on up to 70 get the malformed bytes, so up to eight of the 80 paths test
  // decoding.
  for (const [index, names] of sample(path, 80, 2).entries()) {
    try {
      const file = join(root, ...names);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, index % 10 === 0 ? malformed : texts[index]!);
    } catch {
      // The name is taken by a folder, or one on the way by a file.
    }
  }
  // The fixed names below cannot collide with the generated ones, whose characters do not include
  // the letters they need.
  mkdirSync(join(root, 'node_modules'), { recursive: true });
  writeFileSync(join(root, 'node_modules', 'a'), 'ab');
  writeFileSync(join(root, 'linked'), 'foo a\nb');
  // One link stays inside the tree, one leaves it and one leads nowhere, so both sides must agree
  // on which to follow.
  symlinkSync('linked', join(root, 'link-inside'));
  symlinkSync('/etc/hostname', join(root, 'link-outside'));
  symlinkSync('missing', join(root, 'link-nowhere'));
});

afterAll(() => rmSync(root, { recursive: true, force: true }));

// ── Patterns ────────────────────────────────────────────────────────────────────────────────────────────

const character = fc.constantFrom(
  'a',
  'b',
  'f',
  'o',
  'foo',
  'é',
  'É',
  'ß',
  '1',
  ' ',
  '_',
  '-',
  '😀',
  '\\n',
  '\\{',
  '\\x61',
);
const oneOf = fc.constantFrom(
  '.',
  '\\w',
  '\\W',
  '\\d',
  '\\D',
  '\\s',
  '\\S',
  '[a-f]',
  '[^a\\n]',
  '[\\w-]',
  '[^\\s1]',
  '[]é]',
);
const place = fc.constantFrom('^', '$', '\\b', '\\B', '\\A', '\\Z', '(?=a)', '(?!b)', '(?<=a)', '(?<!o)');
const quantifier = fc.constantFrom('*', '+', '?', '*?', '+?', '??', '{2}', '{,2}', '{1,}', '{1,3}?');
/**
 * `foo` is left out because a quantifier after it would repeat only its last letter; here it
 * applies to the whole chosen text.
 */
const repeated = fc
  .tuple(
    fc.oneof(
      character.filter(text => text !== 'foo'),
      oneOf,
    ),
    quantifier,
  )
  .map(parts => parts.join(''));
/**
 * `character` is listed twice to be drawn twice as often, in two cases of five, which keeps more
 * patterns able to match the small tree.
 */
const simple = fc.oneof(character, character, oneOf, place, repeated);
/**
 * Both alternatives start with a literal, so a repeated group always consumes something. For
 * example `(?i:`, `a`, `\d`, `b` and `+` give `(?i:a\d|b)+`.
 */
const group = fc
  .tuple(
    fc.constantFrom('(', '(?:', '(?i:', '(?s:', '(?m:', '(?-i:'),
    character,
    joined(simple, 0, 2),
    character,
    fc.constantFrom('', '+', '?', '{2}'),
  )
  .map(([open, first, rest, other, times]) => `${open}${first}${rest}|${other})${times}`);
/**
 * `fc.option` sometimes yields null, which means no second alternative. The global flags stand in
 * front of everything, the only place where the translator accepts them.
 */
const regex = fc
  .tuple(
    fc.constantFrom('', '', '', '(?i)', '(?m)', '(?s)', '(?ims)'),
    joined(fc.oneof({ weight: 4, arbitrary: simple }, { weight: 1, arbitrary: group }), 1, 5),
    fc.option(joined(simple, 1, 3)),
  )
  .map(([flags, first, other]) => flags + first + (other === null ? '' : `|${other}`));

const globPart = fc.oneof(
  { weight: 1, arbitrary: fc.constant('**') },
  {
    weight: 4,
    arbitrary: joined(
      fc.constantFrom('a', 'b', 'B', '.', '*', '*', '?', '[ab]', '[!a]', '[]-]', '[', '\\', 'é', '😀'),
      1,
      4,
    ),
  },
);
const globPattern = fc
  .array(
    globPart.filter(text => text !== '.' && text !== '..'),
    { minLength: 1, maxLength: 4 },
  )
  .map(parts => parts.join('/'));

// ── The comparison ──────────────────────────────────────────────────────────────────────────────────────

test('finds what Python finds, page by page', ({ skip }) => {
  if (spawnSync('python3', ['--version']).status !== 0) skip('python3 is not installed');
  const greps = sample(fc.tuple(regex, fc.boolean()), 150, 3);
  const globs = sample(globPattern, 120, 4);
  // All patterns go to one process, which spares a start of Python for each of them. The large
  // `maxBuffer` of 256 MiB keeps long answers from ending the process early.
  const python = spawnSync('python3', [fileURLToPath(new URL('testing/python-search.py', import.meta.url))], {
    input: JSON.stringify({ root, grep: greps, glob: globs }),
    encoding: 'utf8',
    maxBuffer: 2 ** 28,
  });
  // Checked before the output is parsed, so that a Python traceback is shown and not a JSON error
  // that hides it.
  expect(python.stderr).toBe('');
  const expected: { grep: ([string, number, number][] | null)[]; glob: string[][] } = JSON.parse(
    python.stdout,
  );

  let compared = 0;
  for (const [index, [pattern, multiline]] of greps.entries()) {
    const matches = expected.grep[index]!;
    // Python's own module refuses some patterns that its extensions know.
    if (matches === null) continue;
    // The pattern and its mode are part of both objects only so that a failure shows which search
    // went wrong.
    expect({ pattern, multiline, matches: everyGrepPage(pattern, multiline, 20) }).toEqual({
      pattern,
      multiline,
      matches,
    });
    // Adds 1 for a pattern with matches and 0 for one without, however many matches there are.
    compared += Math.sign(matches.length);
  }
  for (const [index, pattern] of globs.entries()) {
    const matches = expected.glob[index]!;
    expect({ pattern, matches: everyGlobPage(pattern, 5) }).toEqual({ pattern, matches });
    compared += Math.sign(matches.length);
  }
  // Guards against a run that proves nothing: of at most 270 patterns, more than 120 must have
  // found something on both sides.
  expect(compared).toBeGreaterThan(120);
});

function everyGrepPage(pattern: string, multiline: boolean, max_results: number): [string, number, number][] {
  // Small pages of 20 results or 30 files force many resumptions, while the generous time limits
  // should keep the clock from ending a page.
  const limits = {
    max_results,
    max_files: 30,
    max_file_bytes: 1e6,
    line_chars: 100,
    budget_s: 60,
    search_timeout_s: 5,
  };
  const found: [string, number, number][] = [];
  let afterPath = '';
  let afterLine = 0;
  for (;;) {
    const request = {
      kind: 'grep',
      ws: root,
      searchPath: '.',
      pattern,
      afterPath,
      afterLine,
      limits,
      opts: { multiline },
    } as const;
    const answer = scan(request, createSearchClock().shared);
    if ('error' in answer) throw new Error(`${pattern}: ${answer.error}`);
    const { matches, resume } = answer as GrepAnswer;
    for (const { file, line_number, end_line_number = line_number } of matches)
      found.push([file, line_number, end_line_number]);
    if (!resume) return found;
    // A resume value without `after_line` means that the file is finished. It becomes -1, since 0
    // would search the same file again from its start.
    afterPath = resume.after_path!;
    afterLine = resume.after_line ?? -1;
  }
}

/** In the order of the paths: a page by itself is shown newest first. */
function everyGlobPage(pattern: string, maxResults: number): string[] {
  const found: string[] = [];
  for (let afterPath: string | undefined = ''; afterPath !== undefined; ) {
    const answer = scan(
      { kind: 'glob', ws: root, pattern, afterPath, maxResults },
      createSearchClock().shared,
    ) as GlobAnswer;
    found.push(...answer.matches.sort((a, b) => Buffer.compare(Buffer.from(a), Buffer.from(b))));
    afterPath = answer.resume_after;
  }
  return found;
}
