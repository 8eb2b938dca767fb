/*
 * Checks the lock between real processes, because a holder that dies by a signal cannot be
 * imitated within one. A bundled script takes the lock on a data folder and prints what happens to
 * it; the tests steer it with signals and wait for words in its output. Each test uses a data
 * folder of its own, so locks of different tests do not meet. The last test instead runs two locks
 * inside the test process.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { createConnection } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createInstanceLock } from './instance-lock.ts';

const folder = mkdtempSync(join(tmpdir(), 'larkpin-lock-'));
const started: ChildProcess[] = [];
const script = join(folder, 'start.mjs');

beforeAll(async () => {
  // SIGUSR2 calls mayEnd and SIGHUP calls goOn, so a test can switch the holder from outside. The
  // interval keeps a winner alive, since the lock's server is unreferenced and would not hold the
  // process open.
  const source = `
    import { createInstanceLock } from './instance-lock.ts';
    const [dataFolder, ...argv] = process.argv.slice(2);
    const lock = createInstanceLock({ dataFolder: () => dataFolder, platform: process.platform, argv, temp: '${tmpdir()}' });
    lock.onSecondInstance(theirs => console.log('got ' + theirs.join(' ')));
    process.on('SIGUSR2', () => {
      lock.mayEnd();
      console.log('may end');
    });
    process.on('SIGHUP', lock.goOn);
    const mine = await lock.take();
    console.log(mine ? 'mine' : 'lost');
    if (mine) setInterval(() => {}, 1000);`;
  const resolveDir = fileURLToPath(new URL('.', import.meta.url));
  await build({
    stdin: { contents: source, resolveDir, loader: 'ts' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: script,
    logLevel: 'error',
  });
});
afterAll(() => {
  // Winners run until they are killed, so those still alive are ended before their folder is
  // removed.
  for (const child of started) child.kill('SIGKILL');
  rmSync(folder, { recursive: true, force: true });
});

/** Starts the app's stand-in; `said` settles with its next output that holds the text. */
function start(dataFolder: string, ...argv: string[]) {
  const child = spawn(process.execPath, [script, dataFolder, ...argv], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  started.push(child);
  let output = '';
  child.stdout.setEncoding('utf8').on('data', (chunk: string) => {
    output += chunk;
  });
  const exited = new Promise<number | null>(resolve => child.on('close', resolve));
  async function said(pattern: RegExp): Promise<string> {
    for (;;) {
      // Searches all output so far, so text printed before the call matches at once. Waiting for a
      // repeated word needs a pattern that covers both occurrences.
      const found = pattern.exec(output);
      if (found) return found[0];
      await new Promise(resolve => child.stdout.once('data', resolve));
    }
  }
  return { child, exited, said, output: () => output };
}

test('a second start hands its arguments over and ends; a killed holder leaves the lock free', async () => {
  const data = join(folder, 'one');
  const first = start(data);
  await first.said(/mine/);
  expect(statSync(data).mode & 0o777).toBe(0o700);

  const second = start(data, '--open', 'a path with blanks', 'ünï');
  expect(await second.exited).toBe(0);
  expect(second.output()).toBe('lost\n');
  expect(await first.said(/got .*/)).toBe('got --open a path with blanks ünï');

  // SIGKILL leaves the socket file behind. The next start is refused on connecting, removes the
  // dead socket and takes the lock.
  first.child.kill('SIGKILL');
  await first.exited;
  await start(data).said(/mine/);
});

test('a start while the app may be ending waits: for its word that it goes on, or for the lock', async () => {
  const data = join(folder, 'ending');
  const first = start(data);
  await first.said(/mine/);
  first.child.kill('SIGUSR2');
  await first.said(/may end/);
  const [second, third] = [start(data, 'second'), start(data, 'third')];
  await new Promise(resolve => setTimeout(resolve, 500));
  // The holder has queued both starts without answering, so neither knows its result yet. The 500
  // ms stay well below the 5 seconds after which a start counts silence as having lost.
  expect(second.output() + third.output() + first.output()).not.toMatch(/lost|got/);

  first.child.kill('SIGHUP');
  expect([await second.exited, await third.exited]).toEqual([0, 0]);
  await first.said(/got third/);

  first.child.kill('SIGUSR2');
  // The first "may end" is still in the output, so the pattern asks for two.
  await first.said(/may end\n[\s\S]*may end/);
  const fourth = start(data, 'fourth');
  await new Promise(resolve => setTimeout(resolve, 500));
  first.child.kill('SIGKILL');
  await fourth.said(/mine/);
  // The fourth start was only queued, and its arguments were never announced. When its connection
  // broke it tried again and won the lock itself.
  expect(first.output()).not.toContain('fourth');
});

test('of many starts over a dead socket exactly one wins, and it hears of all others', async () => {
  const data = join(folder, 'many');
  const dead = start(data);
  await dead.said(/mine/);
  dead.child.kill('SIGKILL');
  await dead.exited;

  const all = Array.from({ length: 12 }, (_, at) => start(data, `start${at}.`));
  const words = await Promise.all(all.map(one => one.said(/mine|lost/)));
  expect(words.filter(word => word === 'mine')).toHaveLength(1);
  const winner = all[words.indexOf('mine')]!;
  // The dot ends the number: without it, "start1" would also match the output of start10 and
  // start11.
  for (const at of all.keys()) if (all[at] !== winner) await winner.said(new RegExp(`got start${at}\\.`));
  // Binding and removing a dead socket both use temporary names beside the address; none of them
  // may remain after the race.
  expect(readdirSync(data)).toEqual(['running.sock']);
});

test('a folder too deep for a socket has its lock too; nonsense on the socket changes nothing', async () => {
  // Ninety letters push the socket path over the 80 byte limit, so the address moves to a short
  // folder under temp.
  const deep = join(folder, 'x'.repeat(90), 'data');
  const make = () =>
    createInstanceLock({ dataFolder: () => deep, platform: 'linux', argv: ['again'], temp: folder });
  const [first, second] = [make(), make()];
  const heard: unknown[] = [];
  first.onSecondInstance(argv => heard.push(argv));
  expect(await first.take()).toBe(true);

  const short = join(folder, `larkpin-${process.getuid?.()}`);
  const socket = join(short, readdirSync(short)[0]!);
  // An object, an array without strings and a line that is no JSON are each refused by parseArgv.
  // The holder drops the peer and tells its listeners nothing, so only "again" is heard later.
  for (const line of ['{"argv":[]}\n', '[1]\n', 'no json\n']) {
    await new Promise(resolve =>
      createConnection(socket)
        .on('close', resolve)
        .on('error', () => {})
        .end(line),
    );
  }
  expect(await second.take()).toBe(false);
  expect(heard).toEqual([['again']]);

  first.release();
  expect(await second.take()).toBe(true);
  second.release();
});
