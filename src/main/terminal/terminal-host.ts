import {
  MAX_TERMINALS_PER_WINDOW,
  TERMINAL_CHANNELS,
  type TerminalData,
  type TerminalExit,
  type TerminalOpenRequest,
  type TerminalOpenResult,
  type TerminalRunRequest,
  type TerminalRunResult,
  terminalRefusal,
} from '../../bridge/terminal/contract.ts';
import {
  COPY_STEP,
  OPEN_LIMIT,
  openQuestion,
  QUITTING,
  START_FAILED,
} from '../../bridge/terminal/refusals.ts';
import { pathsOverlap } from '../../foundation/paths/path-keys.ts';
import { failureClass } from '../../foundation/text/failures.ts';
import { randomHex } from '../../foundation/text/random-hex.ts';
import { PtyRefusal, type ShellPty } from './shell-pty.ts';
import { createTerminalPolicy, type TerminalPlace, type TerminalPolicyDeps } from './terminal-policy.ts';
import { createTypedCommands, type RunOnDevice } from './typed-commands.ts';

/** Characters that the page has not drawn yet: above the first a shell's output waits, below the second it flows again. */
const HIGH_WATERMARK_CHARS = 100_000;
const LOW_WATERMARK_CHARS = 5_000;

export interface TerminalHostDeps extends TerminalPolicyDeps {
  /** A separate copy of an overlapping folder is being made, merged or removed. */
  held(root: string): boolean;
  /** Throws when no shell can start. */
  spawnPty(root: string, cols: number, rows: number): ShellPty;
  runDevice: RunOnDevice;
  /** The display name of the person's shell, asked once one has started. */
  shellName(): string;
  send(owner: number, channel: string, push: TerminalData | TerminalExit): void;
  log(line: string): void;
}

interface Terminal extends TerminalPlace {
  root: string;
  pty: ShellPty;
  /** Nobody approved it: it lives on the person's Bypass. */
  byBypass: boolean;
  /** Characters sent to the page and not yet drawn. */
  unacked: number;
  paused: boolean;
  closed: boolean;
}

/** The terminals and typed commands of all windows: each window's end with its page, its folder and its person. */
export function createTerminalHost(deps: TerminalHostDeps) {
  const { held, spawnPty, shellName, send, log } = deps;
  const policy = createTerminalPolicy(deps);
  const commands = createTypedCommands(policy, deps.runDevice);
  const terminals = new Map<string, Terminal>();
  const ending = new Set<{ root: string; stopped: Promise<void> }>();
  /** Where the person said yes to a shell outside the sandbox. */
  const approvals = new Map<string, TerminalPlace>();
  let quitting = false;

  function open(owner: number, request: TerminalOpenRequest): TerminalOpenResult {
    const { sessionId, grantId, cols, rows, approval } = request;
    const place = { owner, sessionId, grantId };
    if (quitting) return QUITTING;
    const grant = policy.usableGrant(place);
    if (grant.ok === false) return grant;
    if (held(grant.root)) return COPY_STEP;
    const refusal = policy.terminalRefusal();
    if (refusal) return refusal;
    const approved = approval === 'approved' || approvals.has(approvalKey(place));
    if (!approved && !(approval === 'bypass' && policy.bypassOn(owner))) return openQuestion(grant.name);
    const open = [...terminals.values()].filter(terminal => terminal.owner === owner);
    if (open.length >= MAX_TERMINALS_PER_WINDOW) return OPEN_LIMIT;

    if (approval === 'approved') approvals.set(approvalKey(place), place);
    let pty: ShellPty;
    try {
      pty = spawnPty(grant.root, cols, rows);
    } catch (failure) {
      log(`terminal did not start: ${failureClass(failure)}`);
      return failure instanceof PtyRefusal ? terminalRefusal('UNAVAILABLE', failure.message) : START_FAILED;
    }
    const id = randomHex(16);
    const terminal: Terminal = {
      ...place,
      root: grant.root,
      pty,
      byBypass: !approved,
      unacked: 0,
      paused: false,
      closed: false,
    };
    terminals.set(id, terminal);
    pty.onData(data => passOn(id, terminal, data));
    pty.onExit(({ exitCode }) => {
      if (forget(id, terminal)) send(owner, TERMINAL_CHANNELS.exit, { id, exitCode });
    });
    return { ok: true, id, shell: shellName(), folder: grant.name };
  }

  function passOn(id: string, terminal: Terminal, data: string): void {
    if (terminal.closed) return;
    send(terminal.owner, TERMINAL_CHANNELS.data, { id, data });
    terminal.unacked += data.length;
    if (terminal.paused || terminal.unacked <= HIGH_WATERMARK_CHARS) return;
    terminal.paused = true;
    terminal.pty.pause();
  }

  function ack(owner: number, id: string, chars: number): void {
    const terminal = openTerminal(owner, id);
    if (!terminal) return;
    terminal.unacked = Math.max(0, terminal.unacked - chars);
    if (!terminal.paused || terminal.unacked >= LOW_WATERMARK_CHARS) return;
    terminal.paused = false;
    terminal.pty.resume();
  }

  function openTerminal(owner: number, id: string): Terminal | null {
    const terminal = terminals.get(id);
    return terminal?.owner === owner ? terminal : null;
  }

  /** False when it was closed before. */
  function forget(id: string, terminal: Terminal): boolean {
    if (terminal.closed) return false;
    terminal.closed = true;
    return terminals.delete(id);
  }

  function end(id: string, terminal: Terminal, tellPage: boolean): void {
    if (!forget(id, terminal)) return;
    if (tellPage) send(terminal.owner, TERMINAL_CHANNELS.exit, { id, exitCode: null });
    const stopping = { root: terminal.root, stopped: stop(terminal.pty) };
    ending.add(stopping);
    void stopping.stopped.then(() => ending.delete(stopping));
  }

  async function stop(pty: ShellPty): Promise<void> {
    try {
      await pty.kill();
    } catch (failure) {
      log(`terminal kill failed: ${failureClass(failure)}`);
    }
  }

  function endTerminals(isMeant: (terminal: Terminal) => boolean, tellPage: boolean): void {
    for (const [id, terminal] of [...terminals]) if (isMeant(terminal)) end(id, terminal, tellPage);
  }

  function endWhere(isMeant: (place: TerminalPlace) => boolean, tellPages: boolean): void {
    endTerminals(isMeant, tellPages);
    commands.stopWhere(isMeant);
    for (const [key, place] of approvals) if (isMeant(place)) approvals.delete(key);
  }

  /** The organization's rules, the person's switches or their Bypass may have changed. */
  function enforcePolicy(): void {
    if (policy.terminalRefusal()) {
      // The device host stops the commands that the new settings refuse.
      endTerminals(() => true, true);
      approvals.clear();
      return;
    }
    const lostBypass = ({ owner, byBypass }: { owner: number; byBypass: boolean }) =>
      byBypass && !policy.bypassOn(owner);
    endTerminals(terminal => lostBypass(terminal) && !approvals.has(approvalKey(terminal)), true);
    commands.stopWhere(lostBypass);
  }

  return {
    open,
    input: (owner: number, id: string, text: string) => openTerminal(owner, id)?.pty.write(text),
    resize(owner: number, id: string, cols: number, rows: number): void {
      try {
        openTerminal(owner, id)?.pty.resize(cols, rows);
      } catch {
        // Its shell has just ended.
      }
    },
    ack,
    close(owner: number, id: string): void {
      const terminal = openTerminal(owner, id);
      if (terminal) end(id, terminal, false);
    },

    run: async (owner: number, request: TerminalRunRequest): Promise<TerminalRunResult> =>
      quitting ? QUITTING : commands.run(owner, request),
    stopRun: commands.stop,

    /** The window's folders or its person changed. */
    reconcile: (owner: number) =>
      endWhere(place => place.owner === owner && deps.grantOf(place) === null, true),
    /** The window's page has gone, or shows another document. */
    dropOwner: (owner: number) => endWhere(place => place.owner === owner, false),
    enforcePolicy,
    /** A terminal is open, or still being stopped, in an overlapping folder. */
    busyIn: (root: string) =>
      [...terminals.values(), ...ending].some(terminal => pathsOverlap(terminal.root, root)),

    /** A quit was asked for. Settles once nothing runs any more. */
    async stopAll(): Promise<void> {
      quitting = true;
      const answered = commands.finished();
      endWhere(() => true, true);
      await answered;
      await Promise.all([...ending].map(({ stopped }) => stopped));
    },
    resumeAfterQuit(): void {
      quitting = false;
    },
    dispose: () => endWhere(() => true, false),
  };
}

export type TerminalHost = ReturnType<typeof createTerminalHost>;

const approvalKey = ({ owner, sessionId, grantId }: TerminalPlace) => `${owner}\0${sessionId}\0${grantId}`;
