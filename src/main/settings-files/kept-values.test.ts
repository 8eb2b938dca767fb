/*
 * Checks the exchange of secrets for markers in both directions. Hand-built pairs of a sent and a
 * stored section first pin down when `restoredSection` must refuse. The later tests redact a
 * stored section, send it back whole or edited, and expect the stored values in place of the
 * markers.
 */
import { describe, expect, test } from 'vitest';
import { type JsonValue, KEPT_SECRET, type SettingsSection } from '../../bridge/settings-files/contract.ts';
import { redactedSection, restoredSection } from './kept-values.ts';

const REFUSED = {
  ok: false,
  error:
    "A saved value is not in the file under that name (or the hook's URL changed), so nothing was saved. Enter it again.",
};
/**
 * One group without a matcher, so that sent and stored hooks meet under the same event and matcher
 * and only the hooks themselves decide the outcome.
 */
const onStop = (...hooks: JsonValue[]) => ({ Stop: [{ hooks }] });
const http = (url: JsonValue, headers: JsonValue = {}) => ({ type: 'http', url, headers });

describe('a marker that the page moved or that lost its value refuses the save', () => {
  // Each pair breaks one lookup. `toString` finds nothing because only own members count, and the
  // changed tool input fails because its shown form has `n: 2` where the file's has `n: 1`. Two
  // stored URLs with `?k=1` and `?k=2` are both shown as the marker, so neither can be chosen.
  const cases: [what: string, SettingsSection, sent: JsonValue, stored: JsonValue | undefined][] = [
    ['a renamed variable', 'env', { NEW: KEPT_SECRET }, { OLD: 's' }],
    ['a variable named like a member of every object', 'env', { toString: KEPT_SECRET }, {}],
    [
      'a renamed server',
      'mcpServers',
      { b: { command: 'x', env: { K: KEPT_SECRET } } },
      { a: { command: 'x', env: { K: 's' } } },
    ],
    ['a server held back whole', 'mcpServers', { b: KEPT_SECRET }, { a: { odd: 1 } }],
    [
      'a URL that has no secret any more',
      'mcpServers',
      { a: http(KEPT_SECRET) },
      { a: http('https://a.example/') },
    ],
    [
      'a hook with another URL',
      'hooks',
      onStop(http('https://b.example', { K: KEPT_SECRET })),
      onStop(http('https://a.example', { K: 's' })),
    ],
    [
      'a hook of another event',
      'hooks',
      { SessionEnd: [{ hooks: [http(KEPT_SECRET)] }] },
      onStop(http('https://a.example?k=s')),
    ],
    [
      'one of two hooks that look the same',
      'hooks',
      onStop(http(KEPT_SECRET)),
      onStop(http('https://a.example?k=1'), http('https://b.example?k=2')),
    ],
    [
      "a changed tool's input",
      'hooks',
      onStop({ type: 'mcp_tool', input: { url: KEPT_SECRET, n: 2 } }),
      onStop({ type: 'mcp_tool', input: { url: 'https://a.example?k=s', n: 1 } }),
    ],
    ['a whole section', 'env', KEPT_SECRET, { A: 's' }],
  ];
  test.each(cases)('%s', (_, section, sent, stored) => {
    expect(restoredSection(section, sent, stored)).toEqual(REFUSED);
  });
});

test('what hooks were shown with comes back from the file, whatever their number', () => {
  const search = { type: 'mcp_tool', input: { url: 'https://a.example?k=s' } };
  // `search` stands here twice on purpose: equal hooks look the same to the page, but either
  // stored input is the right answer.
  const hooks = onStop(http('https://a.example?k=1', { K: 's' }), search, search);
  // These sit under another event and hold no marker. They make a search through all stored hooks
  // for each sent one costly.
  const filler = Array.from({ length: 20_000 }, (_, n) => http(`https://${n}.example`));
  const stored = { ...hooks, PreToolUse: [{ matcher: 'Bash', hooks: filler }] };
  const shown = redactedSection('hooks', stored);
  expect(shown).toMatchObject(
    onStop(http(KEPT_SECRET, { K: KEPT_SECRET }), { input: { url: KEPT_SECRET } }, {}),
  );
  expect(restoredSection('hooks', shown, stored)).toEqual({ ok: true, value: stored });
});

test('a server that the editor cannot show in full goes back as it was', () => {
  // The first four are held back for different reasons: the transport, an unknown field, a blank
  // command that only the parser objects to, and an entry that is no object.
  const stored = {
    sse: { type: 'sse', url: 'https://a.example' },
    extra: { command: 'x', apiKey: 's' },
    blank: { command: ' ' },
    text: 'nonsense',
    plain: { command: 'x', args: ['--verbose'], env: { K: 's' } },
  };
  const shown = redactedSection('mcpServers', stored) as typeof stored;
  expect(shown).toEqual({
    sse: KEPT_SECRET,
    extra: KEPT_SECRET,
    blank: KEPT_SECRET,
    text: KEPT_SECRET,
    plain: { command: 'x', args: ['--verbose'], env: { K: KEPT_SECRET } },
  });
  // An edit next to a marker must survive while the marker beside it is still exchanged.
  const sent = { ...shown, plain: { ...shown.plain, args: [] } };
  expect(restoredSection('mcpServers', sent, stored)).toEqual({
    ok: true,
    value: { ...stored, plain: { ...stored.plain, args: [] } },
    withheld: ['sse', 'extra', 'blank', 'text'],
  });
});

test('language servers and odd sections', () => {
  const lsp = { command: 'x', extensions: ['.ts'], timeoutMs: 80, env: { K: 's' } };
  // The added `type` alone is enough to have the whole entry held back.
  expect(redactedSection('lspServers', { lsp, typed: { ...lsp, type: 'stdio' } })).toEqual({
    lsp: { ...lsp, env: { K: KEPT_SECRET } },
    typed: KEPT_SECRET,
  });
  expect(redactedSection('mcpServers', ['s'])).toEqual(KEPT_SECRET);
  expect(restoredSection('mcpServers', KEPT_SECRET, ['s'])).toEqual({ ok: true, value: ['s'] });
});
