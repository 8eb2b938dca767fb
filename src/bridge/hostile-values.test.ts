/*
 * Makes each listed call once with proper values, then again with one part at a time swapped for a
 * hostile value, and inspects all that reached the recorded transport. `variants` walks the
 * arguments and puts the values of `hostileValues` in their places; `faultsOf` walks what was sent
 * and names what should not have crossed. A hostile call may be refused or sent in a cleaned form;
 * both pass.
 */
import { types } from 'node:util';
import { expect, test } from 'vitest';
import { createDesktopObject } from './desktop-object.ts';
import { recordedTransport } from './testing/recorded-transport.ts';

/**
 * Whatever a page gives instead of one of its values, the main process gets plain, small, well-formed data or
 * nothing. Identities of `device` are left out: they go as they came, and only the main process reads them.
 */
const id = 'ab'.repeat(16);
const digest = `sha256:${'0'.repeat(64)}`;
const person = { kind: 'person' };
const file = { name: 'a.txt', bytes: new Uint8Array(2) };
const card = { sessionId: 's', title: 't', reply: 'r', state: 'working', fullReply: 'f' };

/**
 * The values must be ones that the call accepts, since every variant differs from them in a single
 * place.
 */
const calls: [group: string, method: string, ...values: unknown[]][] = [
  ['files', 'requestGrant', 's', { filesOnly: true, separateCopy: false }],
  ['files', 'copyGrant', 's', 't'],
  ['files', 'call', 's', id, 'desktop_search_files', { pattern: '*', path: 'a', excludePatterns: ['b'] }],
  ['files', 'answerFolderQuestion', id, 'share'],
  ['files', 'openInDefaultApp', 's', 'a.docx'],
  ['files', 'setPrincipal', '1:2:3', 'token'],
  [
    'deviceSwitches',
    'setDesktopControlApps',
    [{ executable: '/Applications/A.app', name: 'A', titles: ['a'] }],
  ],
  ['deviceSwitches', 'setMarkIcon', { light: 'data:image/png;base64,AA==', dark: null }],
  ['terminal', 'open', 's', id, 80, 24, 'approved'],
  ['terminal', 'input', id, 'ls'],
  ['terminal', 'run', 's', id, id, 'ls', 'approved'],
  ['folderTrust', 'set', 's', id, true, digest, null],
  ['folderTrust', 'setRoot', '/p', true, digest],
  ['settingsFiles', 'write', 'project', '/p', 'env', { A: { set: true }, B: ['c'] }],
  ['customize', 'write', { kind: 'project', root: '/p' }, { kind: 'rule', name: 'a/b' }, 'text'],
  ['customize', 'write', person, { path: '~/a' }, 'text'],
  ['customize', 'remove', '/p'],
  ['agentImport', 'run', 'codex', { kind: 'folder', sessionId: 's', grantId: id }, ['a'], null],
  ['agentImport', 'detect', 'codex', person, 'token'],
  ['notifications', 'show', { kind: 'failed', cause: 'computer-offline', title: 't', sessionId: 's' }],
  ['notifications', 'askFailed', 'p', [file], 1],
  ['notifications', 'dictation', { state: 'done', text: 't', notice: 'n' }],
  ['notifications', 'markChats', [card], '1:2:3', 's'],
  ['notifications', 'followUpFailed', 's', 'p'],
];

test.each(calls)('%s.%s sends nothing that a page could have prepared', async (group, method, ...values) => {
  const { transport, sent } = recordedTransport();
  const object = createDesktopObject(transport) as unknown as Record<
    string,
    Record<string, (...values: unknown[]) => unknown>
  >;
  async function call(given: unknown[]) {
    try {
      await object[group]?.[method]?.(...given);
    } catch (failure) {
      // The transport has no answers prepared, so a call that gets through may fail with this
      // message. Any other error comes from the guards themselves and fails the test.
      expect(String(failure), 'a guard never throws').toContain('No handler');
    }
  }

  await call(values);
  // If the proper call were refused, its variants would probably be refused as well, and the check
  // for faults would pass over an empty record.
  expect(sent, 'the call as it should be').toHaveLength(1);
  for (const given of variants(values)) await call(given as unknown[]);
  // The channel name is skipped; only the values sent with it are inspected.
  for (const [, ...crossed] of sent) expect(crossed.flatMap(value => [...faultsOf(value)])).toEqual([]);
});

function hostileValues(original: unknown): unknown[] {
  // The valid `kind` lets the cycle pass a first look as a person's target.
  const cycle: Record<string, unknown> = { kind: 'person' };
  cycle.root = cycle;
  const throws = () => {
    throw new Error('trap');
  };
  let doubled: unknown = 'x';
  // Only 60 small arrays in memory, but 2 to the power of 60 texts for code that walks every
  // branch.
  for (let level = 0; level < 60; level++) doubled = [doubled, doubled];
  // JSON.parse makes `__proto__` an own member, which an object literal would not. The last array
  // has the greatest length there is and no elements, so a loop over its length would hardly end.
  const values: unknown[] = [
    '\ud800',
    `a${'\udc00'}b.docx`,
    'x'.repeat(10_000_000),
    JSON.parse('{"__proto__":{"kind":"person"},"kind":{"__proto__":[]}}'),
    cycle,
    [cycle],
    doubled,
    new Proxy({}, { get: throws, has: throws, ownKeys: throws, getOwnPropertyDescriptor: throws }),
    new Proxy([], { get: throws }),
    () => 'x',
    Symbol('x'),
    new Array(2 ** 32 - 1),
  ];
  if (typeof original === 'object' && original !== null) values.push(changesWhenReadAgain(original));
  return values;
}

/** Passes every check on the first look, and is something else on the second. */
function changesWhenReadAgain(original: object): object {
  const changing = Array.isArray(original) ? [] : {};
  for (const [key, value] of Object.entries(original)) {
    let looks = 0;
    // Each member counts its own looks. Code that checks a value and then reads it again gets the
    // broken text, so a guard has to read once and keep what it read.
    Object.defineProperty(changing, key, { enumerable: true, get: () => (looks++ === 0 ? value : '\ud800') });
  }
  return changing;
}

/** The value with a hostile one in place of itself or of any one of its parts. */
function* variants(value: unknown, top = true): Generator<unknown> {
  // The argument list itself is not replaced, only what stands in it.
  if (!top) yield* hostileValues(value);
  // Bytes are replaced as a whole, not one by one.
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return;
  for (const [key, part] of Object.entries(value)) {
    for (const changed of variants(part, false)) {
      // Builds a copy, so the original stays intact and each variant has one change. For an
      // argument { kind: 'person' }, first the object is replaced, then `kind` within it.
      yield Array.isArray(value) ? value.with(Number(key), changed) : { ...value, [key]: changed };
    }
  }
}

function* faultsOf(value: unknown, depth = 0): Generator<string> {
  if (typeof value === 'string') {
    // With the u flag a full surrogate pair is one character of another class, so only a lone half
    // matches.
    if (/\p{Cs}/u.test(value)) yield 'half a character';
    // Far below the 10,000,000 characters of the hostile text, so that text is caught if it
    // crosses uncut.
    if (value.length > 1_000_000) yield 'a text without a limit';
  } else if (typeof value === 'function' || typeof value === 'symbol' || types.isProxy(value)) {
    yield 'no plain data';
  } else if (typeof value === 'object' && value !== null && !ArrayBuffer.isView(value)) {
    // Ends the walk, which would not stop on a real cycle. Nesting deeper than ten levels counts
    // as one.
    if (depth > 10) yield 'a cycle';
    else if (Object.hasOwn(value, '__proto__')) yield 'a prototype';
    else {
      // Descriptors show a getter without running it. Reading the members directly would get its
      // result and hide it.
      for (const member of Object.values(Object.getOwnPropertyDescriptors(value))) {
        if (member.get) yield 'a getter';
        yield* faultsOf(member.value, depth + 1);
      }
    }
  }
}
