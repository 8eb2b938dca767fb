/*
 * Checks the customize contract at two levels. The name rules, the app's own paths and the
 * rebuilding of a save are called directly. Answers and requests go through createCustomizeGroup
 * with a recorded transport, which replies from a table of channels and keeps what was sent. The
 * scopes person and project are shared by both and are compared as plain data.
 */
import { describe, expect, test } from 'vitest';
import { recordedTransport } from '../testing/recorded-transport.ts';
import {
  CUSTOMIZE_CHANNELS,
  CUSTOMIZE_UNAVAILABLE,
  ownShownPath,
  rebuildCustomizeWrite,
} from './contract.ts';
import { createCustomizeGroup } from './group.ts';
import { type CustomizeKind, isCustomizeName } from './names.ts';

const person = { kind: 'person' } as const;
const project = { kind: 'project', root: '/p' } as const;

// The good and bad names stand on either side of each limit: 64 and 65 characters for a skill,
// five and six parts for a command. The last bad command has an allowed five parts, but they come
// to 304 characters with their colons.
test.each<[CustomizeKind, string[], string[]]>([
  ['instructions', ['AGENTS.md'], ['agents.md', 'README.md']],
  ['skill', ['Review.v2', 'x'.repeat(64)], ['a..b', 'a b', '-a', '', 'x'.repeat(65)]],
  [
    'command',
    ['git:push', 'a:b:c:d:e'],
    ['a:b:c:d:e:f', 'git:.push', 'git:', Array(5).fill('x'.repeat(60)).join(':')],
  ],
  ['rule', ['docs/style', 'ün ö'], ['docs//style', 'docs/../x', 'a:b', 'a\\b', 'a/b/c/d/e/f/g', 'a\u0007']],
])('names of the kind %s', (kind, good, bad) => {
  // Filtering to the names that went wrong makes a failed run print those names and not just a
  // false.
  expect(good.filter(name => !isCustomizeName(kind, name))).toEqual([]);
  expect(bad.filter(name => isCustomizeName(kind, name))).toEqual([]);
});

// A person's instructions lie inside .larkpin, while a project's lie at its root. Colons in a
// command name become folders, so git:push ends in git/push.md.
test('the app keeps its own copies in its own places', () => {
  expect(ownShownPath(person, 'instructions', 'AGENTS.md')).toBe('~/.larkpin/AGENTS.md');
  expect(ownShownPath(project, 'instructions', 'AGENTS.md')).toBe('AGENTS.md');
  expect(ownShownPath(person, 'command', 'git:push')).toBe('~/.larkpin/commands/git/push.md');
  expect(ownShownPath(project, 'skill', 'review')).toBe('.larkpin/skills/review/SKILL.md');
  expect(ownShownPath(project, 'rule', 'docs/style')).toBe('.larkpin/rules/docs/style.md');
});

describe('what may be saved', () => {
  const target = { kind: 'agent', name: 'tidy' };

  // The rule name of 1010 characters gives a path of 1028 with .larkpin/rules/ and .md around it.
  // The text of 262,145 letters passes the check of length and fails the count of code points,
  // while ten million fail on length alone.
  test.each<[string, unknown[]]>([
    ['a path and a kind at once', [person, { path: 'a', kind: 'skill' }, '']],
    ['a kind that the scope does not keep', [person, { kind: 'rule', name: 'a' }, '']],
    ['a name whose own path is too long', [project, { kind: 'rule', name: 'x'.repeat(1010) }, '']],
    ['a project without a folder', [{ kind: 'project' }, target, '']],
    ['one character too many', [person, target, 'x'.repeat(262_145)]],
    ['ten million characters', [person, target, 'x'.repeat(10_000_000)]],
    ['no text', [person, target, undefined]],
  ])('%s may not', (_, [scope, to, text]) => {
    expect(rebuildCustomizeWrite(scope, to, text)).toBeNull();
  });

  test('the longest text may, and only the known members of what stands beside it', () => {
    // Each emoji is one code point and two UTF-16 units, so this text meets both limits exactly:
    // 262,144 code points and a length of 524,288.
    const text = '😀'.repeat(262_144);
    // The root beside a person scope and the member more are dropped by the rebuild, not refused.
    const write = rebuildCustomizeWrite({ kind: 'person', root: '/x' }, { ...target, more: 1 }, text);
    expect(write).toEqual({ scope: person, target, text });
  });
});

describe('what the page is answered', () => {
  const item = { kind: 'skill', name: 'a', path: 'b', source: 'agents', editable: false };
  const error = 'That file is not listed here.';

  async function list(value: unknown) {
    return createCustomizeGroup(recordedTransport({ [CUSTOMIZE_CHANNELS.list]: value }).transport).list(
      person,
    );
  }

  // Broken and surplus items are treated differently: one with an unknown source voids the list,
  // while a 501st is cut off. A notShown of 0 is left out, as if it had been absent.
  test.each<[string, unknown, unknown]>([
    ['a refusal keeps its sentence', { ok: false, error }, { ok: false, error }],
    ['a refusal of two lines', { ok: false, error: 'a\nb' }, CUSTOMIZE_UNAVAILABLE],
    ['no list', { ok: true, items: {} }, CUSTOMIZE_UNAVAILABLE],
    [
      'one broken item voids all',
      { ok: true, items: [item, { ...item, source: 'home' }] },
      CUSTOMIZE_UNAVAILABLE,
    ],
    [
      'what is absent stays absent',
      { ok: true, items: [{ ...item, hiddenBy: 'c', withFiles: true, extra: 1 }], omitted: 2, notShown: 0 },
      { ok: true, items: [{ ...item, hiddenBy: 'c', withFiles: true }], omitted: 2 },
    ],
    [
      'more items than are shown',
      { ok: true, items: Array(501).fill(item) },
      { ok: true, items: Array(500).fill(item) },
    ],
  ])('%s', async (_, value, answer) => {
    expect(await list(value)).toEqual(answer);
  });

  test('a closed dialog is no refusal, and a folder is rebuilt', async () => {
    const browse = (value: unknown) =>
      createCustomizeGroup(recordedTransport({ [CUSTOMIZE_CHANNELS.browse]: value }).transport).browse();
    // The error is sent along on purpose, to show that cancelled wins over it and that it does not
    // reach the page.
    expect(await browse({ ok: false, cancelled: true, error })).toEqual({ ok: false, cancelled: true });
    const folder = { root: '/p', label: 'p' };
    expect(await browse({ ok: true, folder: { ...folder, x: 1 } })).toEqual({ ok: true, folder });
    // A folder without a label cannot be rebuilt, and as the answer holds no error sentence
    // either, the neutral refusal is left.
    expect(await browse({ ok: true, folder: { root: '/p' } })).toEqual(CUSTOMIZE_UNAVAILABLE);
  });

  // The transport has no answers here. A read can say so with a refusal, but recent returns a bare
  // list, so its failure looks the same as having no folders.
  test('a failed request is unavailable, or no folders', async () => {
    const group = createCustomizeGroup(recordedTransport().transport);
    expect(await group.read(person, 'a')).toEqual(CUSTOMIZE_UNAVAILABLE);
    expect(await group.recent()).toEqual([]);
  });
});

// The channel names are written out and not taken from CUSTOMIZE_CHANNELS, so a changed name fails
// here.
test('each request goes on its own channel, in the order of the contract', async () => {
  const { transport, sent } = recordedTransport();
  const group = createCustomizeGroup(transport);
  await group.write(person, { path: '~/.larkpin/AGENTS.md' }, 'text');
  await group.delete(project, 'AGENTS.md');
  await group.addRecent('/p');
  await group.remove('/p');
  // The line break makes this no valid folder root, so it is held back and sent has four entries
  // for five calls.
  await group.remove('/p\n');
  expect(sent).toEqual([
    ['corvanta:customize:write', person, { path: '~/.larkpin/AGENTS.md' }, 'text'],
    ['corvanta:customize:delete', project, 'AGENTS.md'],
    ['corvanta:customize:add-recent', '/p'],
    ['corvanta:customize:remove', '/p'],
  ]);
});
