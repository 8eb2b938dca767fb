import type { FilesGrantView } from '../../src/bridge/files/contract.ts';
import { actionButton, carefulButton, el, fill, icon } from './dom.ts';
import { createTrustCard } from './trust-card.ts';
import { grantsOf, type ShareOptions, shareFolder, type Workspace } from './workspace.ts';

/** The folders that the selected conversation works in, and whether their own settings are trusted. */
export function createFoldersPanel(workspace: Workspace): HTMLElement {
  const { desktop, conversations, grants, rememberedFolders } = workspace;
  const list = el('div', { class: 'folders' });
  const actions = el('div', { class: 'actions' });
  /** By grant: a card keeps its state while other folders come and go. */
  const cards = new Map<string, HTMLElement>();

  conversations.selected.follow(show);
  grants.follow(show);
  rememberedFolders.follow(show);
  return el('aside', { class: 'folders-panel', 'aria-label': 'Shared folders' }, list, actions);

  function show(): void {
    const conversation = conversations.selected.get();
    if (!conversation) return;
    const { id } = conversation;
    const share = (options?: ShareOptions) => shareFolder(workspace, id, options);
    const shared = grantsOf(workspace, id);
    for (const known of cards.keys()) {
      if (!grants.get().some(grant => grant.id === known)) cards.delete(known);
    }
    const remembered = rememberedFolders.get()[id];
    fill(
      list,
      el('h2', {}, 'Shared folders'),
      shared.length === 0 && el('p', {}, 'This conversation sees nothing of this computer yet.'),
      shared.map(cardOf),
    );
    fill(
      actions,
      shared.length === 0 &&
        remembered &&
        actionButton(`Share ${remembered.name} again`, () => desktop.files.restoreFolders(id)),
      actionButton([icon('plus'), shared.length === 0 ? 'Share a folder' : 'Add a folder'], () => share()),
      el(
        'p',
        { class: 'more' },
        'Or share ',
        actionButton('for its files only', () => share({ filesOnly: true }), { class: 'link' }),
        '.',
      ),
      carefulButton('End this conversation', 'End it for good?', async () => {
        await desktop.files.endConversation(id);
        conversations.remove(id);
      }),
    );
  }

  function cardOf(grant: FilesGrantView): HTMLElement {
    const known = cards.get(grant.id);
    if (known) return known;
    const state = [
      grant.filesOnly && 'files only',
      grant.branch && `on ${grant.branch}`,
      grant.detached && 'on no branch',
    ].filter(Boolean);
    const card = el(
      'section',
      { class: 'folder', 'data-folder': grant.name },
      el('h3', {}, icon('folder'), grant.name, state.length > 0 && el('small', {}, state.join(', '))),
      createTrustCard(workspace, grant),
      actionButton('Stop sharing', () => desktop.files.revokeGrant(grant.id), { class: 'quiet' }),
    );
    cards.set(grant.id, card);
    return card;
  }
}
