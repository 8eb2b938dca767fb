/*
 * Draws the navigation: the conversations with their folders, and below them the ways to the other
 * views. Both lists are redrawn whole whenever the conversations, the selection, the folders or
 * the view change. A click therefore only sets the selection or the view, and the marking of the
 * current item follows from that.
 */
import type { Conversation } from './conversations.ts';
import { el, fill, type IconName, icon } from './dom.ts';
import type { Watched } from './watched.ts';
import { grantsOf, type Workspace } from './workspace.ts';

/**
 * The type of a view comes from this list, so a name added here is known to both.
 */
export const VIEWS = ['conversation', 'terminal', 'computer', 'settings'] as const;
export type View = (typeof VIEWS)[number];

/** Conversations, each with where it works, and the ways to the other views. */
export function createSidebar(workspace: Workspace, view: Watched<View>): HTMLElement {
  const { conversations, grants, rememberedFolders } = workspace;
  const list = el('ul', {});
  const places = el('ul', { class: 'places' });

  for (const followed of [conversations.list, conversations.selected, grants, rememberedFolders]) {
    followed.follow(show);
  }
  view.follow(show);
  const begin = () => {
    conversations.begin();
    view.set('conversation');
  };
  return el(
    'nav',
    { class: 'sidebar', 'aria-label': 'Conversations' },
    el('button', { type: 'button', class: 'new', onclick: begin }, icon('plus'), 'New conversation'),
    list,
    places,
  );

  function show(): void {
    fill(list, conversations.list.get().map(conversationItem));
    fill(places, [placeItem('computer', 'This computer'), placeItem('settings', 'Settings files')]);
  }

  function conversationItem({ id, title }: Conversation): HTMLElement {
    // A conversation counts as current only in the two views that belong to one. With the settings
    // open, no conversation is marked.
    const isShown =
      (view.get() === 'conversation' || view.get() === 'terminal') && id === conversations.selected.get()?.id;
    const shared = grantsOf(workspace, id).map(({ name }) => name);
    // Folders shared now win over the remembered one, which shows only when there are none. Two
    // shared folders read "notes, drafts".
    const folder = shared.join(', ') || rememberedFolders.get()[id]?.name;
    const onclick = () => {
      conversations.select(id);
      // Someone in the terminal stays there and gets the other conversation's terminal. From any
      // other view the click leads to the conversation.
      if (view.get() !== 'terminal') view.set('conversation');
    };
    return el(
      'li',
      {},
      el(
        'button',
        { type: 'button', onclick, 'aria-current': isShown ? 'true' : undefined },
        el('span', {}, title),
        folder && el('small', { class: shared.length > 0 ? 'shared' : '' }, icon('folder'), folder),
      ),
    );
  }

  // The name serves as view and as icon, so only a name that is both is accepted.
  function placeItem(place: View & IconName, label: string): HTMLElement {
    const onclick = () => view.set(place);
    return el(
      'li',
      {},
      el(
        'button',
        { type: 'button', onclick, 'aria-current': view.get() === place ? 'true' : undefined },
        icon(place),
        label,
      ),
    );
  }
}
