/*
 * Runs a language server pool against real child processes and looks at what checks answer, what
 * the servers were sent and which processes still live. The script name picks how a server behaves
 * and is part of its key, so one test can have several servers side by side. A first check merely
 * starts a server, which is why tests go through `withServer` before they expect diagnostics. The
 * servers write what they receive into a journal that `sent` reads back, while `started` keeps the
 * processes in the order they were spawned.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { killChildTree, unexited } from '../../foundation/processes/process-tree.ts';
import type { LspCheckRequest } from './contract.ts';
import { createLspPool, type LspPool } from './lsp-pool.ts';

const SERVER = fileURLToPath(new URL('./testing/language-server.mjs', import.meta.url));
/** Long enough for any machine; no check that is answered waits for it. */
const BUDGET_MS = 60_000;
/**
 * Tries again until the callback stops throwing, so an `expect` inside it serves as the condition
 * to wait for.
 */
const eventually = (check: () => unknown) => vi.waitFor(check, BUDGET_MS);

let pool: LspPool;
let started: ChildProcess[];
let journal: string;
/**
 * The pool reads this through a function at its sweeps, so a test can lower it while servers run.
 */
let idleMs: number;
beforeEach(() => {
  journal = join(mkdtempSync(join(tmpdir(), 'larkpin-servers-')), 'journal');
  started = [];
  idleMs = BUDGET_MS;
  pool = createLspPool({
    start({ script }) {
      if (script === 'nothing') return null;
      const child = spawn(process.execPath, [SERVER, script, journal], { detached: true });
      started.push(child);
      return child;
    },
    stopChild: killChildTree,
    idleMs: () => idleMs,
    sweepMs: 20,
  });
});
afterEach(async () => {
  await pool.stopAll();
  // The folder goes last, because a server that still runs would append to its journal there.
  await eventually(() => expect(started.filter(unexited)).toEqual([]));
  rmSync(join(journal, '..'), { recursive: true });
});

/**
 * The key must be built just as `withServer` builds it, or `ready` would wait for nothing. The
 * space, the plus and the accent in the file name put the matching of escaped URIs to use.
 */
const request = (more: Partial<LspCheckRequest> = {}): LspCheckRequest => ({
  key: `/work\0${more.script ?? 'versioned'}`,
  name: 'mine',
  language: 'python',
  root: '/work',
  file: '/work/app +é.py',
  before: '',
  after: '',
  budgetMs: BUDGET_MS,
  script: 'versioned',
  withhold: text => text.replaceAll('secret', '…'),
  admitted: async () => true,
  ...more,
});
const sent = () =>
  readFileSync(journal, 'utf8')
    .trim()
    .split('\n')
    .map(line => JSON.parse(line));

/** The pool with this server ready to be asked. */
async function withServer(script = 'versioned') {
  // `ready` also settles after a failed start, so scripts that never come up pass through here
  // too.
  expect(await pool.check(request({ script }))).toMatchObject({ status: 'starting', server: 'mine' });
  await pool.ready(`/work\0${script}`);
}

test('tells which errors a write brought and how many it mended', async () => {
  await withServer();
  const first = await pool.check(request({ before: 'bad a\nbad b', after: '\nbad b\nbad secret' }));
  expect(first).toEqual({
    status: 'ok',
    server: 'mine',
    language: 'python',
    ms: expect.any(Number),
    new: [{ line: 3, column: 1, message: 'bad …', source: 'test', code: '7' }],
    new_count: 1,
    fixed_count: 1,
  });
  // The server holds the text of the last write: it is told only what is new.
  const many = Array.from({ length: 25 }, (_, at) => `bad ${at}`).join('\n');
  const second = await pool.check(request({ before: '\nbad b\nbad secret', after: many }));
  // The list stops at 20 errors while the count still tells all 25.
  expect(second).toMatchObject({ new_count: 25, fixed_count: 2, new: { length: 20 } });
  // Four texts make three versions: the second `before` equals the first `after`, so its digest
  // matches and it is not sent again.
  expect(sent().map(({ method, params }) => [method, params.textDocument?.version])).toEqual([
    ['initialize', undefined],
    ['initialized', undefined],
    ['textDocument/didOpen', 1],
    ['textDocument/didChange', 2],
    ['textDocument/didChange', 3],
  ]);
});

test('shows a server one text of a file at a time, and closes the file that was checked longest ago', async () => {
  await withServer();
  // Both checks are for the same file, so the second waits its turn and shows `bad 0` afresh.
  // Interleaved, one check's text would replace the other's before its diagnostics came.
  const answers = await Promise.all(
    ['bad 1', 'bad 2'].map(after => pool.check(request({ before: 'bad 0', after }))),
  );
  expect(answers).toMatchObject([{ new: [{ message: 'bad 1' }] }, { new: [{ message: 'bad 2' }] }]);
  // With the file checked above these make 65 open documents, one more than the client keeps, so
  // the oldest is closed.
  for (let at = 0; at < 64; at++) await pool.check(request({ file: `/work/${at}.py` }));
  const closed = sent().filter(({ method }) => method === 'textDocument/didClose');
  expect(closed).toEqual([
    { method: 'textDocument/didClose', params: { textDocument: { uri: 'file:///work/app%20+%C3%A9.py' } } },
  ]);
});

test.each([
  ['unversioned', BUDGET_MS, 'no_version'],
  ['silent', 1, 'timed_out'],
  ['refusing', BUDGET_MS, 'failed'],
])('a server that is %s gives no wrong answer', async (script, budgetMs, status) => {
  await withServer(script);
  expect(await pool.check(request({ script, budgetMs, after: 'bad' }))).toMatchObject({ status });
});

// A null child leaves a failure mark that one check reports and clears. The hostile header breaks
// the connection, which takes the server out of the pool, so no such report is due.
test.each(['nothing', 'hostile'])('a server that is %s is started anew by a later write', async script => {
  await withServer(script);
  if (script === 'nothing') expect(await pool.check(request({ script }))).toMatchObject({ status: 'failed' });
  await eventually(async () =>
    expect(await pool.check(request({ script }))).toMatchObject({ status: 'starting' }),
  );
});

test('a server that ends while it is asked is a failure, and the next write starts another', async () => {
  await withServer('silent');
  const answer = pool.check(request({ script: 'silent', after: 'bad' }));
  // Once the server has noted the opened file, the check is surely waiting for diagnostics when
  // the process is killed.
  await eventually(() => expect(sent().at(-1).method).toBe('textDocument/didOpen'));
  started[0]!.kill('SIGKILL');
  expect(await answer).toMatchObject({ status: 'failed' });
  await eventually(async () =>
    expect(await pool.check(request({ script: 'silent' }))).toMatchObject({ status: 'starting' }),
  );
});

test('takes no diagnostics for those of a text that the server had not seen', async () => {
  await withServer('hasty');
  const hasty = { script: 'hasty', budgetMs: 200 };
  // `bad 1` goes out as version 1 and is answered for version 2, so this check runs out of time
  // before `bad 2` is shown. The next one sends `bad 3` as version 2 and hears about version 3.
  await pool.check(request({ ...hasty, before: 'bad 1', after: 'bad 2' }));
  expect(await pool.check(request({ ...hasty, before: 'bad 3', after: 'bad 4' }))).toMatchObject({
    status: 'timed_out',
  });
});

test('a server whose permission is never told holds no other server back', async () => {
  let tell = (_: boolean) => {};
  const untold = new Promise<boolean>(resolve => {
    tell = resolve;
  });
  await withServer();
  // From now on a review of this server hangs on its permission; the silent one must still be
  // stopped by its own review.
  await pool.check(request({ admitted: () => untold }));
  await withServer('silent');
  await pool.check(request({ script: 'silent', budgetMs: 1, admitted: async () => false }));
  await eventually(() => expect(started.map(unexited)).toEqual([true, false]));

  // This start hangs before anything is spawned. `stopAll` calls it off and ends the running
  // server, but cannot settle until the permission is told.
  await pool.check(request({ script: 'unversioned', admitted: () => untold }));
  const stopped = pool.stopAll();
  await eventually(() => expect(started.map(unexited)).toEqual([false, false]));
  // Even a yes launches nothing now, since the start was called off: two processes remain the
  // total.
  tell(true);
  await stopped;
  expect(started).toHaveLength(2);
});

test('stops the servers of a folder, those that nobody asks, and those that may not run any more', async () => {
  await withServer();
  await withServer('silent');
  await pool.stopRoot('/other', new Set());
  await pool.stopRoot('/work', new Set(['/work\0versioned']));
  await eventually(() => expect(started.map(unexited)).toEqual([true, false]));

  let admitted = true;
  await pool.check(request({ admitted: async () => admitted }));
  // Listen before the permission is withdrawn, or the exit could be missed.
  const ended = once(started[0]!, 'exit');
  admitted = false;
  await ended;

  await withServer();
  // With zero, any time since the last check is too long, so the next sweep stops the server.
  idleMs = 0;
  await once(started[2]!, 'exit');

  // A start that is called off runs nothing; nor does one that is not admitted.
  await pool.check(request());
  // The start waits for the next turn of the event loop, so this call still comes before the
  // spawn.
  await pool.stopAll();
  await pool.check(request({ admitted: async () => false }));
  await pool.ready('/work\0versioned');
  expect(started).toHaveLength(3);
});
