/*
 * Builds the side panel that lists the folders shared with the selected conversation and offers
 * the actions that go with them. One function redraws the list and the actions from the watched
 * values of the workspace, so a button only asks the desktop app for a change, and the panel
 * follows once those values change. The cards are the exception to redrawing: they live in a map
 * by grant and are put back as the same elements.
 */
import type { FilesGrantView } from '../../src/bridge/files/contract.ts';
import { actionButton, carefulButton, el, fill, icon } from './dom.ts';
import type { View } from './sidebar.ts';
import { createTrustCard } from './trust-card.ts';
import type { Watched } from './watched.ts';
import { grantsOf, type ShareOptions, shareFolder, type Workspace } from './workspace.ts';

/** The folders that the selected conversation works in, and whether their own settings are trusted. */
export function createFoldersPanel(workspace: Workspace, view: Watched<View>): HTMLElement {
  const { desktop, conversations, grants, rememberedFolders, withoutEarlierFolders } = workspace;
  const list = el('div', { class: 'folders' });
  const actions = el('div', { class: 'actions' });
  /** By grant: a card keeps its state while other folders come and go. */
  const cards = new Map<string, { element: HTMLElement; refresh(): void }>();

  for (const followed of [conversations.selected, grants, rememberedFolders, withoutEarlierFolders]) {
    followed.follow(show);
  }
  // A change of view, or a return to the window, redraws no list. It only has the existing cards
  // refresh themselves.
  view.follow(refreshCards);
  addEventListener('focus', refreshCards);
  return el('aside', { class: 'folders-panel', 'aria-label': 'Shared folders' }, list, actions);

  function show(): void {
    const conversation = conversations.selected.get();
    if (!conversation) return;
    const { id } = conversation;
    const share = (options?: ShareOptions) => shareFolder(workspace, id, options);
    const shared = grantsOf(workspace, id);
    // Compared with the grants of every conversation, not just this one, so that switching
    // conversations and back finds the same cards.
    for (const known of cards.keys()) {
      if (!grants.get().some(grant => grant.id === known)) cards.delete(known);
    }
    // Set only when the conversation is listed as being without its earlier folders and one is
    // remembered for it. Otherwise it is false or undefined, and the button below is left out.
    const remembered = withoutEarlierFolders.get().includes(id) && rememberedFolders.get()[id];
    // What was given up since, or has moved, does not come back by itself: the person picks it.
    const shareAgain = async () => (await desktop.files.restoreFolders(id)) || share();
    fill(
      list,
      el('h2', {}, 'Shared folders'),
      shared.length === 0 && el('p', {}, 'This conversation sees nothing of this computer yet.'),
      shared.map(cardOf),
    );
    fill(
      actions,
      shared.length === 0 && remembered && actionButton(`Share ${remembered.name} again`, shareAgain),
      // A folder shared for its files only stays the conversation's only one.
      !shared.some(({ filesOnly }) => filesOnly) &&
        actionButton([icon('plus'), shared.length === 0 ? 'Share a folder' : 'Add a folder'], () => share()),
      shared.length === 0 &&
        el(
          'p',
          { class: 'more' },
          'Or share ',
          actionButton('for its files only', () => share({ filesOnly: true }), { class: 'link' }),
          '.',
        ),
      carefulButton('End this conversation', 'End it for good?', async () => {
        // Awaited first: when the app fails to end the conversation, it stays in the list.
        await desktop.files.endConversation(id);
        conversations.remove(id);
      }),
    );
  }

  function refreshCards(): void {
    for (const { refresh } of cards.values()) refresh();
  }

  function cardOf(grant: FilesGrantView): HTMLElement {
    const known = cards.get(grant.id);
    if (known) return known.element;
    const trust = createTrustCard(workspace, grant);
    // Parts that do not apply are false or empty and drop out. A grant on the branch "main" that
    // is not for files only reads "on main".
    const state = [
      grant.filesOnly && 'files only',
      grant.branch && `on ${grant.branch}`,
      grant.detached && 'on no branch',
    ].filter(Boolean);
    const element = el(
      'section',
      { class: 'folder', 'data-folder': grant.name },
      el('h3', {}, icon('folder'), grant.name, state.length > 0 && el('small', {}, state.join(', '))),
      trust.element,
      actionButton('Stop sharing', () => desktop.files.revokeGrant(grant.id), { class: 'quiet' }),
    );
    cards.set(grant.id, { element, refresh: trust.refresh });
    return element;
  }
}
