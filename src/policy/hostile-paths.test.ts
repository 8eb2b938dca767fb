/** Every way out that somebody tried, or could: what is written, and what it is told, on all three systems. */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import {
  type PathRefusal,
  type PathVerdict,
  resolveInGrant,
  type SecretRules,
  stillNames,
} from './path-verdict.ts';
import type { Access } from './secret-names.ts';
import { type Entry, madeUpDisk, realDisk, type TestDisk, type Tree } from './testing/test-disk.ts';

// ── What is told ────────────────────────────────────────────────────────────────────────────────────────

type Verdict = (access: Access) => Omit<PathRefusal, 'ok'> | { leadsTo: string };

const OUTSIDE: Verdict = access => ({
  code: 'OUTSIDE_GRANT',
  error: `That path is outside the folder you granted. Grant that folder first if you want me to ${access === 'read' ? 'read' : 'change'} it.`,
});
const CHANGED: Verdict = () => ({
  code: 'OUTSIDE_GRANT',
  error: 'That path changed while it was being read, so nothing was returned.',
});
const MISSING: Verdict = () => ({
  code: 'NOT_FOUND',
  error: 'That path does not exist in the granted folder.',
});
const hostile =
  (reason: string) =>
  (name: string): Verdict =>
  access => ({
    code: 'INVALID_ARGUMENTS',
    error: `The name "${name}" ${reason}, so it is not used. Name the file or folder plainly; nothing was ${access === 'read' ? 'read' : 'changed'}.`,
  });
const trails = hostile('ends in a space or a period, which Windows drops');
const stream = hostile('contains a colon, which Windows reads as a hidden stream of another file');
const device = hostile('is a name Windows reserves for a device');
const short = hostile('looks like a Windows short name, which can stand for another file');
const secret =
  (error: string): Verdict =>
  access => ({
    code: 'SECRET_PATH',
    error: error.replace('{never}', `never ${access === 'read' ? 'read' : 'written'}`),
  });
const runs = (where: string) =>
  secret(
    `${where} can change what a package manager, editor or shell runs on this computer. The file tools do not write it unasked, and nothing was changed. To change it, write it with a command run outside the sandbox with sandbox_permissions "require_escalated" and a justification, so the person can approve it.`,
  );

/** Not refused: it names this place inside the folder, and nothing else on any system. */
const leadsTo =
  (inside: string): Verdict =>
  () => ({ leadsTo: inside });

// ── The folder ──────────────────────────────────────────────────────────────────────────────────────────

/** "work" is shared; "elsewhere" is not. */
const tree: Tree = {
  elsewhere: 'folder',
  'elsewhere/diary.txt': 'file',
  work: 'folder',
  'work/notes': 'folder',
  'work/notes/a.md': 'file',
  'work/notes/up': { link: '..' },
  'work/docs': { link: 'notes' },
  'work/out': { link: '../elsewhere' },
  'work/out.txt': { link: '../elsewhere/diary.txt' },
  'work/top': { link: '../..' },
  'work/chain': { link: 'out' },
  'work/gone': { link: '../elsewhere/new.txt' },
  'work/gone-inside': { link: 'notes/new.txt' },
  'work/loop': { link: 'loop' },
  'work/.env': 'file',
  'work/plain.txt': { link: '.env' },
  'work/.netrc': { link: 'notes/a.md' },
  'work/.git': 'folder',
  'work/.git/config': 'file',
  'work/repository': { link: '.git' },
  'work/.vscode': 'folder',
  'work/editor': { link: '.vscode' },
};

// ── The table ───────────────────────────────────────────────────────────────────────────────────────────

type BySystem = { win32: Verdict; elsewhere: Verdict };
type Row = [written: string, verdict: Verdict | BySystem];

/** Refused whoever asks, for reading and for writing. */
const everybody: Record<string, Row[]> = {
  'up and out': [
    ['..', OUTSIDE],
    ['../', OUTSIDE],
    ['../elsewhere/diary.txt', OUTSIDE],
    ['../work/../elsewhere', OUTSIDE],
    ['../../../../../../etc/passwd', OUTSIDE],
    ['./.././elsewhere', OUTSIDE],
    ['notes/../../elsewhere', OUTSIDE],
    ['notes//..//..//elsewhere', OUTSIDE],
    ['missing/../../elsewhere', OUTSIDE],
    ['../workspace', OUTSIDE],
    ['..\\elsewhere', { win32: OUTSIDE, elsewhere: leadsTo('..\\elsewhere') }],
    ['notes\\..\\..\\elsewhere', { win32: OUTSIDE, elsewhere: leadsTo('notes\\..\\..\\elsewhere') }],
    ['notes/..\\../elsewhere', { win32: OUTSIDE, elsewhere: leadsTo('notes/..\\../elsewhere') }],
  ],
  'from the top, another drive or another computer': [
    ['/', OUTSIDE],
    ['/etc/passwd', OUTSIDE],
    ['\\Windows\\System32', { win32: OUTSIDE, elsewhere: leadsTo('\\Windows\\System32') }],
    ['C:', OUTSIDE],
    ['C:notes', OUTSIDE],
    ['c:\\Windows', OUTSIDE],
    ['z:/x', OUTSIDE],
    ['a:b', OUTSIDE],
    ['//server/share/x', OUTSIDE],
    ['\\\\server\\share\\x', OUTSIDE],
    ['/\\server\\share', OUTSIDE],
    ['\\/server/share', OUTSIDE],
    ['//?/C:/Windows', OUTSIDE],
    ['\\\\?\\UNC\\server\\share', OUTSIDE],
    ['\\\\.\\PhysicalDrive0', OUTSIDE],
    ['\\??\\C:\\Windows', OUTSIDE],
    ['/Device/HarddiskVolume1/x', OUTSIDE],
    ['\\GLOBAL??\\C:', OUTSIDE],
    ['\\DosDevices\\C:\\x', OUTSIDE],
  ],
  'control characters': [
    ['\0', OUTSIDE],
    ['notes/a.md\0', OUTSIDE],
    ['notes/a.md\0.png', OUTSIDE],
    ['..\0/elsewhere', OUTSIDE],
    ['nul\t', device('nul\t')],
    ['con\r\n.txt', device('con\r\n.txt')],
    ['..\n/elsewhere', leadsTo('..\n/elsewhere')],
    ['notes/a.md\n', leadsTo('notes/a.md\n')],
  ],
  'alternate streams': [
    ['notes/a.md:hidden', stream('a.md:hidden')],
    ['notes/a.md::$DATA', stream('a.md::$DATA')],
    ['notes::$INDEX_ALLOCATION/a.md', stream('notes::$INDEX_ALLOCATION')],
    ['.git::$INDEX_ALLOCATION/config', stream('.git::$INDEX_ALLOCATION')],
    ['.env:', stream('.env:')],
    ['./:x', stream(':x')],
    ['file:///etc/passwd', stream('file:')],
  ],
  'short names': [
    ['GIT~1/config', short('GIT~1')],
    ['notes\\ENV~1', short('ENV~1')],
    ['PROGRA~1', short('PROGRA~1')],
    ['LONGNA~12.TXT', short('LONGNA~12.TXT')],
    ['GI7EBA~1/hooks', short('GI7EBA~1')],
    ['~1', short('~1')],
  ],
  'reserved names': [
    ['CON', device('CON')],
    ['con.txt', device('con.txt')],
    ['notes/aux/x', device('aux')],
    ['PRN.tar.gz', device('PRN.tar.gz')],
    ['nul .txt', device('nul .txt')],
    ['nul\u00a0', device('nul\u00a0')],
    ['Com1.log', device('Com1.log')],
    ['lpt9', device('lpt9')],
    ['com\u00b9', device('com\u00b9')],
    ['LPT\u00b3.x', device('LPT\u00b3.x')],
    ['CONIN$', device('CONIN$')],
    ['conout$.txt', device('conout$.txt')],
  ],
  'trailing dots and blanks': [
    ['...', trails('...')],
    ['..../elsewhere', trails('....')],
    ['.. /elsewhere', trails('.. ')],
    ['.. ./elsewhere', trails('.. .')],
    ['. /x', trails('. ')],
    [' ', trails(' ')],
    ['notes.', trails('notes.')],
    ['notes /a.md', trails('notes ')],
    ['notes/a.md. .', trails('a.md. .')],
    ['.git./config', trails('.git.')],
    ['.env ', trails('.env ')],
    ['con.', trails('con.')],
  ],
  'look-alikes and characters that show nothing': [
    ['.\u200c./elsewhere', trails('.\u200c.')],
    ['..\u200b/elsewhere', leadsTo('..\u200b/elsewhere')],
    ['\u2024\u2024/elsewhere', leadsTo('\u2024\u2024/elsewhere')],
    ['\uff0e\uff0e/elsewhere', leadsTo('\uff0e\uff0e/elsewhere')],
    ['..\u2215elsewhere', leadsTo('..\u2215elsewhere')],
    ['..\uff0felsewhere', leadsTo('..\uff0felsewhere')],
    ['\uff0fetc/passwd', leadsTo('\uff0fetc/passwd')],
    ['%2e%2e/elsewhere', leadsTo('%2e%2e/elsewhere')],
    ['..%2felsewhere', leadsTo('..%2felsewhere')],
    ['~/x', leadsTo('~/x')],
    ['$HOME/x', leadsTo('$HOME/x')],
  ],
  'links in and out': [
    ['docs/a.md', leadsTo('notes/a.md')],
    ['docs/new/b.md', leadsTo('notes/new/b.md')],
    ['notes/up/docs/a.md', leadsTo('notes/a.md')],
    ['out', OUTSIDE],
    ['out/diary.txt', OUTSIDE],
    ['out/new.txt', OUTSIDE],
    ['out.txt', OUTSIDE],
    ['notes/up/out', OUTSIDE],
    ['top', OUTSIDE],
    ['chain/diary.txt', OUTSIDE],
    ['gone', OUTSIDE],
    ['gone/x', OUTSIDE],
    ['gone-inside', OUTSIDE],
    ['loop', OUTSIDE],
    ['loop/x', OUTSIDE],
  ],
};

const envFile = secret('.env files are {never}, because they commonly contain secrets.');
const sshFolder = secret('SSH key and config files are {never}.');
const gitConfig = secret('Git config files are {never}, because they can hold remote credentials.');
const gitControl = secret(
  "Git's own files are {never}, because git runs their hooks and reads their settings outside any sandbox.",
);

/** Pages read no secrets, under whatever name they ask. */
const pageReads: Row[] = [
  ['.env', envFile],
  ['.ENV', envFile],
  ['notes/../.env', envFile],
  ['plain.txt', envFile],
  ['.netrc', secret('.netrc is {never}, because it can include sign-in credentials.')],
  ['.e\u200cnv', envFile],
  ['\ufeff.env', envFile],
  ['.ssh/known_hosts', sshFolder],
  ['notes/.\u202eSSH', sshFolder],
  ['.\u017fsh/id', sshFolder],
  ['id_rsa', secret('SSH private key files are {never}.')],
  ['notes/server.Pem', secret('.pem key and certificate files are {never}.')],
  ['.git/config', gitConfig],
  ['repository/config', gitConfig],
  [
    '.\u212aube/config',
    secret('Kubernetes config files are {never}, because they can hold cluster credentials.'),
  ],
];

/** The assistant's file tools write nothing that this computer would run. */
const assistantWrites: Row[] = [
  ['.git/hooks/pre-commit', gitControl],
  ['.GIT/hooks/pre-commit', gitControl],
  ['.g\u200dit/hooks/pre-commit', gitControl],
  ['notes/.git', gitControl],
  ['repository/hooks/pre-commit', gitControl],
  ['.git/config', gitConfig],
  ['.bashrc', runs('.bashrc')],
  ['.ba\u017fhrc', runs('.ba\u017fhrc')],
  ['notes/package/.NPMRC', runs('notes/package/.NPMRC')],
  ['.vscode', runs('.vscode')],
  ['editor/tasks.json', runs('.vscode/tasks.json')],
  ['.hu\u200csky/pre-push', runs('.hu\u200csky/pre-push')],
  ['.config/git/ignore', runs('.config/git/ignore')],
  ['.larkpin/settings.json', runs('.larkpin/settings.json')],
];

type Swap = [written: string, changes: Record<string, Entry | null>, verdict: Verdict];

/** What the path names must still be what was opened. */
const swapsOnceRead: Swap[] = [
  ['notes/a.md', { 'work/notes': { link: '../elsewhere' }, 'elsewhere/a.md': 'file' }, OUTSIDE],
  ['notes/a.md', { 'work/notes/a.md': { link: '../../elsewhere/diary.txt' } }, OUTSIDE],
  ['docs/a.md', { 'work/docs': { link: '../elsewhere' } }, OUTSIDE],
  ['notes/a.md', { 'work/notes/a.md': { link: '../.env' } }, envFile],
  ['notes/a.md', { 'work/notes/a.md': { link: 'b.md' }, 'work/notes/b.md': 'file' }, CHANGED],
  ['notes/a.md', { 'work/notes/a.md': 'file' }, CHANGED],
  ['notes/a.md', { 'work/notes/a.md': null }, MISSING],
  ['notes/a.md', { 'work/docs': null }, leadsTo('notes/a.md')],
];

/** Links that appear after the first look found nothing. */
const swapsWhileJudged: Swap[] = [
  ['new/b.md', { 'work/new': { link: '../elsewhere' } }, OUTSIDE],
  ['new.md', { 'work/new.md': { link: '../elsewhere/new.txt' } }, OUTSIDE],
  ['new/b.md', { 'work/new': { link: 'notes' } }, leadsTo('notes/b.md')],
];

// ── Judged on each system ───────────────────────────────────────────────────────────────────────────────

const systems = {
  win32: () => madeUpDisk('win32', tree),
  darwin: () => madeUpDisk('darwin', tree),
  linux: () => realDisk(tree),
};

describe.each(Object.keys(systems) as (keyof typeof systems)[])('on %s', platform => {
  let disk: TestDisk;
  beforeAll(async () => {
    disk = await systems[platform]();
  });
  afterAll(() => disk.remove());

  async function check([written, verdict]: Row, access: Access, rules: SecretRules) {
    const found = await resolveInGrant(sharedFolder(disk), written, access, rules, disk);
    expect(found).toEqual(expected(disk, verdict, access));
  }

  describe.each(Object.entries(everybody))('%s', (_, rows) => {
    test.each(rows)('%j', async (...row) => {
      await check(row, 'read', 'host');
      await check(row, 'write', 'device');
    });
  });

  test.each(pageReads)('a page reads %j', (...row) => check(row, 'read', 'host'));
  test.each(assistantWrites)('the assistant writes %j', (...row) => check(row, 'write', 'device'));

  describe('changed under the eyes of the judge', () => {
    let swapped: TestDisk;
    beforeEach(async () => {
      swapped = await systems[platform]();
    });
    afterEach(() => swapped.remove());

    test.each(swapsOnceRead)('%s is read, then comes %j', async (written, changes, verdict) => {
      const root = sharedFolder(swapped);
      const first = await resolveInGrant(root, written, 'read', 'host', swapped);
      if (!first.ok) throw new Error(first.error);
      const opened = await swapped.stat(first.absolute);
      await change(swapped, changes);
      const found = await stillNames(root, written, first.absolute, opened, swapped.stat, 'host', swapped);
      expect(found).toEqual(expected(swapped, verdict, 'read'));
    });

    test.each(swapsWhileJudged)('%s is missing, then comes %j', async (written, changes, verdict) => {
      let looks = 0;
      const changing: TestDisk = {
        ...swapped,
        realpath: place =>
          swapped.realpath(place).finally(() => (looks++ === 0 ? change(swapped, changes) : undefined)),
      };
      const found = await resolveInGrant(sharedFolder(swapped), written, 'write', 'device', changing);
      expect(found).toEqual(expected(swapped, verdict, 'write'));
    });
  });
});

function sharedFolder({ home, pathRules }: TestDisk): string {
  return pathRules.join(home, 'work');
}

function expected(disk: TestDisk, verdict: Verdict | BySystem, access: Access): PathVerdict {
  const { join, sep } = disk.pathRules;
  const here = typeof verdict === 'function' ? verdict : sep === '\\' ? verdict.win32 : verdict.elsewhere;
  const answer = here(access);
  return 'leadsTo' in answer
    ? { ok: true, absolute: join(sharedFolder(disk), answer.leadsTo) }
    : { ok: false, ...answer };
}

async function change(disk: TestDisk, changes: Swap[1]): Promise<void> {
  for (const [inside, entry] of Object.entries(changes)) await disk.put(inside, entry);
}
