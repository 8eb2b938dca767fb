/*
 * Sends writes through fs_write with diagnostics asked for, and checks both what the caller hears
 * and what a language server would have been told. `diagnosed` makes one write and hands back the
 * diagnostics of its answer, while `asked` collects the requests that got as far as the pool.
 * Servers are declared in real settings files, and trust is a digest put on the grant. Both are
 * read while a write runs, so a test prepares them before it calls `diagnosed`.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { managedSettingsReport } from '../../policy/managed-settings-report.ts';
import { readFolderLsp } from '../../settings/lsp-servers.ts';
import { createLoginPath } from '../commands/login-path.ts';
import type { DiagnosticsCheck, LspCheckRequest } from '../language-servers/contract.ts';
import { answerOf } from '../testing/answer-of.ts';
import { createTestServices, type TestServices } from '../testing/test-services.ts';
import { createWriteDiagnostics } from './write-diagnostics.ts';
import { createWriteOperations } from './write-operations.ts';

let services: TestServices;
let root: string;
/** What the pool was asked, and told to stop. */
let asked: LspCheckRequest[];
/**
 * Answers 'starting' at once and starts no process, so that status in an answer proves that the
 * request passed all the checks before the pool.
 */
const pool = {
  check: async (request: LspCheckRequest): Promise<DiagnosticsCheck> => {
    asked.push(request);
    return { status: 'starting', server: request.name, language: request.language, ms: 1 };
  },
  stopRoot: vi.fn(async () => {}),
  stopAll: vi.fn(async () => {}),
};
/**
 * MODE is there to be filled into a server's arguments, and LARKPIN_SECRET to be found missing
 * from the environment of the request.
 */
const env = { PATH: '/usr/bin', MODE: 'strict', LARKPIN_SECRET: 'x' };

beforeEach(() => {
  services = createTestServices(['work', 'lib']);
  // A report has to be known: with null the diagnostics are 'off' before any server is looked up.
  services.main.report = managedSettingsReport({});
  root = services.main.shared.get('work')!.root;
  asked = [];
  vi.clearAllMocks();
});
afterEach(() => services.remove());

const put = (file: string, content: unknown) => {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
};
const declare = (folder: string, servers: Record<string, object>) =>
  put(join(folder, '.larkpin', 'settings.json'), { lspServers: servers });
/**
 * Takes the digest of the folder's servers as they read at this moment, so a test that edits the
 * settings afterwards has withdrawn the trust. The value of `trustedMcp` is there to show that it
 * is not carried along.
 */
const trustFolder = async () => {
  const { digest } = await readFolderLsp(root);
  Object.assign(services.main.shared.get('work')!, { trusted: true, trustedLsp: digest!, trustedMcp: 'm' });
};
const PYTHON = { command: 'python-server', extensions: ['.py'] };

async function diagnosed(relPath = 'app.py', args: object = {}): Promise<unknown> {
  // The login path starts with the shared folder itself, to show that this entry does not reach
  // the server's PATH.
  const writeDiagnostics = createWriteDiagnostics({
    ...services,
    pool,
    env,
    loginPathOutside: createLoginPath({ ...services, loginPath: `${root}:/usr` }),
  });
  const { fs_write } = createWriteOperations({ ...services, writeDiagnostics });
  const call = { area: 'root', rel_path: relPath, content: 'new', diagnose: true, ...args };
  const answer = await answerOf(fs_write, services, call);
  expect(answer).toMatchObject({ ok: true, wrote: relPath });
  return answer.diagnostics;
}

test('asks the server that the person declared, with the text before and after', async () => {
  declare(services.home, { mine: { ...PYTHON, args: ['--mode', '${MODE}'], timeoutMs: 300 } });
  expect(await diagnosed()).toEqual({ status: 'starting', server: 'mine', language: 'python', ms: 1 });
  // The first write found no file, so its `before` is empty. This edit makes sure that the second
  // `before` comes from the disk and not from what the first write left.
  put(join(root, 'app.py'), 'edited by hand');
  await diagnosed();
  expect(asked.map(({ before, after }) => [before, after])).toEqual([
    ['', 'new'],
    ['edited by hand', 'new'],
  ]);
  const [request] = asked;
  expect(request).toMatchObject({ root, file: join(root, 'app.py'), budgetMs: 300, shell: '/bin/bash' });
  expect(request!.script).toContain("'python-server' '--mode' 'strict'");
  // Of the login path `${root}:/usr` only /usr is left, and it stands before the /usr/bin of the
  // person's own PATH.
  expect(request!.env).toEqual({ PATH: '/usr:/usr/bin', MODE: 'strict' });
  // 'strict' came into the arguments through a variable, so it is blanked out of whatever the
  // server says.
  expect(request!.withhold('mode strict was set')).toBe('mode … was set');
  expect(await request!.admitted()).toBe(true);
  // Same name and command, but without the arguments and the time limit: the digest differs, and
  // the earlier request is no longer admitted.
  declare(services.home, { mine: PYTHON });
  expect(await request!.admitted()).toBe(false);
});

describe('a folder’s own server', () => {
  beforeEach(() => declare(root, { theirs: PYTHON, mine: { ...PYTHON, extensions: ['.go'] } }));

  test('runs only while the person trusts the folder’s servers as they read now', async () => {
    expect(await diagnosed()).toEqual({ status: 'untrusted', server: 'theirs', language: 'python' });
    await trustFolder();
    // The context that `services.call` returns holds the `used` list, which shows what the answer
    // was made to depend on.
    const calls = vi.spyOn(services, 'call');
    expect(await diagnosed()).toMatchObject({ status: 'starting', server: 'theirs' });
    // Its answer is held to that trust until it has left this computer.
    const { trusted, trustedLsp, trustedMcp } = calls.mock.results[0]!.value.used.at(-1);
    expect([trusted, trustedLsp, trustedMcp]).toEqual([true, expect.any(String), undefined]);
    expect(await asked[0]!.admitted()).toBe(true);
    declare(root, { theirs: { ...PYTHON, args: ['changed'] } });
    expect(await asked[0]!.admitted()).toBe(false);
    expect(await diagnosed()).toMatchObject({ status: 'untrusted' });
  });

  test('is hidden by one of the person’s under the same name, also for files that only it serves', async () => {
    await trustFolder();
    // The folder's `mine` serves .go and is trusted, the person's serves .rs. The name is settled
    // before the extension, so main.go is left without a server.
    declare(services.home, { mine: { ...PYTHON, extensions: ['.rs'] } });
    expect(await diagnosed('main.go')).toEqual({ status: 'no_server', language: '.go' });
  });
});

// Each row spoils one condition after a fitting server was declared, so its answer has no other
// cause. The byte 0xff never occurs in UTF-8, which makes the old content unreadable as text: that
// is 'failed', not 'off'.
test.each<[string, unknown, () => void]>([
  ['commands are off', { status: 'off' }, () => (services.main.commands = 'off')],
  ['no report is known', { status: 'off' }, () => (services.main.report = null)],
  [
    'commands have rules',
    { status: 'off' },
    () => (services.main.report = { ...managedSettingsReport({}), bypassOff: true }),
  ],
  [
    'the folder is for files only',
    { status: 'off' },
    () => Object.assign(services.main.shared.get('work')!, { filesOnly: true }),
  ],
  [
    'the file was no text',
    { status: 'failed' },
    () => writeFileSync(join(root, 'app.py'), Buffer.from([0xff])),
  ],
])('asks no server when %s', async (_, answer, prepare) => {
  declare(services.home, { mine: PYTHON });
  prepare();
  expect(await diagnosed()).toEqual(answer);
  expect(asked).toEqual([]);
});

test('names what it misses', async () => {
  declare(services.home, { mine: { ...PYTHON, args: ['${NOT_SET}'] } });
  // A variable without a value stops the server from being started, but the answer still names it.
  expect(await diagnosed()).toEqual({ status: 'failed', server: 'mine', language: 'python' });
  expect(await diagnosed('notes.TXT')).toEqual({ status: 'no_server', language: '.txt' });
  expect(await diagnosed('Makefile')).toEqual({ status: 'no_server' });
  // Only the value true asks for diagnostics. With 'yes' the file is written and the answer has no
  // such field.
  expect(await diagnosed('app.py', { diagnose: 'yes' })).toBeUndefined();
});
