import { cappedText } from '../../foundation/text/text.ts';
import { isOneOf, membersOf } from '../plain-data.ts';

/** The app's version, its updates, and the restart into one. */
export const UPDATE_CHANNELS = {
  getVersion: 'corvanta:app:get-version',
  getState: 'corvanta:update:get-state',
  check: 'corvanta:update:check',
  install: 'corvanta:update:install',
  changed: 'corvanta:update:changed',
} as const;

export const UPDATE_STATUSES = [
  'idle',
  'checking',
  'up-to-date',
  'available',
  'downloading',
  'downloaded',
  'error',
  'unsupported',
  'stall-unrecoverable',
] as const;
export type UpdateStatus = (typeof UPDATE_STATUSES)[number];

export interface UpdateState {
  status: UpdateStatus;
  /** The release that the status is about. */
  version?: string;
  /** Whole, from 0 to 100, while downloading. */
  percent?: number;
  /** One sentence for the person. */
  message?: string;
}

export const INITIAL_UPDATE_STATE: UpdateState = { status: 'idle' };
export const GENERIC_UPDATE_ERROR = 'The update check failed. Please try again later.';
export const MAX_UPDATE_MESSAGE_CHARS = 200;

/** A text or a failure's message on one short line, or undefined when it says nothing. */
export function normalizeUpdateMessage(value: unknown): string | undefined {
  const text = value instanceof Error ? value.message : value;
  if (typeof text !== 'string') return undefined;
  return cappedText(text.replace(/\s+/g, ' ').trim(), MAX_UPDATE_MESSAGE_CHARS) || undefined;
}

export function clampPercent(value: unknown): number | undefined {
  return Number.isFinite(value) ? Math.min(100, Math.max(0, Math.round(value as number))) : undefined;
}

export function isUpdateState(value: unknown): value is UpdateState {
  const { status, version, percent, message } =
    membersOf(value, 'status', 'version', 'percent', 'message') ?? {};
  return (
    isOneOf(UPDATE_STATUSES, status) &&
    isTextOrAbsent(version) &&
    isTextOrAbsent(message) &&
    (percent === undefined || typeof percent === 'number')
  );
}

/** What a page sees: a state that is not well formed reads as a failed check, never as half a record. */
export function coerceUpdateState(value: unknown): UpdateState {
  const given: unknown = membersOf(value, 'status', 'version', 'percent', 'message');
  if (!isUpdateState(given)) return { status: 'error', message: GENERIC_UPDATE_ERROR };
  const state: UpdateState = { status: given.status };
  const percent = clampPercent(given.percent);
  const message = normalizeUpdateMessage(given.message);
  if (given.version) state.version = given.version;
  if (percent !== undefined) state.percent = percent;
  if (message !== undefined) state.message = message;
  return state;
}

function isTextOrAbsent(value: unknown): value is string | undefined {
  return value === undefined || typeof value === 'string';
}
