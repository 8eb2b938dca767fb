import { mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { DeviceEnvelope } from './contract/envelope.ts';
import { MOVED, PERSON_AREA_REFUSAL } from './contract/refusal-texts.ts';
import { createDispatcher } from './dispatcher.ts';
import type { CallArgs, Operation } from './operation.ts';
import { DEVICE_OPERATIONS, type DeviceOperation } from './operation-table.ts';
import { createTestServices, type TestServices } from './testing/test-services.ts';

const SESSION = 'conversation-1';
let services: TestServices;
beforeEach(() => void (services = createTestServices()));
afterEach(() => services.remove());

/** Every operation is the one under test. */
function dispatcherOf(operation: Operation) {
  const names = Object.keys(DEVICE_OPERATIONS);
  const operations = Object.fromEntries(names.map(name => [name, operation])) as Record<
    DeviceOperation,
    Operation
  >;
  return createDispatcher({ operations, turns: services.turns, settle: services.settle });
}

/** Reads the shared folder, while something else happens, and answers this. */
const reads =
  (answer: DeviceEnvelope, meanwhile = () => {}): Operation =>
  async (ctx, sessionId) => {
    await services.folders.base(ctx, sessionId, 'root', undefined);
    meanwhile();
    return answer;
  };

const share = () => services.main.shared.get('work')!;
const unshare = () => services.main.shared.clear();
const asked = () => services.main.asked;

describe('which calls reach an operation', () => {
  const areaRefusal = (name: string) => `${name}: ${PERSON_AREA_REFUSAL}`;

  test.each<[string, CallArgs, string | null]>([
    ['os_exec', {}, "os_exec is not available on the person's computer yet"],
    ['constructor', {}, "constructor is not available on the person's computer yet"],
    ['fs_read_text', { area: 'checkpoints' }, 'fs_read_text is not available on the checkpoint area'],
    ['fs_list_tree', { area: 'root' }, null],
    ['fs_list_tree', { area: 'checkpoints' }, null],
    ['fs_read_text', { area: 'person_larkpin', rel_path: 'skills/review/SKILL.md' }, null],
    ['fs_glob', { area: 'person_agents', pattern: 'skills/*/SKILL.md' }, null],
    ['fs_glob', { area: 'person_agents', pattern: 'skills/{a,..}/x' }, areaRefusal('fs_glob')],
    ['fs_glob', { area: 'person_agents', rel_path: 'skills/a' }, areaRefusal('fs_glob')],
    ['fs_read_text', { area: 'person_agents', rel_path: 'commands/a.md' }, areaRefusal('fs_read_text')],
    ['fs_read_text', { area: 'person_larkpin', rel_path: 'skills' }, areaRefusal('fs_read_text')],
    ['fs_read_text', { area: 'person_larkpin', rel_path: 'skills/../x' }, areaRefusal('fs_read_text')],
    ['fs_write', { area: 'person_larkpin', rel_path: 'skills/a/b' }, areaRefusal('fs_write')],
  ])('%s %j', async (name, args, error) => {
    const answer = await dispatcherOf(() => ({ ok: true })).run(name, SESSION, args);
    expect(answer.error ?? null).toBe(error);
    expect(asked()).toEqual([]);
  });

  test('a read of checkpoints waits for the changes under way there, other reads do not', async () => {
    let finish = () => {};
    void services.turns.inWriteTurn('checkpoints', () => new Promise<void>(resolve => (finish = resolve)));
    const order: string[] = [];
    const { run } = dispatcherOf((_ctx, _session, args) => {
      order.push(String(args.area));
      return { ok: true };
    });
    const queued = run('fs_read_bytes_b64_range', SESSION, { area: 'checkpoints' });
    await run('fs_read_bytes_b64_range', SESSION, { area: 'root' });
    finish();
    await queued;
    expect(order).toEqual(['root', 'checkpoints']);
  });

  test('a failure nobody expected tells its class and nothing else', async () => {
    const { run } = dispatcherOf(() => {
      throw new RangeError('/home/person/secret');
    });
    const expected = { ok: false, retryable: true, error: 'fs_glob failed: RangeError' };
    expect(await run('fs_glob', SESSION, {})).toEqual(expected);
  });
});

describe('what was read leaves only while its folder is shared', () => {
  const result = { ok: true, text: 'read' };
  const read = (operation: Operation, signal?: AbortSignal) =>
    dispatcherOf(operation).run('fs_read_text', SESSION, {}, signal);

  test('it is held to its grants when it is made and again before it is sent', async () => {
    const { run, recheck, settled } = dispatcherOf(reads(result));
    const answer = await run('fs_read_text', SESSION, {});
    expect(answer).toBe(result);
    expect(await recheck(answer)).toBeNull();
    unshare();
    const revoked = {
      ok: false,
      retryable: false,
      error: 'That folder is not shared any more.',
      code: 'no_grant',
    };
    expect(await recheck(answer)).toEqual(revoked);
    settled(answer);
    expect(await recheck(answer)).toBeNull();
  });

  test('a folder unshared or moved while it was read gives nothing', async () => {
    expect(await read(reads(result, unshare))).toMatchObject({ ok: false, code: 'no_grant' });

    services.remove();
    services = createTestServices();
    const move = () => renameSync(share().root, `${share().root}-moved`);
    expect(await read(reads(result, move))).toMatchObject({ error: MOVED, code: 'no_grant' });
  });

  test('a call given up meanwhile is not settled', async () => {
    const abandoned = new AbortController();
    const giveUp = () => abandoned.abort(new DOMException('', 'TimeoutError'));
    const answer = await read(reads(result, giveUp), abandoned.signal);
    expect(answer).toEqual({ ok: false, retryable: true, error: 'fs_read_text failed: TimeoutError' });
    expect(asked()).toEqual(['grant']);
  });

  test('it is sent whole or not at all', async () => {
    const room = 16 * 1024 * 1024 - 102 - JSON.stringify({ ok: true, text: '' }).length;
    const sized = (text: string) => read(reads({ ok: true, text }));
    expect((await sized('a'.repeat(room))).ok).toBe(true);
    const tooLarge = { ok: false, retryable: false, error: 'fs_read_text: the result is too large to send' };
    expect(await sized('a'.repeat(room + 1))).toEqual(tooLarge);
    expect(await sized('語'.repeat(6_000_000))).toEqual(tooLarge);
  });
});

describe('a change that was made is told, whatever became of the folder', () => {
  const runOver = (name: string, answer: DeviceEnvelope) => {
    const dispatcher = dispatcherOf(reads(answer, unshare));
    return dispatcher.run(name, SESSION, {});
  };

  test('but not what only looked', async () => {
    expect(await runOver('fs_write', { ok: true, wrote: 'a' })).toEqual({ ok: true, wrote: 'a' });
    services.main.shared.set('work', { root: services.home });
    expect((await runOver('fs_create', { ok: true, created: true })).ok).toBe(true);
    services.main.shared.set('work', { root: services.home });
    expect((await runOver('fs_create', { ok: true, created: false })).code).toBe('no_grant');
  });

  test('what was read beside it is left out once the folder is not shared', async () => {
    const wrote = { ok: true, wrote: 'a.ts' };
    const diagnosed = { ...wrote, diagnostics: { status: 'ok' } };
    expect(await runOver('fs_write', diagnosed)).toEqual(wrote);

    mkdirSync(join(services.home, 'work'));
    services.main.shared.set('work', { root: join(services.home, 'work') });
    const dispatcher = dispatcherOf(reads(diagnosed));
    const answer = await dispatcher.run('fs_write', SESSION, {});
    expect(answer).toBe(diagnosed);
    unshare();
    expect(await dispatcher.recheck(answer)).toEqual(wrote);
  });
});
