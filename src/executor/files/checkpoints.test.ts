/*
 * Runs the write, remove, list and prune code on real files below the user data folder of the test
 * services. Operations go through `call`, which presets the 'checkpoints' area, while `put`,
 * `putPinned` and `putArea` write straight to disk to build states with a chosen size, age or pin.
 * Services are made anew for each test; `area` is the conversation's folder, and `person` the
 * parent that pruning and pin counting go through.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { CallArgs, Operation } from '../operation.ts';
import { CHECKPOINTS_DIR } from '../own-areas.ts';
import { answerOf } from '../testing/answer-of.ts';
import { createTestServices, type TestServices } from '../testing/test-services.ts';
import { createCheckpointListing } from './checkpoint-listing.ts';
import { REWIND_PENDING, REWIND_PIN } from './checkpoint-pins.ts';
import { createCheckpointPruning } from './checkpoint-prune.ts';
import { createRemoveOperations } from './remove-operations.ts';
import { createWriteOperations } from './write-operations.ts';

const MIB = 1024 * 1024;
const DAY_MS = 24 * 60 * 60 * 1000;
const TURN = 'turns/turn_a-1';
/**
 * Only the shape of the name counts: hasRewindIntent looks for 64 hex digits and `.json` in a
 * turn's `rewind` folder and does not read the file.
 */
const INTENT = `${TURN}/rewind/${'0'.repeat(64)}.json`;
const RECORD = `${TURN}/meta.json`;

let services: TestServices;
let ops: Record<string, Operation>;
let person: string;
/** The conversation's own area. */
let area: string;
beforeEach(async () => {
  services = createTestServices();
  ops = {
    ...createWriteOperations(services),
    ...createRemoveOperations(services),
    ...createCheckpointListing(services),
  };
  person = join(services.userData, CHECKPOINTS_DIR, services.checkpointOwner);
  area = await services.folders.base(services.call(), 'conversation-1', 'checkpoints', undefined);
});
afterEach(() => services.remove());

const call = (name: string, args: CallArgs = {}) =>
  answerOf(ops[name]!, services, { area: 'checkpoints', ...args });
/**
 * Sends `exclusive` because a checkpoint write without it is refused, as the first test shows.
 */
const write = (rel_path: string, content = '{}') =>
  call('fs_write_bytes_b64', {
    rel_path,
    b64_content: Buffer.from(content).toString('base64'),
    exclusive: true,
  });
const remove = (rel_path: string) => call('fs_delete', { rel_path });

function put(folder: string, path: string, content = ''): string {
  const file = join(folder, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}
/**
 * Writes both files, since pendingRewind answers false for a pin without an intent. Going to disk
 * directly passes by the admission that would count the pins.
 */
function putPinned(name: string): void {
  put(join(person, name), INTENT);
  put(join(person, name), REWIND_PENDING, REWIND_PIN);
}

test('a checkpoint is written once, for this person alone', async () => {
  expect(await write('turns/a-1/files/x', 'first')).toMatchObject({ ok: true, bytes: 5, created: true });
  expect(await write('turns/a-1/files/x', 'second')).toMatchObject({ ok: true, created: false });
  const file = join(area, 'turns/a-1/files/x');
  expect(readFileSync(file, 'utf8')).toBe('first');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  const args = { rel_path: 'x', b64_content: '' };
  expect(await call('fs_write_bytes_b64', args)).toMatchObject({
    error: 'a checkpoint is written exclusively',
  });

  expect(await remove('turns/a-1/files/x')).toMatchObject({ deleted: true });
  // Deleting the last file is expected to take the emptied folders above it along, but not the
  // area itself.
  expect(readdirSync(area)).toEqual([]);
});

describe('an unfinished rewind', () => {
  test('pins the area once its copies are saved, under whatever spelling', async () => {
    expect(await write(REWIND_PENDING, REWIND_PIN)).toMatchObject({
      error: "The rewind's pending copies must be saved before its retention pin.",
    });
    await write(INTENT);
    // The `./` spelling still counts as the pin, so its content is checked, and one trailing
    // newline is enough to fail.
    expect(await write(`./${REWIND_PENDING}`, `${REWIND_PIN}\n`)).toMatchObject({
      error: 'invalid rewind retention pin',
    });
    expect(await write(`x/../${REWIND_PENDING}`, REWIND_PIN)).toMatchObject({ created: true });
    // admitRewindPin returns early for an area that is already pinned, so repeating the pin is no
    // error and the file stays.
    expect(await write(REWIND_PENDING, REWIND_PIN)).toMatchObject({ created: false });
  });

  test('keeps its pin and its record until the copies are made', async () => {
    for (const path of [INTENT, RECORD, 'turns/b-2/meta.json']) await write(path);
    await write(REWIND_PENDING, REWIND_PIN);
    // The last spelling resolves to RECORD: the doubled slash and `x/..` drop out.
    for (const path of [REWIND_PENDING, `./${REWIND_PENDING}`, RECORD, `turns//x/../turn_a-1/meta.json`]) {
      expect(await remove(path)).toMatchObject({ ok: false, retryable: true });
    }
    // Intents are looked up per turn. This turn has none, so its record may go although the area
    // is pinned.
    expect(await remove('turns/b-2/meta.json')).toMatchObject({ deleted: true });
    // An intent is neither the pin nor a turn record, so it can be removed at any time. With the
    // last one gone, pendingRewind turns false and RECORD is released.
    await remove(INTENT);
    expect(await remove(RECORD)).toMatchObject({ deleted: true });
    // Nothing is left to retry: the next write lets the area go.
    await write('turns/c-3/meta.json');
    expect(existsSync(join(area, REWIND_PENDING))).toBe(false);
  });

  test('keeps to its room', async () => {
    await write(INTENT);
    await write(REWIND_PENDING, REWIND_PIN);
    // The intent has 2 bytes and the pin 13, so the area measures 50 MiB - 5. The first write of 5
    // bytes lands exactly on the limit and passes; the second goes over it.
    truncateSync(put(area, `${TURN}/large`), 50 * MIB - 20);
    expect(await write('small', '12345')).toMatchObject({ ok: true });
    expect(await write('more', '12345')).toMatchObject({
      error: 'This unfinished rewind fills its checkpoint budget. Finish it, then try again.',
      retryable: true,
    });
  });

  test('is the eighth of a person at most', async () => {
    for (let pinned = 0; pinned < 7; pinned++) putPinned(`other-${pinned}`);
    await write(INTENT);
    const pin = () => write(REWIND_PENDING, REWIND_PIN);
    // Now eight other areas are pinned, so this pin would be the ninth and bring the reservations
    // to 450 MiB and 108,000 entries.
    putPinned('eighth');
    expect(await pin()).toMatchObject({ error: expect.stringMatching(/^Unfinished rewinds fill/) });
    // The added newline changes the pin's size, so pendingRewind no longer counts this area and
    // the new pin is the eighth.
    put(join(person, 'eighth'), REWIND_PENDING, `${REWIND_PIN}\n`);
    expect(await pin()).toMatchObject({ created: true });
  });
});

describe('pruning', () => {
  const now = Date.now();
  // Times are set after the writing, because creating an entry renews the modification time of its
  // folder.
  function putArea(name: string, age: number, bytes = 0): void {
    truncateSync(put(join(person, name), 'turns/a-1/file'), bytes);
    const changed = new Date(now - age);
    for (const path of ['turns/a-1/file', 'turns/a-1', 'turns', '.']) {
      utimesSync(join(person, name, path), changed, changed);
    }
  }
  const prune = () => createCheckpointPruning(services)(now);
  const left = () => readdirSync(person).filter(name => join(person, name) !== area);

  test('removes what is old, unless a rewind is unfinished', async () => {
    // These two lie one second on either side of the 30-day limit.
    putArea('month', 30 * DAY_MS - 1000);
    putArea('older', 30 * DAY_MS + 1000);
    // Its age is zero, so only its name can get it removed: leftovers that were set aside go
    // without regard to age.
    putArea('.pruning-0123456789abcdef', 0);
    putArea('pinned', 0);
    putPinned('pinned');
    for (const path of [
      INTENT,
      REWIND_PENDING,
      dirname(INTENT),
      TURN,
      'turns/a-1/file',
      'turns/a-1',
      'turns',
      '.',
    ]) {
      // Numbers are seconds since the epoch, so this area is decades old and only its pin can save
      // it.
      utimesSync(join(person, 'pinned', path), 1, 1);
    }
    await prune();
    expect(left().sort()).toEqual(['month', 'pinned']);
  });

  test('keeps the newest within a gigabyte', async () => {
    // Newest first, the totals are 600, 1200 and 1800 MiB, then one byte more. `small` would fit
    // beside `first`, but the areas dropped before it still count.
    for (const [index, name] of ['third', 'first', 'second', 'small'].entries()) {
      putArea(name, [3, 1, 2, 4][index]! * 1000, name === 'small' ? 1 : 600 * MIB);
    }
    await prune();
    expect(left()).toEqual(['first']);
  });
});

test('is listed whole, small records with their content', async () => {
  put(area, RECORD, '{"a":1}');
  // One byte above 8192, so it is listed without its content. The temporary file below is not
  // listed at all, which leaves three of the four.
  put(area, 'turns/a-1/large.json', ' '.repeat(8193));
  put(area, 'turns/a-1/.larkpin-0123456789abcdef.tmp');
  put(area, 'file', 'x');
  const { files, ...answer } = await call('fs_list_tree');
  expect(answer).toEqual({ ok: true, truncated: false });
  const mtime_ms = expect.any(Number);
  expect(files).toHaveLength(3);
  expect(files).toEqual(
    expect.arrayContaining([
      { rel_path: 'file', size: 1, mtime_ms },
      { rel_path: RECORD, size: 7, mtime_ms, b64: Buffer.from('{"a":1}').toString('base64') },
      { rel_path: 'turns/a-1/large.json', size: 8193, mtime_ms },
    ]),
  );
  // So many entries under `turns` exceed what one listing reads: only the file outside that folder
  // is still reported, and `truncated` says so.
  for (let index = 0; index < 20_000; index++) writeFileSync(join(area, 'turns', String(index)), '');
  expect(await call('fs_list_tree')).toMatchObject({ files: [{ rel_path: 'file' }], truncated: true });
  expect(await call('fs_list_tree', { area: 'root' })).toMatchObject({ ok: false });
});
