/*
 * Checks what an assistant asks about worktrees and passes valid requests on to `moves`. The
 * returned function rebuilds the request, works out which conversation would change folder, and
 * keeps that conversation marked in a shared set until the move settles. A move that rejects comes
 * back as an error envelope instead of a thrown error.
 */
import { isSubAgentSessionOf } from '../../bridge/files/contract.ts';
import type { DeviceEnvelope } from '../../executor/contract/envelope.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';

/** What the assistant may ask about separate copies of the conversation's folder. */
export type WorktreeRequest =
  | { action: 'enter'; name?: string }
  | { action: 'exit'; leave: 'keep' | 'remove' }
  | { action: 'origin' }
  | { action: 'isolate'; child: string; name?: string; resume?: true }
  | { action: 'release'; child: string };

/** The conversation's first folder, as its grants stand when it is asked for. */
export type PrimaryFolder = () => { root: string; grants: string[] } | null;

export type WorktreeMoves = (
  principal: string,
  sessionId: string,
  primary: PrimaryFolder,
  request: WorktreeRequest,
  signal: AbortSignal,
) => Promise<DeviceEnvelope>;

export interface WorktreeRequestsDeps {
  /** Without them this computer makes no copies. */
  moves: WorktreeMoves | undefined;
  primaryOf(principal: string, sessionId: string): ReturnType<PrimaryFolder>;
}

/** Moves a conversation into a separate copy or out of it, one move of each conversation at a time. */
export function createWorktreeRequests({ moves, primaryOf }: WorktreeRequestsDeps) {
  // Lives as long as the returned function, so callers must share one such function for the limit
  // to hold between them.
  const moving = new Set<string>();

  return async (
    principal: string,
    sessionId: unknown,
    asked: unknown,
    signal: AbortSignal,
  ): Promise<DeviceEnvelope> => {
    // The session id is checked first, because a `child` is valid only in relation to it.
    const request = typeof sessionId === 'string' ? worktreeRequestFrom(sessionId, asked) : null;
    if (typeof sessionId !== 'string' || request === null) {
      return { ok: false, error: 'invalid worktree arguments' };
    }
    if (!moves) return { ok: false, unsupported: true, error: 'This computer cannot make worktrees yet.' };

    const key = movedSession(sessionId, request);
    // The principal is part of the key, so equal session ids of two people do not block each
    // other.
    const moveKey = key === null ? null : `${principal}\n${key}`;
    // Nothing is awaited between this check and the `add`, so two calls cannot both get past it.
    if (moveKey !== null && moving.has(moveKey)) {
      return { ok: false, code: 'busy', error: key === sessionId ? MOVE_BUSY : SUB_AGENT_BUSY };
    }
    if (moveKey !== null) moving.add(moveKey);
    try {
      // The `await` matters: without it a rejection would miss the `catch`, and `finally` would
      // free the key while the move still ran. The folder is passed as a function so that its
      // grants are read when the move needs them.
      return await moves(principal, sessionId, () => primaryOf(principal, sessionId), request, signal);
    } catch {
      return { ok: false, error: 'Dovra could not move the conversation, so it stayed where it was.' };
    } finally {
      if (moveKey !== null) moving.delete(moveKey);
    }
  };
}

const MOVE_BUSY =
  'This conversation is already entering or leaving a separate copy, so it stayed where it is. Wait for that to finish, and try again.';
const SUB_AGENT_BUSY =
  "This sub-agent's separate copy is already being made or released. Wait for that to finish, and try again.";

/** The conversation that the request gives another folder, or null when none. */
function movedSession(sessionId: string, request: WorktreeRequest): string | null {
  // Asking for the origin moves nothing, so it is let through even during a move.
  if (request.action === 'origin') return null;
  // The child is what moves in 'isolate' and 'release', so two sub-agents of one conversation can
  // move at the same time.
  return 'child' in request ? request.child : sessionId;
}

/**
 * Builds a fresh object, so unknown fields are dropped. A `name` that is not a string refuses the
 * request even for actions that take no name.
 */
function worktreeRequestFrom(sessionId: string, value: unknown): WorktreeRequest | null {
  if (!isRecord(value)) return null;
  const { action, name, leave, child, resume } = value;
  if (name !== undefined && typeof name !== 'string') return null;
  const named = name === undefined ? {} : { name };
  const ofSubAgent = typeof child === 'string' && isSubAgentSessionOf(sessionId, child);
  switch (action) {
    case 'enter':
      return { action, ...named };
    case 'exit':
      return leave === 'keep' || leave === 'remove' ? { action, leave } : null;
    case 'origin':
      return { action };
    case 'isolate':
      // `resume` is either true or left out; an explicit false is refused.
      if (!ofSubAgent || (resume !== undefined && resume !== true)) return null;
      return { action, child, ...named, ...(resume && { resume }) };
    case 'release':
      return ofSubAgent ? { action, child } : null;
    default:
      return null;
  }
}
