import { isPositiveSafeInteger, isStringArray } from '../../foundation/text/value-guards.ts';
import { firstUnits, membersOf } from '../plain-data.ts';
import { MAX_DEVICE_REASON_CHARS } from './contract.ts';

/** What a person may answer to the notice that their company adds this computer. */
export const KAVRO_SELF_ANSWERS = ['accept'] as const;

/** Begins the client id of every machine enrolment, so that no other client's id passes for one. */
export const MACHINE_CLIENT_ID_PREFIX = 'machine-';

/** What a company says about adding a person's computer: the notice, and whether it adds it now. */
export interface SelfEnrollmentOffer {
  offered: boolean;
  notice: { version: number; title: string; collected: string[]; notCollected: string[] };
  userIdentityId: number;
}

/** The enrolment that a person's computer keeps. */
export interface SelfEnrollmentRecord {
  clientId: string;
  tokenEndpoint: string;
  customerId: number;
  userIdentityId: number;
  noticeVersion: number;
  acknowledged: boolean;
}

export interface SelfEnrollmentView {
  offer: SelfEnrollmentOffer | null;
  /** The enrolment, when it belongs to the person asking. */
  enrolled: SelfEnrollmentRecord | null;
  /** Another person of this account has enrolled the computer. */
  heldByOther: boolean;
  /** Why the computer could not be added. */
  error?: string;
}

export interface KavroSelfAnswerResult {
  view: SelfEnrollmentView | null;
  error?: string;
}

export function parseSelfEnrollmentOffer(value: unknown): SelfEnrollmentOffer | null {
  const { offered, notice, userIdentityId } = membersOf(value, 'offered', 'notice', 'userIdentityId') ?? {};
  const { version, title, collected, notCollected } =
    membersOf(notice, 'version', 'title', 'collected', 'notCollected') ?? {};
  if (typeof offered !== 'boolean' || !isPositiveSafeInteger(userIdentityId)) return null;
  if (!isSafeInteger(version) || typeof title !== 'string') return null;
  if (!isStringArray(collected) || !isStringArray(notCollected)) return null;
  return {
    offered,
    notice: { version, title, collected: [...collected], notCollected: [...notCollected] },
    userIdentityId,
  };
}

export function parseSelfEnrollment(
  value: unknown,
  clientIdPrefix: string = MACHINE_CLIENT_ID_PREFIX,
): SelfEnrollmentRecord | null {
  const record = membersOf(
    value,
    'clientId',
    'tokenEndpoint',
    'customerId',
    'userIdentityId',
    'noticeVersion',
    'acknowledged',
  );
  if (!record) return null;
  const { clientId, tokenEndpoint, customerId, userIdentityId, noticeVersion, acknowledged } = record;
  if (typeof clientId !== 'string' || typeof tokenEndpoint !== 'string') return null;
  if (!clientId.startsWith(clientIdPrefix) || clientId.length === clientIdPrefix.length) return null;
  if (!isPositiveSafeInteger(customerId) || !isPositiveSafeInteger(userIdentityId)) return null;
  if (typeof noticeVersion !== 'number') return null;
  return {
    clientId,
    tokenEndpoint,
    customerId,
    userIdentityId,
    noticeVersion,
    acknowledged: acknowledged !== false,
  };
}

export function coerceKavroSelfView(value: unknown): SelfEnrollmentView | null {
  const view = membersOf(value, 'offer', 'enrolled', 'heldByOther', 'error');
  if (!view) return null;
  const offer = view.offer === null ? null : parseSelfEnrollmentOffer(view.offer);
  const enrolled = view.enrolled === null ? null : parseSelfEnrollment(view.enrolled);
  if ((view.offer !== null && !offer) || (view.enrolled !== null && !enrolled)) return null;
  return { offer, enrolled, heldByOther: view.heldByOther === true, ...errorOf(view.error) };
}

export function coerceKavroSelfAnswerResult(value: unknown): KavroSelfAnswerResult {
  const { view: answered, error } = membersOf(value, 'view', 'error') ?? {};
  const view = coerceKavroSelfView(answered);
  const told = errorOf(error);
  const malformed = !view && answered !== null && answered !== undefined;
  return malformed && !told.error ? { view, error: 'The desktop app could not answer.' } : { view, ...told };
}

function errorOf(value: unknown): { error?: string } {
  return typeof value === 'string' && value !== ''
    ? { error: firstUnits(value, MAX_DEVICE_REASON_CHARS) }
    : {};
}

function isSafeInteger(value: unknown): value is number {
  return Number.isSafeInteger(value);
}
