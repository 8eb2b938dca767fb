/*
 * Runs shells and single commands of the person in the shared folders of the selected
 * conversation. Each grant gets one view that is kept, so its shell goes on while another folder
 * is shown. Output of all shells arrives through one listener and is sorted by terminal id; once
 * the screen has taken it in, it is acknowledged to the app, which lets the flow go on. A refusal
 * that asks for consent leads back into the same function, this time with an approval.
 */
import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import xtermStyle from '@xterm/xterm/css/xterm.css';
import type { FilesGrantView } from '../../src/bridge/files/contract.ts';
import type { TerminalApproval } from '../../src/bridge/terminal/contract.ts';
import { isDeviceOperation } from '../../src/executor/operation-table.ts';
import { actionButton, el, fill } from './dom.ts';
import { grantsOf, type Workspace } from './workspace.ts';

/**
 * Acknowledged in pieces: the app stops reading from the shell while too much is on its way, and goes on when
 * fewer than 5000 characters are open. Larger pieces would leave a stopped shell stopped.
 */
const ACK_CHARS = 4096;

/**
 * A shell that is running. It is entered in the map once the app has opened it and taken out when
 * it ends.
 */
interface OpenTerminal {
  id: string;
  screen: Terminal;
  /** Written to the screen and not yet acknowledged. */
  unacknowledged: number;
  /**
   * Takes null when there is no exit code, as when the person closed the terminal.
   */
  onEnd(exitCode: number | null): void;
}

/** Dark in both looks: programs choose their colours for a dark ground. */
const THEME = {
  background: '#1a1c1b',
  foreground: '#e4e2dc',
  cursor: '#8ccbb4',
  blue: '#7fb0dc',
  green: '#8ccbb4',
  brightBlue: '#9cc5ea',
  selectionBackground: '#3d544a',
};

/** The person's own shell in a shared folder, and single commands whose output comes back whole. */
export function createTerminalPanel(workspace: Workspace): HTMLElement {
  const { desktop, conversations, grants } = workspace;
  const terminals = new Map<string, OpenTerminal>();
  /** One view for each shared folder: its shell goes on while another one is shown. */
  const views = new Map<string, HTMLElement>();
  /** The folder that the person picked last in a conversation that has several. */
  const picked = new Map<string, string>();
  const panel = el('section', { class: 'terminal-panel' });
  const picker = el('select', { 'aria-label': 'Folder of the terminal' });
  document.head.append(el('style', {}, xtermStyle));

  desktop.terminal.listen(
    ({ id, data }) => {
      const terminal = terminals.get(id);
      // Acknowledged from the callback, which the screen calls after it has processed the data.
      // Doing so on arrival would let the shell run ahead of the screen.
      terminal?.screen.write(data, () => acknowledge(terminal, data.length));
    },
    ({ id, exitCode }) => terminals.get(id)?.onEnd(exitCode),
  );
  conversations.selected.follow(show);
  grants.follow(show);
  return panel;

  function show(): void {
    const conversation = conversations.selected.get();
    const shared = grantsOf(workspace, conversation?.id);
    // A folder that was picked but is no longer shared is not found, and the first shared one is
    // shown instead.
    const grant = shared.find(({ id }) => id === picked.get(conversation?.id ?? '')) ?? shared[0];
    if (!conversation || !grant) {
      return fill(panel, el('p', { class: 'empty' }, 'Share a folder to open a terminal in it.'));
    }
    const view = views.get(grant.id) ?? terminalView(grant);
    views.set(grant.id, view);
    fill(
      picker,
      shared.map(({ id, name }) => el('option', { value: id, selected: id === grant.id }, name)),
    );
    picker.hidden = shared.length < 2;
    // Set anew on each redraw, so that the choice is noted for the conversation that is shown now.
    picker.onchange = () => {
      picked.set(conversation.id, picker.value);
      show();
    };
    // Left alone when the right view is in place already, as putting it in again would take a
    // running terminal out of the document for a moment.
    if (panel.lastChild !== view) fill(panel, picker, view);
  }

  function terminalView(grant: FilesGrantView): HTMLElement {
    const screen = el('div', { class: 'screen' });
    const answer = el('div', { class: 'run-answer' });
    const question = el('div', { class: 'terminal-question' });
    const command = el('input', {
      placeholder: 'Run one command, and see its output whole',
      spellcheck: false,
      'aria-label': 'Command',
    });
    const run = async (approval: TerminalApproval | null): Promise<void> => {
      // Made up here and not by the app, so that the button to stop can name the run while it is
      // still going.
      const runId = crypto.randomUUID().replaceAll('-', '');
      const { sessionId, id } = grant;
      fill(
        answer,
        actionButton('Stop', () => desktop.terminal.stopRun(runId), { class: 'quiet' }),
      );
      const result = await desktop.terminal.run(sessionId, id, runId, command.value, approval);
      if (!result.ok)
        return fill(
          answer,
          refusalView(
            result,
            () => run('approved'),
            () => fill(answer),
          ),
        );
      // Running out of time is looked at first, then being stopped. The exit code is told only
      // when neither applies.
      const end = result.timedOut
        ? 'Ran out of time'
        : result.stopped
          ? 'Stopped'
          : `Ended with ${result.exitCode}`;
      fill(
        answer,
        el('pre', {}, result.output),
        el('small', {}, `${end}${result.outside ? ', outside the sandbox' : ''}`),
        result.sandboxStopped !== undefined &&
          refusalView(
            { code: 'APPROVAL', error: result.sandboxStopped },
            () => run('approved'),
            () => fill(answer),
          ),
      );
    };
    const form = el('form', { class: 'run' }, command, el('button', {}, 'Run'));
    form.onsubmit = event => {
      event.preventDefault();
      void run(null);
    };
    offerShell(grant, screen, question);
    return el(
      'div',
      { class: 'terminal-view' },
      question,
      screen,
      isDeviceOperation('os_exec') && [form, answer],
    );
  }

  // The resting state, come back to after a shell ends or a refusal is declined. It changes only
  // the line above the screen, so the last output stays readable until the next shell opens.
  function offerShell(grant: FilesGrantView, place: HTMLElement, question: HTMLElement): void {
    const open = () => openShell(grant, place, question, null);
    fill(question, actionButton(`Open a terminal in ${grant.name}`, open, { class: 'primary' }));
  }

  async function openShell(
    grant: FilesGrantView,
    place: HTMLElement,
    question: HTMLElement,
    approval: TerminalApproval | null,
  ): Promise<void> {
    const screen = new Terminal({
      fontFamily: 'JetBrains Mono Variable, monospace',
      fontSize: 13,
      theme: THEME,
    });
    const fit = new FitAddon();
    screen.loadAddon(fit);
    // Emptied, opened and fitted in this order: the size can be measured only in the document, and
    // the app needs columns and rows to open the shell.
    fill(place);
    screen.open(place);
    fit.fit();
    const opened = await desktop.terminal.open(grant.sessionId, grant.id, screen.cols, screen.rows, approval);
    if (!opened.ok) {
      // This screen never got a shell. Another attempt makes its own.
      screen.dispose();
      return fill(
        question,
        refusalView(
          opened,
          () => openShell(grant, place, question, 'approved'),
          () => offerShell(grant, place, question),
        ),
      );
    }
    const { id } = opened;
    // A hidden view has no offsetParent and no size to fit to. When it is shown again, the
    // observer fires and the fit catches up.
    const resizes = new ResizeObserver(() => place.offsetParent && fit.fit());
    // Taken out of the map first, so that later events for this id find nothing. The screen itself
    // stays, with a last line that tells how it ended.
    const onEnd = (exitCode: number | null) => {
      terminals.delete(id);
      resizes.disconnect();
      // The sequences dim the line and reset it. An exit code of 0 shows as 0; only null reads
      // "stopped".
      screen.write(`\r\n\x1b[2mThe shell ended (${exitCode ?? 'stopped'}).\x1b[0m\r\n`);
      offerShell(grant, place, question);
    };
    const close = () => {
      // The app tells only of ends that the page did not ask for.
      onEnd(null);
      return desktop.terminal.close(id);
    };
    terminals.set(id, { id, screen, unacknowledged: 0, onEnd });
    fill(
      question,
      el('span', { class: 'soft' }, `${opened.shell} in ${opened.folder}`),
      actionButton('Close', close, { class: 'quiet' }),
    );
    // In a browser these keys open its developer tools.
    screen.attachCustomKeyEventHandler(event => {
      // True leaves the key to the terminal. The handler also sees the release of the key, so
      // copying is tied to pressing it, and false keeps the terminal from handling either.
      if (!(event.ctrlKey && event.shiftKey && event.code === 'KeyC')) return true;
      event.preventDefault();
      if (event.type === 'keydown') document.execCommand('copy');
      return false;
    });
    screen.onData(data => void desktop.terminal.input(id, data));
    // Fitting the screen changes its size, and this passes the new one on, so the shell wraps its
    // lines where the screen does.
    screen.onResize(({ cols, rows }) => void desktop.terminal.resize(id, cols, rows));
    resizes.observe(place);
    screen.focus();
  }

  // Collects small pieces until 4096 characters are reached and then reports the whole sum. After
  // two pieces of 3000, the first waits and the second sends 6000 and starts again from 0.
  function acknowledge(terminal: OpenTerminal, chars: number): void {
    terminal.unacknowledged += chars;
    if (terminal.unacknowledged < ACK_CHARS) return;
    void desktop.terminal.ack(terminal.id, terminal.unacknowledged);
    terminal.unacknowledged = 0;
  }
}

/** Some refusals only ask for the person's yes. */
function refusalView(
  { code, error }: { code: string; error: string },
  allow: () => unknown,
  leave: () => unknown,
): HTMLElement {
  // Only this code gets a button to allow. Any other refusal is final here and can just be closed.
  const asks = code === 'APPROVAL';
  return el(
    'div',
    { class: asks ? 'consent' : 'refusal' },
    el('p', {}, error),
    asks && actionButton('Allow', allow, { class: 'primary' }),
    actionButton(asks ? 'Not now' : 'Close', leave, { class: 'quiet' }),
  );
}
