/*
 * Draws the card that asks about, or reports, trust in the settings of one shared folder. Reading
 * the state, deciding and dismissing each answer with a folder state, and all three go through one
 * update step that redraws the card only when that state differs from the last one drawn.
 * Decisions carry digests taken from the state behind the clicked button. The caller places the
 * element and calls refresh when it wants the state read again.
 */
import type { FilesGrantView } from '../../src/bridge/files/contract.ts';
import {
  type FolderTrustState,
  type ShownDigests,
  shownTrustDigests,
  TRUST_KINDS,
  type TrustedFolder,
  type UntrustedFolder,
} from '../../src/bridge/folder-trust/contract.ts';
import { formatList } from '../../src/foundation/text/format.ts';
import { actionButton, el, fill } from './dom.ts';
import type { Workspace } from './workspace.ts';

const KIND_NAMES = {
  hooks: 'hooks',
  mcp: 'MCP servers',
  permissions: 'permission rules',
  lsp: 'language servers',
} as const;

/** Asks whether a folder's own settings may act for the assistant, and shows what was answered. */
export function createTrustCard({ desktop }: Workspace, { sessionId, id }: FilesGrantView) {
  const element = el('div', { class: 'trust' });
  let shown = '';
  refresh();
  return { element, refresh };

  /** The folder's settings may have changed since. */
  function refresh(): void {
    void update(desktop.folderTrust.get(sessionId, id));
  }

  async function update(asked: Promise<FolderTrustState>): Promise<void> {
    const state = await asked;
    // What is drawn anew loses a click on it.
    if (JSON.stringify(state) === shown) return;
    shown = JSON.stringify(state);
    if (!state.ok) fill(element, el('p', { class: 'soft' }, state.error));
    else if (state.trusted) fill(element, trustedView(state));
    else fill(element, untrustedView(state));
  }

  /** A choice holds for exactly what the person was shown. */
  function decide(state: TrustedFolder | UntrustedFolder, trusted: boolean): Promise<void> {
    // The state is the one this button was drawn from, held by its click handler, so the digests
    // describe what stood on the card even if the folder has changed meanwhile. The answer redraws
    // the card.
    return update(desktop.folderTrust.set(sessionId, id, trusted, ...shownDigests(state)));
  }

  function dismiss(state: UntrustedFolder): Promise<void> {
    return update(desktop.folderTrust.dismiss(sessionId, id, ...shownDigests(state)));
  }

  function trustedView(state: TrustedFolder) {
    // Keeps the order of TRUST_KINDS. With hooks and mcp both 'changed' this gives ['hooks', 'MCP
    // servers']. When it is empty, the sentence ends after "settings" and the button to trust anew
    // is left out.
    const changed = TRUST_KINDS.filter(kind => state[kind] === 'changed').map(kind => KIND_NAMES[kind]);
    return [
      el(
        'p',
        { class: 'soft' },
        'You trust its settings',
        changed.length > 0 && `, but its ${formatList(changed)} changed since`,
        '.',
      ),
      details(
        [...state.skills.map(name => `skill ${name}`), ...state.agents.map(name => `agent ${name}`)],
        state,
      ),
      el(
        'div',
        { class: 'options' },
        changed.length > 0 && actionButton('Trust them now', () => decide(state, true)),
        actionButton('Stop trusting', () => decide(state, false), { class: 'quiet' }),
      ),
    ];
  }

  function untrustedView(state: UntrustedFolder) {
    // Each entry is either a name or false, and the filter keeps the names. Two skills and an MCP
    // server give ['skills', 'MCP servers'].
    const held = [
      state.skillCount > 0 && 'skills',
      state.agentCount > 0 && 'agents',
      state.hasHooks && KIND_NAMES.hooks,
      state.hasMcp && KIND_NAMES.mcp,
      state.hasPermissions && KIND_NAMES.permissions,
      state.hasLsp && KIND_NAMES.lsp,
    ].filter(text => typeof text === 'string');
    // With nothing to decide on, the card ends here and offers no buttons.
    if (held.length === 0) return [el('p', { class: 'soft' }, 'It brings no settings of its own.')];

    const question = `This folder brings its own ${formatList(held)}. May they act for Dovra?`;
    // Once answered, the question turns soft and "Not now" goes away, but "Trust this folder"
    // stays, so the person can still change their mind.
    return [
      el('p', { class: state.answered ? 'soft' : 'question' }, question),
      details([], state),
      (state.hasHooks || state.hasMcp || state.hasLsp) &&
        el('p', { class: 'soft' }, 'What they run stands in the settings files.'),
      el(
        'div',
        { class: 'options' },
        actionButton('Trust this folder', () => decide(state, true)),
        !state.answered && actionButton('Not now', () => dismiss(state), { class: 'quiet' }),
      ),
    ];
  }
}

function shownDigests(state: TrustedFolder | UntrustedFolder) {
  // Reads the digest field named after each kind, such as hooksDigest for hooks. A kind without a
  // digest gets no key at all, rather than one holding undefined. The result is spread as the last
  // arguments of the set and dismiss calls.
  const shown: ShownDigests = {};
  for (const kind of TRUST_KINDS) {
    const digest = state[`${kind}Digest`];
    if (digest !== undefined) shown[kind] = digest;
  }
  return shownTrustDigests(shown);
}

/** What the person should see before they say yes: rules, and variables that would leave their environment. */
function details(names: string[], state: TrustedFolder | UntrustedFolder): HTMLElement | null {
  // Absent lists count as empty, so both kinds of state can be passed. A rule Bash(ls) becomes
  // "allows Bash(ls)", and a variable CI in envNames becomes "sets CI". A name that is in both the
  // MCP and the language server list appears twice.
  const { permissionsAllow = [], mcpVariables = [], lspVariables = [], envNames = [] } = state;
  const lines = [
    ...names,
    ...permissionsAllow.map(rule => `allows ${rule}`),
    ...[...mcpVariables, ...lspVariables].map(name => `reads your ${name}`),
    ...envNames.map(name => `sets ${name}`),
  ];
  if (lines.length === 0) return null;
  return el(
    'details',
    {},
    el('summary', {}, 'Details'),
    el(
      'ul',
      {},
      lines.map(line => el('li', {}, line)),
    ),
  );
}
