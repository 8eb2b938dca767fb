/*
 * Checks the page's side of the agent import through createAgentImportGroup, with a recorded
 * transport in place of the real one. The transport is given one answer per channel and keeps what
 * was sent as a list of channel and arguments. The first group of tests looks at that list, to see
 * what is rebuilt or held back. The second feeds raw answers in and looks at what the page gets.
 * The last test calls tickedByDefault directly.
 */
import { describe, expect, test } from 'vitest';
import { recordedTransport } from '../testing/recorded-transport.ts';
import { AGENT_IMPORT_CHANNELS, IMPORT_UNAVAILABLE, tickedByDefault } from './contract.ts';
import { createAgentImportGroup } from './group.ts';

const { detect, run } = AGENT_IMPORT_CHANNELS;
/**
 * The grant is 32 lowercase hex digits; the same digits in upper case are refused in a case below.
 */
const folder = { kind: 'folder', sessionId: 's1', grantId: 'ab'.repeat(16) };
const item = { id: 'skill:review', kind: 'skill', name: 'review', from: 'a', to: 'b', ticked: true };

describe('what the page asks', () => {
  // The folder request loses both its extra member and a well-formed token. The person request
  // with a malformed token is still sent, with null in the token's place.
  test('only a person import carries the sign-in, and only a well-formed one', async () => {
    const { transport, sent } = recordedTransport({ [detect]: { ok: true, items: [] }, [run]: null });
    const group = createAgentImportGroup(transport);
    await group.detect('verudo', { kind: 'person', sessionId: 's1' }, 'token');
    await group.detect('codex', { ...folder, extra: 1 }, 'token');
    await group.run('codex', { kind: 'person' }, ['skill:review'], 'not a token');
    expect(sent).toEqual([
      [detect, 'verudo', { kind: 'person' }, 'token'],
      [detect, 'codex', folder, null],
      [run, 'codex', { kind: 'person' }, ['skill:review'], null],
    ]);
  });

  // The ids case of 501 is one over MAX_IMPORT_ITEMS. The array of 2 ** 32 - 1 holes has the
  // greatest length an array can have, so this case is quick only while the ids are read up to a
  // bound and not to the array's end.
  test.each<[string, unknown[]]>([
    ['an unknown source', ['cursor', folder, []]],
    ['a grant that is none', ['codex', { ...folder, grantId: 'AB'.repeat(16) }, []]],
    ['501 ids', ['codex', folder, Array(501).fill('a')]],
    ['four billion holes', ['codex', folder, new Array(2 ** 32 - 1)]],
    ['an id with a line break', ['codex', folder, ['a\nb']]],
  ])('%s is refused and never sent', async (_, [source, scope, ids]) => {
    const { transport, sent } = recordedTransport();
    expect(await createAgentImportGroup(transport).run(source, scope, ids)).toEqual(IMPORT_UNAVAILABLE);
    expect(sent).toEqual([]);
  });
});

describe('what the page is answered', () => {
  const texts = (count: number) => Array.from({ length: count }, (_, index) => `n${index}`);

  // Too many needs and a bad need end differently. With 65 the item stays and only its needs go,
  // while one empty text among them voids the whole detection. An empty notes list is left out of
  // the answer.
  test.each<[string, unknown, unknown]>([
    ['a refusal keeps its sentence', { ok: false, error: 'Closed.' }, { ok: false, error: 'Closed.' }],
    ['a refusal too long to show', { ok: false, error: 'x'.repeat(1025) }, IMPORT_UNAVAILABLE],
    [
      'items lose what they may not hold',
      { ok: true, items: [{ ...item, plan: 1 }], notes: [] },
      { ok: true, items: [item] },
    ],
    ['one broken item voids all', { ok: true, items: [item, { ...item, name: 'a\tb' }] }, IMPORT_UNAVAILABLE],
    ['too many items', { ok: true, items: Array(501).fill(item) }, IMPORT_UNAVAILABLE],
    [
      '64 needs',
      { ok: true, items: [{ ...item, needs: texts(64) }] },
      { ok: true, items: [{ ...item, needs: texts(64) }] },
    ],
    ['65 needs', { ok: true, items: [{ ...item, needs: texts(65) }] }, { ok: true, items: [item] }],
    ['a need that is no text', { ok: true, items: [{ ...item, needs: [''] }] }, IMPORT_UNAVAILABLE],
    ['a broken note', { ok: true, items: [], notes: [{ from: 'a' }] }, IMPORT_UNAVAILABLE],
  ])('detection: %s', async (_, value, answer) => {
    const { transport } = recordedTransport({ [detect]: value });
    expect(await createAgentImportGroup(transport).detect('codex', folder)).toEqual(answer);
  });

  // In the last case each list is within the bound of 501 by itself, but 300 + 202 = 502 is over
  // it, so only the check of the sum refuses the report.
  test.each<[string, unknown, unknown]>([
    [
      'both lists are rebuilt',
      { ok: true, written: [{ id: 'a', to: 'b', x: 1 }], skipped: [{ id: 'c', why: 'd' }], files: ['e'] },
      { ok: true, written: [{ id: 'a', to: 'b' }], skipped: [{ id: 'c', why: 'd' }] },
    ],
    ['a list is missing', { ok: true, written: [] }, IMPORT_UNAVAILABLE],
    [
      'more entries than were asked for',
      {
        ok: true,
        written: Array(300).fill({ id: 'a', to: 'b' }),
        skipped: Array(202).fill({ id: 'c', why: 'd' }),
      },
      IMPORT_UNAVAILABLE,
    ],
  ])('report: %s', async (_, value, answer) => {
    const { transport } = recordedTransport({ [run]: value });
    expect(await createAgentImportGroup(transport).run('codex', folder, [])).toEqual(answer);
  });
});

test('what could run or loosen something is never chosen beforehand', () => {
  const ticked = [
    ['skill', 'a'],
    ['hook', 'Stop'],
    ['env', 'A'],
    ['permission', 'allow x'],
    ['permission', 'deny x'],
  ] as const;
  // Of the permissions only a name that begins with "deny " is ticked, since it tightens and does
  // not loosen.
  expect(ticked.map(([kind, name]) => tickedByDefault(kind, name))).toEqual([
    true,
    false,
    false,
    false,
    true,
  ]);
});
