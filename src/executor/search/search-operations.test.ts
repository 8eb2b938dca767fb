/*
 * Drives the two search operations with raw arguments and compares their whole answers. The runner
 * here calls scan in place, so the path from argument checks to real file reads is covered without
 * a worker. Before each test the services are built anew with two shared folders, one holding
 * src/a.ts, and they are removed after it. Tests start from valid arguments and overwrite only
 * what they are about.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { CallArgs } from '../operation.ts';
import { answerOf } from '../testing/answer-of.ts';
import { createTestServices, type TestServices } from '../testing/test-services.ts';
import { scan } from './scan.ts';
import { createSearchClock } from './search-clock.ts';
import { createSearchOperations } from './search-operations.ts';
import type { GlobAnswer, GrepAnswer, SearchFailure } from './search-request.ts';
import type { SearchRunner } from './search-runner.ts';

/** Searches at once, on this thread. */
const runner: SearchRunner = {
  // Nothing polls stepMs of this clock, so a pattern that never came back would block the test run
  // instead of being stopped.
  grep: async request => scan(request, createSearchClock().shared) as GrepAnswer | SearchFailure,
  glob: async request => scan(request, createSearchClock().shared) as GlobAnswer,
};

let services: TestServices;
beforeEach(() => {
  services = createTestServices(['work', 'lib']);
  const { root } = services.main.shared.get('work')!;
  mkdirSync(join(root, 'src'));
  writeFileSync(join(root, 'src', 'a.ts'), 'x');
});
afterEach(() => services.remove());

/**
 * The fractional budget_s is deliberate input: limits need only be finite and not negative, not
 * whole.
 */
const limits = {
  max_results: 10,
  max_files: 10,
  max_file_bytes: 1000,
  line_chars: 10,
  budget_s: 1.5,
  search_timeout_s: 1,
};
const grepArgs = { area: 'root', search_path: '', pattern: 'x', after_path: '', after_line: 0, limits };
const globArgs = { area: 'root', pattern: '**/*.ts', after_path: '', max_results: 10 };
const run = (name: 'fs_grep' | 'fs_glob', args: CallArgs) =>
  answerOf(createSearchOperations(services, runner)[name], services, args);

test('both search the folder that the call names', async () => {
  const found = { matches: [{ file: 'src/a.ts', line_number: 1, line: 'x' }], stopped: null, resume: null };
  expect(await run('fs_grep', grepArgs)).toEqual({ ok: true, ...found, skipped_large_files: 0 });
  // An empty options object is still truthy, so the answer carries options_applied; the call above
  // sends no options and gets no such key.
  expect(await run('fs_grep', { ...grepArgs, options: {} })).toMatchObject({ options_applied: true });
  expect(await run('fs_glob', globArgs)).toEqual({ ok: true, matches: ['src/a.ts'], stopped: false });
  expect(await run('fs_glob', { ...globArgs, folder: 'lib' })).toMatchObject({ matches: [] });
});

const groups = (count: number) => Array.from({ length: count }, () => ['*']);

// Each row is spread over the valid arguments, so a value of undefined replaces the good one. The
// constructor row needs the own-name check: a plain lookup would find the inherited Object
// function, whose result for 1 is truthy. Rows with 8 and 9 groups, or 1000 and 1001 lines, stand
// on either side of a bound.
test.each<[CallArgs, admitted: boolean]>([
  [{ after_line: -1 }, true],
  [{ after_line: 1.5 }, false],
  [{ search_path: null }, false],
  [{ limits: undefined }, false],
  [{ limits: { ...limits, max_files: undefined } }, false],
  [{ limits: { ...limits, budget_s: -1 } }, false],
  [{ limits: { ...limits, budget_s: Number.POSITIVE_INFINITY } }, false],
  [{ options: [] }, false],
  [{ options: { ignore: true } }, false],
  [{ options: { constructor: 1 } }, false],
  [{ options: { include: groups(8), exclude: ['*.js'], before: 1000, after: 0, multiline: true } }, true],
  [{ options: { include: groups(9) } }, false],
  [{ options: { include: [[]] } }, false],
  [{ options: { include: [['']] } }, false],
  [{ options: { exclude: [] } }, false],
  [{ options: { before: 1001 } }, false],
  [{ options: { after: 2.5 } }, false],
  [{ options: { multiline: 1 } }, false],
])('a grep with %j is admitted: %s', async (args, admitted) => {
  const answer = await run('fs_grep', { ...grepArgs, ...args });
  if (admitted) expect(answer).toMatchObject({ ok: true });
  else expect(answer).toEqual({ ok: false, retryable: false, error: 'invalid grep arguments' });
});

test.each([{ max_results: -1 }, { max_results: 2.5 }, { pattern: 1 }, { after_path: undefined }])(
  'a glob with %j is refused',
  async args => {
    const refused = { ok: false, retryable: false, error: 'invalid glob arguments' };
    expect(await run('fs_glob', { ...globArgs, ...args })).toEqual(refused);
  },
);

// The empty list of asked folders pins the order in fs_grep: the pattern is compiled before
// folders.base is called.
test('a bad pattern is refused before any folder is asked for', async () => {
  const answer = await run('fs_grep', { ...grepArgs, pattern: 'a++' });
  const error = 'invalid regex: possessive quantifiers are not supported on this computer';
  expect([answer, services.main.asked]).toEqual([{ ok: false, error }, []]);
});

// The two refusals come from different steps. The first carries a code, so it is made from the
// path verdict; the second has only an error, the shape given to a failure that the runner
// answers.
test('a search path may not name what another computer would read as another file, nor leave the folder', async () => {
  expect(await run('fs_grep', { ...grepArgs, search_path: 'src.' })).toMatchObject({ code: 'invalid_path' });
  expect(await run('fs_grep', { ...grepArgs, search_path: '../lib' })).toEqual({
    ok: false,
    error: 'invalid search path: ../lib',
  });
});
