/*
 * Keeps the relay's connection state and turns the stream's statuses into the few reports that the
 * main process gets. A status is mapped to a state, checked against the allowed transitions and
 * reported only if the state changes and has a public name.
 */
import type { RelayStatus } from '../contract/messages.ts';
import type { RefusedStatus, StreamStatus } from './event-stream.ts';

type State = 'dead' | 'connecting' | 'connected' | 'retrying' | 'refused';

/**
 * No state leads to itself, which is what folds repeated failures into one report. From 'dead' and
 * 'refused' no stream status but a refusal-free new 'connecting' opens the way back.
 */
const RELAY_TRANSITIONS: Record<State, readonly State[]> = {
  dead: ['connecting'],
  connecting: ['connected', 'retrying', 'refused', 'dead'],
  connected: ['retrying', 'refused', 'dead'],
  retrying: ['connected', 'refused', 'dead'],
  refused: ['connecting', 'dead'],
};

/**
 * 'dead' and 'connecting' have no entry, so moves to them are silent.
 */
const REPORTED: Partial<Record<State, RelayStatus>> = {
  connected: 'open',
  retrying: 'error',
  refused: 'signed-out',
};

const FROM_STREAM: Record<StreamStatus, State> = {
  open: 'connected',
  closed: 'retrying',
  error: 'retrying',
  'signed-out': 'refused',
};

/** Tells the main process of changes only: a long outage is one "error", however often the stream was tried. */
export function createRelayState(report: (status: RelayStatus, refusal?: RefusedStatus) => void) {
  let state: State = 'dead';

  function move(to: State, refusal?: RefusedStatus): void {
    // A move that is not allowed is dropped without an error, such as a late 'closed' after a
    // refusal.
    if (!RELAY_TRANSITIONS[state].includes(to)) return;
    state = to;
    const status = REPORTED[to];
    if (status) report(status, refusal);
  }

  return {
    move,
    fromStream: (status: StreamStatus, refusal?: RefusedStatus) => move(FROM_STREAM[status], refusal),
    /** Whether the relay means to be connected. */
    listening: () => state === 'connecting' || state === 'connected' || state === 'retrying',
  };
}
