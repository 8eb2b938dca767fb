/*
 * Runs `scan` on small trees written to disk and checks what a match shows, which files are
 * searched, and how a stopped search is taken up again. Each test gets a fresh workspace `ws`
 * inside a fresh folder `top`, which leaves room for files that lie outside the workspace. `put`
 * fills it, and `grep` and `glob` build whole requests from a few arguments, each with a new
 * clock. One test passes the path separator by hand, to check Windows behaviour on other systems.
 */
import { execFileSync } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { globFiles } from './glob-files.ts';
import { scan } from './scan.ts';
import { createSearchClock } from './search-clock.ts';
import type { GlobAnswer, GrepAnswer, GrepLimits, GrepRequest } from './search-request.ts';
import { searchRoot } from './search-root.ts';

let top: string;
let ws: string;
// A test may reassign `ws`, as the one about links does, because both variables are set anew here.
beforeEach(() => {
  top = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-scan-')));
  ws = join(top, 'ws');
  mkdirSync(ws);
});
afterEach(() => rmSync(top, { recursive: true, force: true }));

function put(files: Record<string, string>): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(ws, path)), { recursive: true });
    writeFileSync(join(ws, path), content);
  }
}

/**
 * Low enough that a test can reach a limit with little data, yet high enough that the others are
 * not stopped by one.
 */
const LIMITS: GrepLimits = {
  max_results: 100,
  max_files: 100,
  max_file_bytes: 1000,
  line_chars: 100,
  budget_s: 60,
  search_timeout_s: 5,
};

/**
 * The result is cast to `GrepAnswer` even when `scan` returns an error object, so tests of
 * refusals compare the whole value and do not read `matches`.
 */
function grep(
  pattern: string,
  { limits, ...request }: Partial<Omit<GrepRequest, 'limits'>> & { limits?: Partial<GrepLimits> } = {},
) {
  // `limits` is taken out of the overrides and merged last, so a test that changes one limit keeps
  // the other defaults.
  const whole: GrepRequest = {
    kind: 'grep',
    ws,
    searchPath: '.',
    pattern,
    afterPath: '',
    afterLine: 0,
    ...request,
    limits: { ...LIMITS, ...limits },
  };
  return scan(whole, createSearchClock().shared) as GrepAnswer;
}

const placesOf = ({ matches }: GrepAnswer) =>
  matches.map(({ file, line_number }) => `${file}:${line_number}`);

function glob(pattern: string, maxResults = 100, afterPath = ''): GlobAnswer {
  return scan({ kind: 'glob', ws, pattern, afterPath, maxResults }, createSearchClock().shared) as GlobAnswer;
}

describe('what a match shows', () => {
  test('its line, cut by characters, and the lines around it', () => {
    put({ a: 'one\r\ntwo\rx😀😀y\nfour 4\nfive' });
    const opts = { before: 1, after: 2 };
    // Line breaks may be `\r\n`, `\r` or `\n`, which makes `x` the third line. The cut counts
    // whole characters: `x` and two emoji are 3, though they take 5 UTF-16 units. `two` fits
    // exactly, so only the lines after the match set `context_truncated`.
    expect(grep('x', { opts, limits: { line_chars: 3 } })).toEqual({
      matches: [
        {
          file: 'a',
          line_number: 3,
          line: 'x😀😀',
          line_truncated: true,
          context_before: ['two'],
          context_after: ['fou', 'fiv'],
          context_truncated: true,
        },
      ],
      stopped: null,
      resume: null,
      skipped_large_files: 0,
    });
    // At the edges of the file a context key is missing altogether, not an empty list, and the
    // flags for cut lines appear only when something was cut.
    expect(grep('one|five$', { opts: { before: 1, after: 1 } }).matches).toEqual([
      { file: 'a', line_number: 1, line: 'one', context_after: ['two'] },
      { file: 'a', line_number: 5, line: 'five', context_before: ['four 4'] },
    ]);
  });

  test('all its lines, when it may span several', () => {
    put({ a: 'a\nb\nc\r\nd\ne\n' });
    // The file has `\r\n` after `c`, yet `\n` in the pattern matches it and the shown text holds a
    // plain `\n`.
    const { matches } = grep('c\\nd\\ne', { opts: { multiline: true } });
    expect(matches).toEqual([{ file: 'a', line_number: 3, line: 'c\nd\ne', end_line_number: 5 }]);
    expect(placesOf(grep('$', { opts: { multiline: true } }))).toEqual(['a:5']);
  });

  test('the marks of a file that is not clean UTF-8', () => {
    writeFileSync(join(ws, 'a'), Buffer.from([0xef, 0xbb, 0xbf, 0x61, 0xff, 0x0a]));
    expect(grep('a').matches[0]!.line).toBe('\ufeffa\ufffd');
    expect(placesOf(grep('\ufffd'))).toEqual(['a:1']);
  });
});

describe('where a search looks', () => {
  test('through the files of a folder before its sub-folders, in the order of names', () => {
    put({ 'b/z': 'x', 'a/a/a': 'x', 'a/b': 'x', z: 'x', 'a.txt': 'x', '\ufffd': 'x', '😀': 'x' });
    expect(placesOf(grep('x'))).toEqual(['a.txt:1', 'z:1', '\ufffd:1', '😀:1', 'a/b:1', 'a/a/a:1', 'b/z:1']);
  });

  test("not in other people's files, unless they are asked for", () => {
    put({ 'node_modules/a': 'x', 'lib/.git/b': 'x', 'lib/c': 'x', 'Node_modules/d': 'x' });
    // The comparison of folder names minds letter case, so `Node_modules` is searched like any
    // other folder.
    expect(placesOf(grep('x'))).toEqual(['Node_modules/d:1', 'lib/c:1']);
    expect(placesOf(grep('x', { searchPath: 'node_modules' }))).toEqual(['node_modules/a:1']);
    expect(placesOf(grep('x', { searchPath: join(ws, 'lib/c') }))).toEqual(['lib/c:1']);
    // A glob differs from a grep here: it does list `node_modules`, but `**` does not reach into
    // `.git`.
    expect(glob('**/[ab]').matches.sort()).toEqual(['node_modules/a']);
  });

  test('never outside the folder', () => {
    writeFileSync(join(top, 'secret'), 'x');
    put({ 'in/file': 'x' });
    symlinkSync('../secret', join(ws, 'out'));
    symlinkSync('..', join(ws, 'up'));
    symlinkSync('in', join(ws, 'folder'));
    symlinkSync('in/file', join(ws, 'link'));
    symlinkSync('loop', join(ws, 'loop'));
    // Opening a pipe that nobody writes to would block, so a search that did not pass over it
    // would hang here.
    execFileSync('mkfifo', [join(ws, 'pipe')]);
    // A link to a file inside the workspace is searched under its own name. The link `folder` is
    // not entered, or its file would be listed twice.
    expect(placesOf(grep('x'))).toEqual(['link:1', 'in/file:1']);
    expect(glob('**').matches.sort()).toEqual(['in/file', 'link']);
    for (const searchPath of ['..', 'up', '../secret', 'out', top, 'loop']) {
      expect(grep('x', { searchPath })).toEqual({ error: `invalid search path: ${searchPath}` });
    }
    // A linked folder may be named as the search path when it leads inside; its files are then
    // reported under their real path.
    expect(placesOf(grep('x', { searchPath: 'folder' }))).toEqual(['in/file:1']);
    // The shared folder itself, replaced by a link since the call was let in.
    ws = join(ws, 'folder');
    expect(glob('**').matches).toEqual([]);
    expect(grep('x')).toEqual({ error: 'invalid search path: .' });
  });

  test('only in the files that are included and not excluded', () => {
    put({ 'a.ts': 'x', 'a.js': 'x', 'src/b.ts': 'x', 'src/b.test.ts': 'x', 'src/lib/c.ts': 'x' });
    const found = (include: string[][], exclude?: string[]) =>
      placesOf(grep('x', { searchPath: 'src', opts: { include, ...(exclude && { exclude }) } }));
    expect(found([['*.ts']])).toEqual(['src/b.test.ts:1', 'src/b.ts:1', 'src/lib/c.ts:1']);
    expect(found([['*.ts', '*.js'], ['src/*']], ['*.test.*'])).toEqual(['src/b.ts:1']);
    // A reversed range matches no name and does not make the request fail.
    expect(found([['[z-a]']])).toEqual([]);
  });
});

test('a pattern too large for the engine is refused like any other', () => {
  put({ a: 'ab' });
  // At 100,000 characters the pattern is below the translator's own limit of 500,000, so the
  // refusal comes from the engine. The bound of 50 characters shows that the message does not
  // quote the pattern.
  expect(grep('a*'.repeat(50_000))).toEqual({
    error: expect.stringMatching(/^invalid regex: .{1,50}$/),
  });
});

describe('where a search stops, and how the next one goes on', () => {
  test('after enough results', () => {
    put({ a: 'x\nx\ny\nx\n', 'b/c': 'x' });
    const first = grep('x', { limits: { max_results: 2 } });
    expect([placesOf(first), first.stopped]).toEqual([['a:1', 'a:2'], 'results']);
    expect(first.resume).toEqual({ after_path: 'a', after_line: 2 });
    expect(placesOf(grep('x', { afterPath: 'a', afterLine: 2 }))).toEqual(['a:4', 'b/c:1']);
    expect(placesOf(grep('x', { afterPath: 'a', afterLine: -1 }))).toEqual(['b/c:1']);
    // Even a limit of 0 lets one result through, so that a caller who keeps resuming gets further.
    expect(placesOf(grep('x', { limits: { max_results: 0 } }))).toEqual(['a:1']);
  });

  test('after enough files, large ones not among them', () => {
    put({ a: 'x'.repeat(1001), b: 'x', c: 'x' });
    // `a` has 1001 bytes, one above the limit. It is counted as skipped and does not use up the
    // single file allowed, which is `b`.
    expect(grep('x', { limits: { max_files: 1 } })).toMatchObject({
      stopped: 'files',
      resume: { after_path: 'b' },
      skipped_large_files: 1,
    });
    // No file was tried, so there is no path to go on from and `after_path` is null.
    expect(grep('x', { limits: { max_files: 0 } }).resume).toEqual({ after_path: null });
  });

  test('a file at the limit of its size is read whole, also beyond what most files need', () => {
    // 200,000 lines of two bytes and a final `x` make 400,001 bytes, exactly the limit used next;
    // one byte less and the file is skipped.
    put({ a: `${'y\n'.repeat(200_000)}x` });
    expect(placesOf(grep('x', { limits: { max_file_bytes: 400_001 } }))).toEqual(['a:200001']);
    const everyLine = grep('y', { limits: { max_file_bytes: 400_001, max_results: 1e6 } });
    expect(everyLine.matches).toHaveLength(200_000);
    expect(grep('x', { limits: { max_file_bytes: 400_000 } })).toMatchObject({ skipped_large_files: 1 });
  });

  test.each([false, true])('out of time, every call still goes further (multiline: %s)', multiline => {
    put({ a: 'x\ny\nx\n', b: 'y\ny', 'c/d': 'y\nx' });
    const found: string[] = [];
    let resume: GrepAnswer['resume'] = { after_path: '', after_line: 0 };
    for (let calls = 0; resume; calls++) {
      // Ends the test with a failure if a call returns the place it started from, which would
      // otherwise loop forever.
      expect(calls).toBeLessThan(12);
      const { after_path, after_line = -1 } = resume;
      const answer = grep('x', {
        afterPath: after_path!,
        afterLine: after_line,
        opts: { multiline },
        limits: { budget_s: 0 },
      });
      found.push(...placesOf(answer));
      resume = answer.resume;
    }
    // Exact equality shows that no match is lost or given twice where one call ends and the next
    // begins.
    expect(found).toEqual(['a:1', 'a:3', 'c/d:2']);
  });
});

test('on Windows, letter case and backslashes do not hide where a file lies', () => {
  const root = searchRoot(ws, '\\');
  expect(root.holds(`${ws.toUpperCase()}\\a`)).toBe(true);
  // `-2` makes a sibling whose path begins with the same text as the root, so a bare prefix
  // comparison would wrongly accept it.
  expect([root.holds(`${ws}-2\\a`), root.holds(top), root.holds(null)]).toEqual([false, false, false]);
  expect([root.relative(`${ws}\\a\\b`), root.relative(ws)]).toEqual(['a/b', '.']);
  put({ 'a\\b': '' });
  const request = { kind: 'glob', ws, pattern: 'a\\b', afterPath: '', maxResults: 9 } as const;
  // With a backslash as separator a name that contains one is not offered, while with a slash it
  // is an ordinary character of the name.
  expect(globFiles(request, '\\').matches).toEqual([]);
  expect(globFiles(request, '/').matches).toEqual(['a\\b']);
});

describe('pages of a glob', () => {
  test('hold the smallest paths, each page newest first', () => {
    put({ a: '', b: '', 'b/../c': '', 'd/e': '', f: '' });
    // Gives the files times 0 to 4 seconds in the order of their paths, so newest first is the
    // reverse of path order.
    for (const [index, path] of ['a', 'b', 'c', 'd/e', 'f'].entries())
      utimesSync(join(ws, path), index, index);
    // The page is chosen by path, `a` and `b`, and only then sorted by time. `resume_after` is
    // therefore the largest path of the page, not the last one listed.
    expect(glob('**', 2)).toEqual({ matches: ['b', 'a'], stopped: true, resume_after: 'b' });
    expect(glob('**', 2, 'b')).toEqual({ matches: ['d/e', 'c'], stopped: true, resume_after: 'd/e' });
    expect(glob('**', 2, 'd/e')).toEqual({ matches: ['f'], stopped: false });
    // `stopped` tells whether anything was left out: a page of size 0 is stopped when a match
    // exists, but not when there is none.
    expect(glob('**', 0)).toEqual({ matches: [], stopped: true });
    expect(glob('none', 0)).toEqual({ matches: [], stopped: false });
  });

  // Only Linux takes such a name.
  test.runIf(process.platform === 'linux')('name no file whose name is not clean UTF-8', () => {
    put({ 'a\ufffd': '' });
    writeFileSync(Buffer.concat([Buffer.from(join(ws, 'b')), Buffer.from([0xe9])]), '');
    expect(glob('*').matches).toEqual(['a\ufffd']);
  });

  test('pass over a folder only when none of its paths can come into the page', () => {
    put({ 'a/0': '', 'a-b/0': '', 'b/0': '' });
    for (let count = 1; count < 1100; count++) writeFileSync(join(ws, 'a', `${count}`), '');
    // The folder `a` sorts before `a-b`, but the path `a-b/0` sorts before `a/0`, because `-`
    // precedes `/`. Folders cannot be taken in plain name order.
    expect(glob('**', 1)).toEqual({ matches: ['a-b/0'], stopped: true, resume_after: 'a-b/0' });
    expect(glob('**', 1, 'a-b/0')).toEqual({ matches: ['a/0'], stopped: true, resume_after: 'a/0' });
    // Paths compare as text, so `a/999` is the last of the 1,100 in `a`, after `a/1099`, and only
    // `b/0` remains.
    expect(glob('**', 1, 'a/999')).toEqual({ matches: ['b/0'], stopped: false });
  });

  // `*` and `**` pass over names that begin with a dot unless the pattern spells the dot out. A
  // leading `./` and a doubled slash change nothing, and a pattern that names only a folder finds
  // no files.
  test.each([
    ['*.ts', ['a.ts']],
    ['./**//*.ts', ['a.ts', 'src/a.ts']],
    ['.*/*', ['.hid/a.ts']],
    ['src/**', ['src/a.ts']],
    ['src', []],
    ['src/', []],
    ['.', []],
  ])('%j finds %j', (pattern, matches) => {
    put({ 'a.ts': '', '.b.ts': '', 'src/a.ts': '', '.hid/a.ts': '' });
    expect(glob(pattern).matches.sort()).toEqual(matches);
  });
});
