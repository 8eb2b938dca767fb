/*
 * Checks two stores that keep folder paths in a JSON file: one by person and conversation, the
 * other a single list of every root. Each test works on a path in a fresh temporary folder, often
 * writes the file by hand first, and then compares what the store answers with what is on disk.
 * Much of it concerns limits, damaged content, and telling an unreadable file from an empty one.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { createConversationFolderStore } from './conversation-folder-store.ts';
import { createEverGrantedStore, everGrantedWith } from './ever-granted-store.ts';

const ADA = '1:1:1';
const BEN = '2:1:1';
/**
 * Pads the number in hex to 32 digits, the bare form of a session id that the store accepts: 900
 * becomes 384 after 29 zeros.
 */
const session = (n: number) => n.toString(16).padStart(32, '0');

let folder = '';
let file = '';
const log = () => {};
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'larkpin-folder-stores-'));
  // The `data` folder does not exist yet, so a test that writes nothing itself relies on the store
  // to create it.
  file = path.join(folder, 'data', 'store.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

function put(value: unknown) {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(value));
}

describe('the folders of conversations', () => {
  test('label and granted folders of a conversation outlive each other and the store', () => {
    const store = createConversationFolderStore({ file, log });
    const granted = [
      { root: '/work/app', name: 'app' },
      { root: '/work/docs', name: 'docs', filesOnly: true as const },
    ];
    expect(store.record(ADA, session(1), '/work/app')).toBe(true);
    expect(store.rememberGranted(ADA, session(1), granted)).toBe(true);
    expect(store.rememberGranted(ADA, session(2), [{ root: '/work/other' }])).toBe(true);

    // A second store on the same path knows just what the first one saved.
    const restarted = createConversationFolderStore({ file, log });
    expect(restarted.granted(ADA, session(1))).toEqual(granted);
    expect(restarted.granted(BEN, session(1))).toEqual([]);
    expect(restarted.folders(ADA)).toEqual({ [session(1)]: { root: '/work/app', name: 'app' } });
    expect(restarted.allGranted()).toEqual(['/work/app', '/work/docs', '/work/other']);

    // Null stands for all of the person's conversations. The first keeps its label; the second had
    // nothing but grants, so its entry goes entirely.
    restarted.forgetGranted(ADA, null);
    expect(restarted.allGranted()).toEqual([]);
    expect(JSON.parse(readFileSync(file, 'utf8'))[ADA]).toEqual([
      { session: session(1), root: '/work/app', name: 'app' },
    ]);
  });

  test('the conversations touched last survive the limit', () => {
    // Exactly 500 entries, the most that are kept for a person. Touching session 0 moves it to the
    // end, so adding session 900 pushes out session 1.
    put({
      [ADA]: Array.from({ length: 500 }, (_, n) => ({ session: session(n), root: '/a', name: 'a' })),
      [BEN]: [7],
    });
    const store = createConversationFolderStore({ file, log });
    store.rememberGranted(ADA, session(0), [{ root: '/b' }]);
    store.record(ADA, session(900), '/');

    const labels = store.folders(ADA);
    expect(Object.keys(labels)).toHaveLength(500);
    expect(labels[session(0)]).toEqual({ root: '/a', name: 'a' });
    expect(labels[session(1)]).toBeUndefined();
    expect(labels[session(900)]).toEqual({ root: '/', name: 'folder' });
    // Ben's unreadable entry stays, because the changes concerned Ada's list.
    expect(JSON.parse(readFileSync(file, 'utf8'))[BEN]).toEqual([7]);
  });

  test('damaged entries are invisible and go with the next change', () => {
    // In turn: a grant without a root, a malformed session id, and a label without a name whose
    // grant has an overlong name and a `filesOnly` that is not true. Of these, the last grant's
    // root alone is usable.
    put({
      [ADA]: [
        { session: session(1), granted: [{ name: 'no root' }] },
        { session: 'not-bare', root: '/a', name: 'a' },
        {
          session: session(2),
          root: '/a',
          granted: [{ root: '/a', name: 'n'.repeat(300), filesOnly: 'yes' }],
        },
      ],
    });
    const store = createConversationFolderStore({ file, log });
    expect(store.folders(ADA)).toEqual({});
    expect(store.granted(ADA, session(2))).toEqual([{ root: '/a' }]);
    // Every plain object inherits a property of this name, which must not pass for a person's
    // entry.
    expect(store.folders('constructor')).toEqual({});

    // An empty list adds no entry for session 3, yet the save still clears out the damaged ones.
    expect(store.rememberGranted(ADA, session(3), [])).toBe(true);
    expect(JSON.parse(readFileSync(file, 'utf8'))[ADA]).toEqual([
      { session: session(2), granted: [{ root: '/a' }] },
    ]);
    expect(store.record(ADA, `${session(1)}~worker`, '/a')).toBe(false);
  });

  test.each([
    ['a list', '[1, 2]'],
    ['no JSON', '{'],
  ])('%s in the file is told from an empty memory and replaced', (_, text) => {
    mkdirSync(path.dirname(file));
    writeFileSync(file, text);
    const store = createConversationFolderStore({ file, log });
    // Null means that the file could not be understood; an empty memory would give an empty list.
    expect(store.allGranted()).toBeNull();
    expect(store.record(ADA, session(1), '/a')).toBe(true);
    expect(Object.keys(JSON.parse(readFileSync(file, 'utf8')))).toEqual([ADA]);
  });
});

describe('every folder ever shared', () => {
  test('a folder moves to the end and stands once; the oldest go', () => {
    // Without the 7 these are 5000 roots, the limit. Moving '/0' keeps that number; '/new' exceeds
    // it and drops '/x', and '/1' moves to the end, which leaves '/2' first.
    put({ roots: ['/x', 7, ...Array.from({ length: 4999 }, (_, n) => `/${n}`)], later: 1 });
    const store = createEverGrantedStore({ file, log });
    store.add('/0');
    expect(store.roots()).toHaveLength(5000);
    store.add('/new', '/1');
    expect(store.roots()?.[0]).toBe('/2');
    expect(store.roots()?.slice(-3)).toEqual(['/0', '/new', '/1']);
    // A key that the store does not know survives its saves.
    expect(JSON.parse(readFileSync(file, 'utf8')).later).toBe(1);
  });

  test('joined with the earlier list, and known as incomplete when either or the save fails', () => {
    const store = createEverGrantedStore({ file, log });
    store.add('/a');
    expect(everGrantedWith(store, ['/b', '/a'])).toEqual({ roots: ['/a', '/b'], complete: true });
    expect(store.roots()).toEqual(['/a', '/b']);
    // Null for the earlier list means that it could not be read, so the result may lack folders.
    expect(everGrantedWith(store, null)).toEqual({ roots: ['/a', '/b'], complete: false });
    // The failed save still returns '/c' but marks the result incomplete, and '/c' does not reach
    // the file.
    const unsaved = everGrantedWith({ ...store, add: () => false }, ['/c']);
    expect(unsaved).toEqual({ roots: ['/a', '/b', '/c'], complete: false });
    writeFileSync(file, 'damaged');
    expect(everGrantedWith(store, ['/c'])).toEqual({ roots: ['/c'], complete: false });
  });
});
