/*
 * Runs searches through the real runner, with the worker bundled in memory from its entry and
 * handed over as text. One temporary folder serves all tests. They check that a step which takes
 * too long ends as too_expensive while other searches still answer, and that a worker which dies
 * still yields an answer.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { GrepRequest } from './search-request.ts';
import { createSearchRunner, type SearchRunner } from './search-runner.ts';

let ws: string;
let runner: SearchRunner;

beforeAll(async () => {
  // The request wants the folder at its real path, and the system's temporary folder may itself be
  // reached through a link.
  ws = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-runner-')));
  // Without a c in the line, (a+)+c can fail only after trying the splits of the run of letters;
  // 60 letters alone have 2^59.
  writeFileSync(join(ws, 'a'), `${'a'.repeat(60)}\nb\n`);
  const entry = fileURLToPath(new URL('../../entries/search-worker.ts', import.meta.url));
  const options = { bundle: true, platform: 'node', format: 'cjs', target: 'node20', write: false } as const;
  const { outputFiles } = await build({ ...options, entryPoints: [entry] });
  runner = createSearchRunner(outputFiles[0]!.text);
});
afterAll(() => rmSync(ws, { recursive: true, force: true }));

function request(pattern: string, search_timeout_s: number, multiline = false): GrepRequest {
  const limits = {
    max_results: 9,
    max_files: 9,
    max_file_bytes: 999,
    line_chars: 9,
    budget_s: 9,
    search_timeout_s,
  };
  return {
    kind: 'grep',
    ws,
    searchPath: '.',
    pattern,
    afterPath: '',
    afterLine: 0,
    limits,
    opts: { multiline },
  };
}

test.each([false, true])(
  'a runaway pattern is stopped while others search (multiline: %s)',
  async multiline => {
    // The runaway is not awaited yet, so the others start while it is under way.
    const started = performance.now();
    const runaway = runner.grep(request('(a+)+c|(a+)+$', 0.5, multiline)).then(answer => {
      return { answer, after: performance.now() - started };
    });
    const others = [
      await runner.grep(request('b', 5)),
      await runner.glob({ kind: 'glob', ws, pattern: '*', afterPath: '', maxResults: 9 }),
    ];
    const othersAfter = performance.now() - started;
    expect(others).toMatchObject([{ matches: [{ line: 'b' }] }, { matches: ['a'] }]);
    const { answer, after } = await runaway;
    expect(answer).toEqual({ error: 'too_expensive' });
    // If the others end after 120 ms the bound is 500, the timeout itself; if after 700 ms, it is
    // 699.
    expect(after).toBeGreaterThan(Math.max(500, othersAfter - 1));
  },
);

test('globs that take too long are stopped like a pattern', async () => {
  const deep = join(ws, 'aaaa/'.repeat(24));
  mkdirSync(deep, { recursive: true });
  writeFileSync(join(deep, 'a'), '');
  // Calling the runner directly bypasses the limit of 256 globs. Each glob ends in b, which the
  // deep file's path does not.
  const include = [Array.from({ length: 10_000 }, () => `${'**/*a'.repeat(6)}b`)];
  expect(await runner.grep({ ...request('b', 0.02), opts: { include } })).toEqual({ error: 'too_expensive' });
});

test.each([
  ["throw new TypeError('x')", 'search failed: TypeError'],
  ['process.exit(7)', 'search failed: the search stopped (7)'],
])('a worker that ends by %j answers all the same, every time', async (script, error) => {
  const broken = createSearchRunner(script);
  // Repeating on one runner shows that a dead worker does not spoil the next search.
  for (let time = 0; time < 3; time++) expect(await broken.grep(request('a', 5))).toEqual({ error });
});
