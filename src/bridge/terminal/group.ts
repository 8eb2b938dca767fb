/*
 * Puts a guard in front of every value the page sends and a coercer behind every value it
 * receives. `open` and `run` rebuild a whole request, wait for the answer and always resolve to a
 * result record. The calls that go through `sendChecked` carry no answer back. `listen` joins the
 * two push channels under one ending function.
 */
import { type EndListening, listenToPush, requireFunctions } from '../push-listeners.ts';
import { type PageTransport, requestOrNothing } from '../transport.ts';
import { coerceData, coerceExit, coerceOpenResult, coerceRunResult } from './answers.ts';
import {
  INVALID_REQUEST,
  TERMINAL_CHANNELS,
  type TerminalData,
  type TerminalExit,
  type TerminalOpenResult,
  type TerminalRunResult,
} from './contract.ts';
import {
  parseAck,
  parseCols,
  parseInput,
  parseRows,
  parseTerminalId,
  rebuildOpen,
  rebuildRun,
} from './guards.ts';

/** `terminal` of the page's object: the person's own shell in a shared folder, and their "!" commands. */
export function createTerminalGroup(transport: PageTransport) {
  /** Nothing is sent when a guard refused one of the values. */
  async function sendChecked(channel: string, ...values: unknown[]): Promise<void> {
    // Guards answer null for a refused value, so one null stops the whole message: a resize to
    // 80.5 columns becomes [id, null, 24] and is dropped without an error. An approval may rightly
    // be null, so a call that carries one cannot go through here. Unlike `open` and `run`, a
    // failed request rejects the promise.
    if (!values.includes(null)) await transport.request(channel, ...values);
  }

  return {
    async open(
      sessionId: unknown,
      grantId: unknown,
      cols: unknown,
      rows: unknown,
      approval: unknown,
    ): Promise<TerminalOpenResult> {
      const request = rebuildOpen(sessionId, grantId, cols, rows, approval);
      if (!request) return INVALID_REQUEST;
      // A failed request arrives here as undefined, which the coercer turns into
      // `TERMINAL_UNAVAILABLE`.
      return coerceOpenResult(
        await requestOrNothing(
          transport,
          TERMINAL_CHANNELS.open,
          request.sessionId,
          request.grantId,
          request.cols,
          request.rows,
          request.approval,
        ),
      );
    },

    input(id: unknown, data: unknown): Promise<void> {
      return sendChecked(TERMINAL_CHANNELS.input, parseTerminalId(id), parseInput(data));
    },

    resize(id: unknown, cols: unknown, rows: unknown): Promise<void> {
      return sendChecked(TERMINAL_CHANNELS.resize, parseTerminalId(id), parseCols(cols), parseRows(rows));
    },

    ack(id: unknown, chars: unknown): Promise<void> {
      return sendChecked(TERMINAL_CHANNELS.ack, parseTerminalId(id), parseAck(chars));
    },

    close(id: unknown): Promise<void> {
      return sendChecked(TERMINAL_CHANNELS.close, parseTerminalId(id));
    },

    async run(
      sessionId: unknown,
      grantId: unknown,
      runId: unknown,
      command: unknown,
      approval: unknown,
    ): Promise<TerminalRunResult> {
      const request = rebuildRun(sessionId, grantId, runId, command, approval);
      if (!request) return INVALID_REQUEST;
      return coerceRunResult(
        await requestOrNothing(
          transport,
          TERMINAL_CHANNELS.run,
          request.sessionId,
          request.grantId,
          request.runId,
          request.command,
          request.approval,
        ),
      );
    },

    stopRun(runId: unknown): Promise<void> {
      // Run ids have the same form as terminal ids, so one guard serves both.
      return sendChecked(TERMINAL_CHANNELS.stopRun, parseTerminalId(runId));
    },

    listen(onData: (data: TerminalData) => void, onExit: (exit: TerminalExit) => void): EndListening {
      // Checked before either subscription, so that a throw here leaves no listener behind.
      requireFunctions('listen(onData, onExit) requires two functions', onData, onExit);
      const endData = listenToPush(transport, TERMINAL_CHANNELS.data, coerceData, onData);
      const endExit = listenToPush(transport, TERMINAL_CHANNELS.exit, coerceExit, onExit);
      return () => {
        endData();
        endExit();
      };
    },
  };
}
