/*
 * Turns untyped values into asks, follow-ups and dictation messages by reading named members and
 * building new objects from them. A missing essential, such as the prompt or a known state, makes
 * the whole value null, while lesser faults cost only the part they are in. Text that is too long
 * is cut, but a file that is too large is dropped. Asks and follow-ups share askedPromptFrom, so
 * one rule decides what a prompt is.
 */
import { firstCodePoints } from '../../foundation/text/text.ts';
import { isPositiveSafeInteger } from '../../foundation/text/value-guards.ts';
import { parseSessionId } from '../files/contract.ts';
import { entriesOf, firstUnits, isOneOf, MAX_ITEMS_READ, membersOf, wellFormed } from '../plain-data.ts';

/** What a person types, attaches and dictates at the floating mark, on its way to the page and back. */

/** In code points. */
export const MAX_ASK_CHARS = 4000;
export const MAX_ASK_FILES = 20;
/**
 * Holds for each file by itself; one of exactly this size passes.
 */
export const MAX_ASK_FILE_BYTES = 50 * 1024 * 1024;
/** In code points. */
export const MAX_ASK_FILE_NAME_CHARS = 255;
/**
 * Applied with firstUnits, so it counts units where the limits above count code points.
 */
export const MAX_NOTICE_CHARS = 200;

export interface AskedFile {
  /** Without folders. */
  name: string;
  bytes: Uint8Array;
}

export interface MarkAsk {
  prompt: string;
  files: AskedFile[];
  /** Set for a page that says which conversation an ask became. */
  askId?: number;
}

export interface MarkAskStarted {
  askId: number;
  sessionId: string;
}

export interface FollowUp {
  sessionId: string;
  prompt: string;
}

/**
 * The types and the isOneOf checks both come from these lists, so a value added here is accepted
 * by both at once.
 */
export const DICTATION_STATES = ['listening', 'done', 'failed'] as const;
export const DICTATE_COMMANDS = ['start', 'stop'] as const;
export type DictateCommand = (typeof DICTATE_COMMANDS)[number];

export interface DictationUpdate {
  state: (typeof DICTATION_STATES)[number];
  /** What was heard so far. */
  text: string;
  notice?: string;
}

/** The ask in a push, an answer or a report, or null without a prompt. */
export function markAskFrom(value: unknown): MarkAsk | null {
  const { prompt: rawPrompt, files, askId: rawAskId } = membersOf(value, 'prompt', 'files', 'askId') ?? {};
  const prompt = askedPromptFrom(rawPrompt);
  if (prompt === null) return null;
  // Files alone make no ask, but an ask may have an empty list of files.
  const ask: MarkAsk = { prompt, files: askedFilesFrom(files) };
  const askId = markAskIdFrom(rawAskId);
  // A bad id leaves the key out and keeps the ask, for the prompt matters without it.
  if (askId !== undefined) ask.askId = askId;
  return ask;
}

export function askedPromptFrom(value: unknown): string | null {
  // Trimming comes before the cut so that leading blanks use up none of the limit. A blank prompt
  // ends as '' and thus as null.
  return typeof value === 'string' ? wellFormed(firstCodePoints(value.trim(), MAX_ASK_CHARS)) || null : null;
}

export function askedFilesFrom(value: unknown): AskedFile[] {
  const files: AskedFile[] = [];
  for (const item of entriesOf(value, MAX_ITEMS_READ) ?? []) {
    // Counts accepted files, not entries read, so bad entries take no place from good ones that
    // follow.
    if (files.length === MAX_ASK_FILES) break;
    const file = askedFileFrom(item);
    if (file) files.push(file);
  }
  return files;
}

function askedFileFrom(value: unknown): AskedFile | null {
  const { name: rawName, bytes } = membersOf(value, 'name', 'bytes') ?? {};
  if (typeof rawName !== 'string' || !(bytes instanceof Uint8Array)) return null;
  if (bytes.byteLength > MAX_ASK_FILE_BYTES) return null;
  // Without a separator both searches give -1, and the slice from 0 keeps the whole name.
  // "C:\in/3.txt" becomes "3.txt".
  const bareName = rawName.slice(Math.max(rawName.lastIndexOf('/'), rawName.lastIndexOf('\\')) + 1);
  const name = wellFormed(firstCodePoints(bareName.trim(), MAX_ASK_FILE_NAME_CHARS));
  // Tested after trimming, so " . " is caught as "." and "a/" as an empty name.
  return name === '' || name === '.' || name === '..' ? null : { name, bytes: alone(bytes) };
}

/** Bytes cross with the whole buffer they lie in, and beside them may lie something of no concern to the page. */
function alone(bytes: Uint8Array): Uint8Array {
  // Equal lengths mean that the view covers its whole buffer, and it is returned as it is.
  // Otherwise the copy gets a buffer of its own: two bytes viewed in a buffer of four end in one
  // of two.
  return bytes.byteLength === bytes.buffer.byteLength ? bytes : new Uint8Array(bytes);
}

export function markAskIdFrom(value: unknown): number | undefined {
  // Zero is refused with the rest, so an id that was accepted is always truthy.
  return isPositiveSafeInteger(value) ? value : undefined;
}

export function markAskStartedFrom(value: unknown): MarkAskStarted | null {
  const started = membersOf(value, 'askId', 'sessionId');
  const askId = markAskIdFrom(started?.askId);
  const sessionId = parseSessionId(started?.sessionId);
  return askId !== undefined && sessionId !== null ? { askId, sessionId } : null;
}

export function followUpFrom(value: unknown): FollowUp | null {
  const followUp = membersOf(value, 'sessionId', 'prompt');
  const sessionId = parseSessionId(followUp?.sessionId);
  const prompt = askedPromptFrom(followUp?.prompt);
  return sessionId !== null && prompt !== null ? { sessionId, prompt } : null;
}

export function dictateCommandFrom(value: unknown): DictateCommand | null {
  const command = membersOf(value, 'command')?.command;
  return isOneOf(DICTATE_COMMANDS, command) ? command : null;
}

export function dictationUpdateFrom(value: unknown): DictationUpdate | null {
  const { state, text, notice } = membersOf(value, 'state', 'text', 'notice') ?? {};
  if (!isOneOf(DICTATION_STATES, state)) return null;
  // Not trimmed, unlike a prompt: blanks at the ends of what was heard are kept. Text of another
  // type becomes '' and does not void the update.
  const heard = typeof text === 'string' ? wellFormed(firstCodePoints(text, MAX_ASK_CHARS)) : '';
  const shownNotice = typeof notice === 'string' ? firstUnits(notice.trim(), MAX_NOTICE_CHARS) : '';
  // Spreading false adds nothing, so a blank notice leaves no key. wellFormed runs on the text
  // already cut, so that half a pair at the cut would be replaced too.
  return { state, text: heard, ...(shownNotice !== '' && { notice: wellFormed(shownNotice) }) };
}
