import { parseSessionId } from '../files/contract.ts';
import { isOneOf, membersOf } from '../plain-data.ts';
import { parsePrincipal } from '../principal-key.ts';
import { visibleLine } from '../visible-text.ts';

/**
 * What the workspace page and the main process say about the assistant's turns, and about the asks, cards and
 * dictation of the floating mark, which the page that holds the person's sign-in carries out.
 */
export const NOTIFICATION_CHANNELS = {
  show: 'corvanta:notification:show',
  opened: 'corvanta:notification:opened',
  working: 'corvanta:notification:working',
  ask: 'corvanta:notification:ask',
  pendingAsk: 'corvanta:notification:pending-ask',
  askFailed: 'corvanta:notification:ask-failed',
  dictate: 'corvanta:notification:dictate',
  dictation: 'corvanta:notification:dictation',
  markChats: 'corvanta:notification:mark-chats',
  stopChat: 'corvanta:notification:stop-chat',
  followUp: 'corvanta:notification:follow-up',
  followUpFailed: 'corvanta:notification:follow-up-failed',
  marked: 'corvanta:notification:marked',
} as const;
export const ASK_STARTED_CHANNEL = 'corvanta:notification:ask-started';

export const ATTENTION_KINDS = ['finished', 'failed', 'needs-you'] as const;
export type AttentionKind = (typeof ATTENTION_KINDS)[number];
export const ATTENTION_CAUSES = ['computer-offline'] as const;
export type AttentionCause = (typeof ATTENTION_CAUSES)[number];
export const MAX_ATTENTION_TITLE_CHARS = 80;

/** A turn finished, failed, or waits for the person. */
export interface AttentionRequest {
  kind: AttentionKind;
  cause?: AttentionCause;
  /** The conversation's title, as the person may safely read it. */
  title?: string;
  sessionId?: string;
}

export type ConversationAttention = AttentionRequest & { sessionId: string };

export function attentionRequestFrom(value: unknown): AttentionRequest | null {
  const { kind, cause, title, sessionId } = membersOf(value, 'kind', 'cause', 'title', 'sessionId') ?? {};
  if (!isOneOf(ATTENTION_KINDS, kind)) return null;
  const request: AttentionRequest = { kind };
  if (kind !== 'needs-you' && isOneOf(ATTENTION_CAUSES, cause)) request.cause = cause;
  const shownTitle = typeof title === 'string' ? visibleLine(title.trim(), MAX_ATTENTION_TITLE_CHARS) : '';
  if (shownTitle !== '') request.title = shownTitle;
  const session = parseSessionId(sessionId);
  if (session !== null) request.sessionId = session;
  return request;
}

/** The assistant's own word about a turn that no page watched: it must name its conversation. */
export function dovraAttentionFrom(value: unknown): ConversationAttention | null {
  const request = attentionRequestFrom(value);
  return request?.sessionId === undefined ? null : { ...request, sessionId: request.sessionId };
}

const HEADINGS: Record<AttentionKind, string> = {
  finished: 'Finished',
  failed: 'Stopped with an error',
  'needs-you': 'Waiting for you',
};

const CAUSES: Record<AttentionCause, { heading: string; remedy: string }> = {
  'computer-offline': {
    heading: 'Your computer is offline',
    remedy: 'open the Dovra desktop app on it or wake it, then try again.',
  },
};

/** The words of a system notification. */
export function attentionText(
  { kind, cause, title }: AttentionRequest,
  appName: string,
): { title: string; body: string } {
  const name = title ?? appName;
  if (cause === undefined) return { title: HEADINGS[kind], body: name };
  const { heading, remedy } = CAUSES[cause];
  return { title: heading, body: `${name}: ${remedy}` };
}

// ── A conversation the person asked to see, from a notification, the mark or a card ─────────────────────

export interface OpenedConversation {
  sessionId: string;
  /** The assistant's own word named the conversation, not a page. */
  origin?: 'dovra';
  principal?: string;
}

export function openedSessionFrom(value: unknown): string | null {
  return parseSessionId(membersOf(value, 'sessionId')?.sessionId);
}

export function openedOriginFrom(value: unknown): 'dovra' | 'page' {
  return membersOf(value, 'origin')?.origin === 'dovra' ? 'dovra' : 'page';
}

export function openedPrincipalFrom(value: unknown): string | null {
  return parsePrincipal(membersOf(value, 'principal')?.principal);
}
