/*
 * Checks the folder trust calls in both directions over a recorded transport. One half looks at
 * what is sent: valid arguments go out by position, and malformed ones are refused before anything
 * is sent. The other half feeds raw answers through `get` and compares what the page receives. The
 * remaining tests call the contract's text and digest helpers directly.
 */
import { describe, expect, test } from 'vitest';
import { recordedTransport } from '../testing/recorded-transport.ts';
import {
  argumentHintLine,
  FOLDER_TRUST_UNAVAILABLE,
  hasHiddenCharacter,
  type ShownDigests,
  shownTrustDigests,
} from './contract.ts';
import { createFolderTrustGroup } from './group.ts';

/**
 * 32 lowercase hex digits. The letters matter, because a case below turns them to upper case to
 * have the id refused.
 */
const grantId = 'ab'.repeat(16);
const digest = (digit: string) => `sha256:${digit.repeat(64)}`;
/**
 * One digest per kind, in the order of TRUST_KINDS. Each repeats its own digit, so a digest in the
 * wrong position shows up in a comparison.
 */
const [hooks, mcp, rules, lsp] = ['1', '2', '3', '4'].map(digest) as [string, string, string, string];
/**
 * Both base answers pass through the coercion unchanged, so the cases below state only what they
 * add or spoil.
 */
const trusted = { ok: true, trusted: true, skills: [], agents: [], hooks: 'none', mcp: 'none' };
const untrusted = { ok: true, trusted: false, skillCount: 2, agentCount: 0, hasHooks: true, hasMcp: false };

describe('what the page asks', () => {
  test.each<[string, unknown[], unknown[]]>([
    ['get', ['s1', grantId], ['get', 's1', grantId]],
    ['getRoot', ['/home/ada/notes'], ['get-root', '/home/ada/notes']],
    ['set', ['s1', grantId, true], ['set', 's1', grantId, true]],
    ['set', ['s1', grantId, true, hooks, null, rules], ['set', 's1', grantId, true, hooks, null, rules]],
    ['setRoot', ['/p', false, null], ['set-root', '/p', false, null]],
    ['dismiss', ['s1', grantId, hooks, mcp, null, lsp], ['dismiss', 's1', grantId, hooks, mcp, null, lsp]],
  ])('%s with %j travels by position', async (method, given, [key, ...values]) => {
    // The only prepared answer is on the expected channel, so a request on another one would not
    // bring `untrusted` back.
    const { transport, sent } = recordedTransport({ [`corvanta:folder-trust:${key}`]: untrusted });
    const group = createFolderTrustGroup(transport);
    const answer = await group[method as keyof typeof group](...(given as [unknown, unknown, unknown]));
    expect(sent).toEqual([[`corvanta:folder-trust:${key}`, ...values]]);
    expect(answer).toEqual(untrusted);
  });

  // Among the digests, a gap is refused wherever it stands: before `mcp`, or between `mcp` and
  // `lsp`. So are a digest without its prefix and one whose first hex digit became a capital A.
  test.each<[string, unknown[]]>([
    ['get', ['s1', grantId.toUpperCase()]],
    ['get', ['../s1', grantId]],
    ['getRoot', ['/p\nq']],
    ['set', ['s1', grantId, 'yes']],
    ['set', ['s1', grantId, true, undefined, mcp]],
    ['set', ['s1', grantId, true, hooks, mcp, undefined, lsp]],
    ['set', ['s1', grantId, true, hooks.slice('sha256:'.length)]],
    ['setRoot', ['/p', true, hooks.replace('1', 'A')]],
  ])('%s with %j is refused and never sent', async (method, given) => {
    const { transport, sent } = recordedTransport();
    const group = createFolderTrustGroup(transport);
    const answer = await group[method as keyof typeof group](...(given as [unknown, unknown, unknown]));
    expect(answer).toEqual(FOLDER_TRUST_UNAVAILABLE);
    // The answer alone proves little, since a failed request is unavailable too. The empty record
    // shows that the refusal came before the transport.
    expect(sent).toEqual([]);
  });
});

// In the second case `mcp` is absent, so the list ends after `hooks` and the rules' digest is not
// told. In the third, null fills the place of the missing permissions so that `lsp` keeps the
// fourth position.
test.each<[ShownDigests, unknown[]]>([
  [{}, []],
  [{ hooks: null, permissions: rules }, [null]],
  [{ hooks, mcp: null, lsp }, [hooks, null, null, lsp]],
])('a choice on %j is told as %j', (shown, told) => {
  expect(shownTrustDigests(shown)).toEqual(told);
});

describe('what the page is answered', () => {
  // Sends a valid request, so the result depends only on how the given answer is read.
  async function answered(value: unknown) {
    const { transport } = recordedTransport({ 'corvanta:folder-trust:get': value });
    return createFolderTrustGroup(transport).get('s1', grantId);
  }
  const names = (count: number) => Array.from({ length: count }, (_, index) => `n${index}`);

  test.each<[string, unknown]>([
    ['nothing', undefined],
    ['neither a success nor a refusal', { ok: 'yes', trusted: false }],
    ['skills that are no list', { ...trusted, skills: 'all' }],
    ['an impossible count', { ...untrusted, skillCount: 100_001 }],
    ['no word on the trust', { ...untrusted, trusted: undefined }],
  ])('%s is unavailable', async (_, value) => {
    expect(await answered(value)).toEqual(FOLDER_TRUST_UNAVAILABLE);
  });

  // No answer is prepared, so the request itself fails, and the group must turn that into a state
  // instead of rejecting.
  test('a request that fails is unavailable', async () => {
    const group = createFolderTrustGroup(recordedTransport().transport);
    expect(await group.get('s1', grantId)).toEqual(FOLDER_TRUST_UNAVAILABLE);
  });

  // The emoji takes two UTF-16 units, 500 and 501. A plain cut at 500 would leave its first half.
  test('a long refusal is cut and keeps no half character', async () => {
    expect(await answered({ ok: false, error: `${'x'.repeat(499)}😀` })).toEqual({
      ok: false,
      error: 'x'.repeat(499),
    });
  });

  test('names, hints and trust values are kept only in their forms', async () => {
    const answer = await answered({
      ...trusted,
      skills: ['a/b', 'deploy', 'constructor', ...names(60)],
      agents: names(30),
      skillHints: { deploy: ' to\n\t[where] ', 'a/b': 'gone', other: 'not listed' },
      hooks: 'maybe',
      lsp: 'changed',
      hooksDigest: hooks,
      mcpDigest: 'md5:1',
      personSkills: ['tidy', 7],
      secret: 'x',
    });
    // 'maybe' has become the 'none' of the base answer. The malformed digest, the number among the
    // skills, the hints of unlisted names and the unknown member are gone. 'constructor' stays as
    // a skill but gets no hint from the object's prototype.
    expect(answer).toEqual({
      ...trusted,
      skills: ['deploy', 'constructor', ...names(48)],
      agents: names(20),
      skillHints: { deploy: 'to [where]' },
      lsp: 'changed',
      hooksDigest: hooks,
      personSkills: ['tidy'],
    });
  });

  // The emoji rule is 256 code points but 512 units, so it fits only because rules are measured in
  // code points. 2049 rules of 256 exceed the total of 524,288 by one rule.
  test.each<[string, object, object]>([
    ['32 variables', { mcpVariables: names(32) }, { mcpVariables: names(32) }],
    ['33 variables', { mcpVariables: names(33) }, { mcpTooManyVariables: true }],
    [
      'the flag with names',
      { lspVariables: ['A'], lspTooManyVariables: true },
      { lspTooManyVariables: true },
    ],
    ['rules that fit', { permissionsAllow: ['😀'.repeat(256)] }, { permissionsAllow: ['😀'.repeat(256)] }],
    ['one rule too long among others', { permissionsAllow: ['Read', 'x'.repeat(257)] }, {}],
    ['more rules than can be shown', { permissionsAllow: Array(2049).fill('x'.repeat(256)) }, {}],
    ['variables set for commands', { envNames: ['A-B', ...names(70)] }, { envNames: names(64) }],
  ])('%s', async (_, given, shown) => {
    expect(await answered({ ...untrusted, ...given })).toEqual({ ...untrusted, ...shown });
  });
});

test('a hint of control characters and blanks is one line, or none', () => {
  // The control character becomes a visible mark and the run of blanks one space. With the 'a'
  // that makes 3 code points, which leaves 197 emoji of the 200.
  expect(argumentHintLine(`a\u0007 \r\n${'😀'.repeat(300)}`)).toBe(`a\ufffd ${'😀'.repeat(197)}`);
  expect(argumentHintLine(' \n ')).toBeNull();
});

test('characters that do not show are found, ordinary writing is not', () => {
  // A zero-width space, a no-break space, a combining accent, half a surrogate pair and a blank
  // braille cell.
  for (const hidden of ['a\u200bb', 'a\u00a0b', 'e\u0301', '\ud800', '\u2800']) {
    expect(hasHiddenCharacter(hidden), JSON.stringify(hidden)).toBe(true);
  }
  // The é is one precomposed character here, not a letter with a combining accent, and the u flag
  // reads the emoji as one code point, not as two surrogates.
  expect(hasHiddenCharacter('Bash(git log:*) é 東京 😀')).toBe(false);
});
