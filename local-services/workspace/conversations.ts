import { watched } from './watched.ts';

export interface Conversation {
  /** 32 hex characters: it names the conversation to the desktop app and to the service. */
  id: string;
  title: string;
}

/** The person's conversations, newest first, kept in the browser's storage. */
export function createConversations(principal: string) {
  const key = `conversations:${principal}`;
  const list = watched<Conversation[]>(JSON.parse(localStorage.getItem(key) ?? '[]'));
  const selected = watched<Conversation | null>(null);
  list.follow(all => localStorage.setItem(key, JSON.stringify(all)));

  function begin(title = 'New conversation'): Conversation {
    const id = crypto.randomUUID().replaceAll('-', '');
    const conversation = { id, title };
    list.set([conversation, ...list.get()]);
    selected.set(conversation);
    return conversation;
  }

  function select(id: string): void {
    const known = list.get().find(conversation => conversation.id === id);
    if (known) selected.set(known);
  }

  function rename(id: string, title: string): void {
    list.set(list.get().map(conversation => (conversation.id === id ? { id, title } : conversation)));
    if (selected.get()?.id === id) select(id);
  }

  function remove(id: string): void {
    const left = list.get().filter(conversation => conversation.id !== id);
    list.set(left);
    if (selected.get()?.id === id) selected.set(left[0] ?? null);
  }

  selected.set(list.get()[0] ?? begin());
  return { list, selected, begin, select, rename, remove };
}

export type Conversations = ReturnType<typeof createConversations>;
