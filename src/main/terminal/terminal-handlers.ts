/*
 * Registers the page's terminal requests and turns their untyped values into calls on the terminal
 * host. Values go through the guards first, and the owner comes from the sender instead of the
 * message, so a page can't name another window as its own. Opening and running return a result to
 * the page, while the other requests return nothing and drop bad values silently. No state is kept
 * here; whether an id belongs to the owner is decided by the host.
 */
import { INVALID_REQUEST, NOT_AVAILABLE_HERE, TERMINAL_CHANNELS } from '../../bridge/terminal/contract.ts';
import {
  parseAck,
  parseCols,
  parseInput,
  parseRows,
  parseTerminalId,
  rebuildOpen,
  rebuildRun,
} from '../../bridge/terminal/guards.ts';
import type { FilesWindows } from '../folders/folder-flows-contract.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import type { TerminalHost } from './terminal-host.ts';

export interface TerminalHandlersDeps {
  senders: Pick<PageSenders, 'handleOwned'>;
  windows: Pick<FilesWindows, 'trackFilesOwner'>;
  terminals: TerminalHost;
}

/** Answers the page's requests about terminals. What a guard refuses has no effect. */
export function handleTerminalRequests({
  senders: { handleOwned },
  windows: { trackFilesOwner: ownerOf },
  terminals,
}: TerminalHandlersDeps): void {
  handleOwned(TERMINAL_CHANNELS.open, NOT_AVAILABLE_HERE, ({ sender }, ...values) => {
    const [sessionId, grantId, cols, rows, approval] = values;
    const request = rebuildOpen(sessionId, grantId, cols, rows, approval);
    return request ? terminals.open(ownerOf(sender), request) : INVALID_REQUEST;
  });

  handleOwned(TERMINAL_CHANNELS.run, NOT_AVAILABLE_HERE, ({ sender }, ...values) => {
    const [sessionId, grantId, runId, command, approval] = values;
    const request = rebuildRun(sessionId, grantId, runId, command, approval);
    return request ? terminals.run(ownerOf(sender), request) : INVALID_REQUEST;
  });

  handleOwned(TERMINAL_CHANNELS.input, undefined, ({ sender }, rawId, rawText) => {
    const [id, text] = [parseTerminalId(rawId), parseInput(rawText)];
    if (id !== null && text !== null) terminals.input(ownerOf(sender), id, text);
  });

  handleOwned(TERMINAL_CHANNELS.resize, undefined, ({ sender }, rawId, rawCols, rawRows) => {
    const [id, cols, rows] = [parseTerminalId(rawId), parseCols(rawCols), parseRows(rawRows)];
    // One bad dimension drops the whole resize, so the shell never gets a new width with a stale
    // height.
    if (id !== null && cols !== null && rows !== null) terminals.resize(ownerOf(sender), id, cols, rows);
  });

  handleOwned(TERMINAL_CHANNELS.ack, undefined, ({ sender }, rawId, rawChars) => {
    const [id, chars] = [parseTerminalId(rawId), parseAck(rawChars)];
    // A dropped ack leaves the host's count of undrawn characters unchanged, so a paused shell
    // stays paused until a later ack gets through.
    if (id !== null && chars !== null) terminals.ack(ownerOf(sender), id, chars);
  });

  handleOwned(TERMINAL_CHANNELS.close, undefined, ({ sender }, rawId) => {
    const id = parseTerminalId(rawId);
    // The host sends no exit push for a close that the page itself asked for.
    if (id !== null) terminals.close(ownerOf(sender), id);
  });

  handleOwned(TERMINAL_CHANNELS.stopRun, undefined, ({ sender }, rawRunId) => {
    const runId = parseTerminalId(rawRunId);
    if (runId !== null) terminals.stopRun(ownerOf(sender), runId);
  });
}
