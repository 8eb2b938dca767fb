/*
 * Keeps the list of conversations and the selected one as two watched values, and stores the list
 * and the last selected id under keys that contain the principal. Changes replace the list instead
 * of altering it, and its follower writes it to storage. On creation the last selection is
 * restored; failing that, the first conversation is taken or a new one begun.
 */
import { watched } from './watched.ts';

export interface Conversation {
  /** 32 hex characters: it names the conversation to the desktop app and to the service. */
  id: string;
  title: string;
}

/**
 * Also the mark of a conversation not yet used: `begin` returns to the newest one while it has
 * this title.
 */
const UNNAMED = 'Untitled';

/** The person's conversations, newest first, kept in the browser's storage. */
export function createConversations(principal: string) {
  const key = `conversations:${principal}`;
  const list = watched<Conversation[]>(JSON.parse(localStorage.getItem(key) ?? '[]'));
  const selected = watched<Conversation | null>(null);
  list.follow(all => localStorage.setItem(key, JSON.stringify(all)));

  function begin(): void {
    const [newest] = list.get();
    // Nothing has begun in it yet.
    if (newest?.title === UNNAMED) return selected.set(newest);
    // A UUID has 36 characters; without its 4 hyphens 32 remain.
    const id = crypto.randomUUID().replaceAll('-', '');
    const conversation = { id, title: UNNAMED };
    list.set([conversation, ...list.get()]);
    selected.set(conversation);
  }

  function select(id: string): void {
    const known = list.get().find(conversation => conversation.id === id);
    if (known) selected.set(known);
  }

  function rename(id: string, title: string): void {
    list.set(list.get().map(conversation => (conversation.id === id ? { id, title } : conversation)));
    // The rename made a new object, so the selection must be set again or it would keep the old
    // title.
    if (selected.get()?.id === id) select(id);
  }

  function remove(id: string): void {
    list.set(list.get().filter(conversation => conversation.id !== id));
    if (selected.get()?.id === id) selectFirst();
  }

  /** There is always one to work in. */
  function selectFirst(): void {
    const [first] = list.get();
    if (first) selected.set(first);
    else begin();
  }

  const lastKey = `last-conversation:${principal}`;
  // If the stored id is no longer in the list, nothing is selected and the next line steps in.
  select(localStorage.getItem(lastKey) ?? '');
  if (!selected.get()) selectFirst();
  selected.follow(conversation => conversation && localStorage.setItem(lastKey, conversation.id));
  return {
    list,
    selected,
    begin,
    select,
    rename,
    remove,
    isUnnamed: (id: string) => list.get().some(one => one.id === id && one.title === UNNAMED),
  };
}

export type Conversations = ReturnType<typeof createConversations>;
