import { parseSessionId } from '../files/contract.ts';
import { entriesOf, isOneOf, MAX_ITEMS_READ, membersOf, wellFormed } from '../plain-data.ts';
import { parsePrincipal } from '../principal-key.ts';
import { cutWhole, visibleLine, visibleText } from '../visible-text.ts';

/** The cards of conversations that the floating mark started, as the page publishes them. */

export const MARK_CHAT_STATES = [
  'starting',
  'working',
  'finished',
  'failed',
  'needs-you',
  'stopped',
] as const;
export type MarkChatState = (typeof MARK_CHAT_STATES)[number];

/** A card in one of these can be stopped; a card in another can take a follow-up. */
export const MARK_CHAT_RUNNING: ReadonlySet<MarkChatState> = new Set(['starting', 'working', 'needs-you']);

export const MAX_MARK_CHATS = 5;
export const MAX_MARK_CHAT_TITLE_CHARS = 120;
export const MAX_MARK_CHAT_REPLY_CHARS = 240;
export const MAX_MARK_FULL_REPLY_CHARS = 1000;
export const MARK_REPLY_MORE = '… more in Dovra';

export interface MarkChat {
  sessionId: string;
  /** One line each, perhaps empty. */
  title: string;
  reply: string;
  state: MarkChatState;
  fullReply?: string;
}

export interface MarkChatsPublication {
  /** Newest first. */
  chats: MarkChat[];
  /** The person the cards are for. */
  principal: string | null;
  /** The conversation on the page's screen, when the page tells it. */
  openId?: string | null;
}

export function markChatsPublicationFrom(value: unknown): MarkChatsPublication {
  const { chats, principal, openId } = membersOf(value, 'chats', 'principal', 'openId') ?? {};
  const publication: MarkChatsPublication = {
    chats: markChatsFrom(chats),
    principal: parsePrincipal(principal),
  };
  if (openId !== undefined) publication.openId = parseSessionId(openId);
  return publication;
}

/** The first cards that are well formed, one for each conversation. */
export function markChatsFrom(value: unknown): MarkChat[] {
  const chats = new Map<string, MarkChat>();
  for (const item of entriesOf(value, MAX_ITEMS_READ) ?? []) {
    if (chats.size === MAX_MARK_CHATS) break;
    const chat = markChatFrom(item);
    if (chat && !chats.has(chat.sessionId)) chats.set(chat.sessionId, chat);
  }
  return [...chats.values()];
}

function markChatFrom(value: unknown): MarkChat | null {
  const item = membersOf(value, 'sessionId', 'title', 'reply', 'state', 'fullReply');
  const sessionId = parseSessionId(item?.sessionId);
  if (!item || sessionId === null || !isOneOf(MARK_CHAT_STATES, item.state)) return null;
  const chat: MarkChat = {
    sessionId,
    title: cardLine(item.title, MAX_MARK_CHAT_TITLE_CHARS),
    reply: cardLine(item.reply, MAX_MARK_CHAT_REPLY_CHARS),
    state: item.state,
  };
  const fullReply = markFullReply(item.fullReply);
  if (fullReply !== undefined) chat.fullReply = fullReply;
  return chat;
}

function cardLine(value: unknown, max: number): string {
  if (typeof value !== 'string') return '';
  let line = '';
  for (const [word] of value.matchAll(/\S+/g)) {
    line += `${line && ' '}${word.slice(0, max + 1)}`;
    if (line.length > max) break;
  }
  return visibleLine(line, max);
}

/**
 * The reply as the mark's bubble shows it. One that goes on ends at a word, with a hint where the rest is.
 * `more` says that the caller passed only the beginning of the reply.
 */
export function markFullReply(raw: unknown, more = false): string | undefined {
  if (typeof raw !== 'string') return undefined;
  const text = raw.trimStart();
  const read = MAX_MARK_FULL_REPLY_CHARS + 1;
  const shown = visibleText(wellFormed(text.slice(0, read))).trimEnd();
  if (shown === '') return undefined;
  if (!more && shown.length <= MAX_MARK_FULL_REPLY_CHARS && !/\S/.test(text.slice(read))) return shown;
  const room = MAX_MARK_FULL_REPLY_CHARS - MARK_REPLY_MORE.length;
  return (!more && shown.length <= room ? shown : wholeWords(shown, room)) + MARK_REPLY_MORE;
}

/** At most so many units, up to the last blank there is, else without half a character or half an escape. */
function wholeWords(text: string, max: number): string {
  const head = text.slice(0, max + 1);
  const blank = head.search(/\s\S*$/);
  if (blank > 0) return head.slice(0, blank).trimEnd();
  // One unit more than there is, so that a text one unit too long is cut as well.
  return cutWhole(`${text}…`, max + 1).slice(0, -1);
}
