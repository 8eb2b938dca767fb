import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DeviceEnvelope } from '../contract/envelope.ts';
import type { CallArgs, Operation } from '../operation.ts';
import { scan } from '../search/scan.ts';
import { createSearchClock } from '../search/search-clock.ts';
import { answerOf } from '../testing/answer-of.ts';
import { createTestServices, type TestServices } from '../testing/test-services.ts';
import { createListOperation } from './list-operation.ts';
import { createReadOperations } from './read-operations.ts';
import { createRemoveOperations } from './remove-operations.ts';
import { createWriteOperations } from './write-operations.ts';

const ROUNDS = 150;
/**
 * Replaces each folder by a link to the bait and puts it back, over and over, now fast and now slowly. A write that
 * comes while nothing has the folder's name makes a folder of its own there: that one is kept beside it.
 */
const SWAPPER = `
  const { renameSync, symlinkSync, unlinkSync } = require('node:fs');
  const [bait, ...folders] = process.argv.slice(1);
  const pause = most => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, Math.random() * most);
  let made = 0;
  let stop = false;
  process.on('SIGTERM', () => { stop = true; });
  function put(place, folder) {
    for (;;) try { return place(); } catch { renameSync(folder, folder + '.made-' + made++); }
  }
  (function swap() {
    for (const folder of folders) for (let turn = 0; turn < 20; turn++) {
      renameSync(folder, folder + '.away');
      put(() => symlinkSync(bait, folder), folder);
      pause(turn % 4 ? 0.2 : 2);
      unlinkSync(folder);
      put(() => renameSync(folder + '.away', folder), folder);
      pause(turn % 4 ? 0.2 : 12);
    }
    if (!stop) setImmediate(swap);
  })();
`;

const FILES = ['file', 'deep/file'];

let services: TestServices;
let root: string;
let bait: string;
let swapper: ChildProcess;
beforeEach(() => {
  services = createTestServices(['work', 'bait']);
  root = services.main.shared.get('work')!.root;
  bait = services.main.shared.get('bait')!.root;
  for (const folder of [join(root, 'sub'), bait]) {
    mkdirSync(join(folder, 'deep'), { recursive: true });
    for (const name of FILES) writeFileSync(join(folder, name), folder === bait ? 'secret' : 'own');
  }
  swapper = swap(bait, join(root, 'sub/deep'), join(root, 'sub'));
});
afterEach(() => {
  swapper.kill('SIGKILL');
  services.remove();
});

function swap(target: string, ...folders: string[]): ChildProcess {
  return spawn(process.execPath, ['-e', SWAPPER, target, ...folders], { stdio: 'inherit' });
}

/** A step that the disk itself refuses midway fails the call: the dispatcher answers that. */
const ask = (operation: Operation, args: CallArgs): Promise<DeviceEnvelope> =>
  answerOf(operation, services, { area: 'root', ...args }).catch(() => ({ ok: false }));

// Other systems cannot keep hold of a folder: there a look just before each change has to do.
const linuxTest = test.runIf(process.platform === 'linux');

linuxTest(
  'no change goes through a link that takes a folder’s place meanwhile, and none is lost',
  async () => {
    const { fs_write, fs_create } = createWriteOperations(services);
    const { fs_delete } = createRemoveOperations(services);
    const expected = new Map<string, string>();
    let refused = 0;
    async function write(operation: Operation, rel_path: string, content: string) {
      const { ok } = await ask(operation, { rel_path, content });
      if (ok) expected.set(rel_path, content);
      else refused++;
    }
    for (let round = 0; round < ROUNDS; round++) {
      const folder = round % 2 ? 'sub' : 'sub/deep';
      const content = `${round}\n`.repeat(1000);
      await write(fs_write, `${folder}/${round % 10}.txt`, content);
      await write(fs_create, `${folder}/new/${round}`, content);
      await ask(fs_delete, { rel_path: `${folder}/file` });
    }
    swapper.kill('SIGTERM');
    await once(swapper, 'exit');

    expect(expected.size).toBeGreaterThan(0);
    expect(refused).toBeGreaterThan(0);
    const left = readdirSync(root, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile());
    const contents = new Set(
      left.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8')),
    );
    expect([...expected.values()].filter(content => !contents.has(content))).toEqual([]);
    expect(left.filter(({ name }) => name.endsWith('.tmp'))).toEqual([]);
    expect(readdirSync(bait, { recursive: true }).sort()).toEqual(['deep', ...FILES].sort());
    for (const name of FILES) expect(readFileSync(join(bait, name), 'utf8')).toBe('secret');
  },
);

linuxTest('nothing is read or listed through such a link', async () => {
  const { fs_read_text } = createReadOperations(services);
  const { fs_list_dir } = createListOperation(services);
  writeFileSync(join(bait, 'deep/only-here'), '');
  const seen = new Set<unknown>();
  async function look() {
    for (let round = 0; round < ROUNDS; round++) {
      seen.add((await ask(fs_read_text, { rel_path: 'sub/deep/file', max_chars: 100 })).text);
      const { items } = await ask(fs_list_dir, { rel_dir: 'sub/deep' });
      for (const { name } of Array.isArray(items) ? items : []) seen.add(name);
    }
  }
  await Promise.all([look(), look(), look(), look()]);
  expect([...seen].filter(Boolean).sort()).toEqual(['file', 'own']);
});

linuxTest('nothing is found through such a link, not even the name of a file to go on from', () => {
  for (const folder of ['.', 'deep']) writeFileSync(join(bait, folder, 'only-here'), '');
  const limits = { max_results: 9, max_file_bytes: 9, line_chars: 9, budget_s: 9, search_timeout_s: 9 };
  const grep = {
    kind: 'grep',
    ws: root,
    searchPath: '.',
    pattern: '.',
    afterPath: '',
    afterLine: 0,
  } as const;
  const glob = { kind: 'glob', ws: root, pattern: '**', afterPath: '', maxResults: 9 } as const;
  const told: string[] = [];
  for (let round = 0; round < 10 * ROUNDS; round++) {
    for (const request of [glob, { ...grep, limits: { ...limits, max_files: round % 4 } }]) {
      told.push(JSON.stringify(scan(request, createSearchClock().shared)));
    }
  }
  expect(told.filter(answer => /only-here|secret/.test(answer))).toEqual([]);
  expect(told.filter(answer => answer.includes('"own"')).length).toBeGreaterThan(0);
});

linuxTest('a search by name does not come back into the folder from above', () => {
  swapper.kill('SIGKILL');
  mkdirSync(join(root, 'up'));
  swapper = swap(dirname(root), join(root, 'up'));
  const request = { kind: 'glob', ws: root, pattern: 'up/**', afterPath: '', maxResults: 9 } as const;
  const told = new Set<string>();
  for (let round = 0; round < 100 * ROUNDS; round++) {
    told.add(JSON.stringify(scan(request, createSearchClock().shared)));
  }
  expect([...told]).toEqual(['{"matches":[],"stopped":false}']);
});
