/*
 * Builds a log of exchanges above a form for the next call. A ready-made ask, the sent form and a
 * file picked in an answer all lead to `submit`, which turns text values into arguments and hands
 * them to the transcript; the log is drawn again from the transcript's `exchanges`. The functions
 * inside the panel share its elements as their state: the picker, the fields and the folder list
 * hold what the person chose. `views` and `restsAt` carry what must outlast a redraw.
 */
import { answerView } from './answer-view.ts';
import { actionButton, el, fill, type IconName, icon } from './dom.ts';
import { ANY_OPERATION, argumentsOf, type Field, OPERATIONS, operationNamed } from './operations.ts';
import type { Exchange, Transcript } from './transcript.ts';
import { grantsOf, shareFolder, type Workspace } from './workspace.ts';

interface ReadyMadeAsk {
  label: string;
  icon: IconName;
  operation: string;
  /**
   * Texts under the names of the operation's fields, just as the sent form yields them, because
   * both take the same way through `submit`.
   */
  values: Record<string, string>;
  /** Shown in the form first, for the person to complete. */
  isDraft?: true;
}

/**
 * The first ask sends a listing rather than a read: the person then picks the file from the
 * answer.
 */
const ASKS: readonly ReadyMadeAsk[] = [
  { label: 'Read a file', icon: 'file', operation: 'fs_list_dir', values: { rel_dir: '.' } },
  {
    label: 'Find TODO in this folder',
    icon: 'search',
    operation: 'fs_grep',
    values: { pattern: 'TODO', search_path: '' },
  },
  {
    label: 'Write a note',
    icon: 'pen',
    operation: 'fs_write',
    values: { rel_path: 'note.md', content: '# Note\n\nWritten from Vell.\n' },
    isDraft: true,
  },
];

/** The conversation: the person plays the assistant, and sends its calls to this computer. */
export function createAssistantPanel(workspace: Workspace, transcript: Transcript): HTMLElement {
  const { conversations, grants } = workspace;
  const log = el('div', { class: 'log', role: 'log', 'aria-label': 'Calls and their answers' });
  const form = el('form', { class: 'composer', 'aria-label': "The assistant's next call" });
  const knownPaths = el('datalist', { id: 'known-paths' });
  const picker = operationPicker(name => showForm(name));
  const fields = el('div', { class: 'fields' });
  const problem = el('p', { class: 'problem', role: 'alert' });
  const folder = el('select', { 'aria-label': 'Shared folder' });
  /** What was opened or selected in an answer stays so when the next one comes. */
  const views = new WeakMap<Exchange, HTMLElement>();
  // The scroll position where `showLast` left the log. While the log still stands there, the
  // person has not scrolled since.
  let restsAt = 0;

  // The send button has no type and therefore submits the form. The ask buttons are of type
  // "button", or each would submit it too.
  form.append(
    el('div', { class: 'asks' }, ASKS.map(askButton)),
    el(
      'div',
      { class: 'call' },
      el('div', { class: 'operation' }, picker, folder),
      fields,
      el('button', { class: 'send', title: 'Send this call', 'aria-label': 'Send' }, icon('send')),
    ),
    problem,
    knownPaths,
  );
  // Without `preventDefault` the browser would send the form itself and load the page anew.
  form.onsubmit = event => {
    event.preventDefault();
    // Only controls with a name are collected. The picker and the folder list have none, so they
    // stay out of the values and are read on their own.
    const values = Object.fromEntries([...new FormData(form)].map(([name, value]) => [name, String(value)]));
    submit(picker.value, values);
  };

  conversations.selected.follow(showLog);
  transcript.exchanges.follow(showLog);
  // Both decide what the folder list offers: which folders are shared, and for which conversation.
  for (const followed of [grants, conversations.selected]) followed.follow(showFolders);
  new ResizeObserver(keepLastInView).observe(log);
  showForm('fs_read_text');
  return el('section', { class: 'assistant' }, log, form);

  function askButton({ label, icon: name, operation, values, isDraft }: ReadyMadeAsk): HTMLElement {
    // The form is filled even when the call goes out at once, so the person can change it and send
    // it again.
    const onclick = () => {
      showForm(operation, values);
      if (isDraft) fields.querySelector('textarea')?.focus();
      else submit(operation, values);
    };
    return el('button', { type: 'button', onclick }, icon(name), label);
  }

  // Draws the fields afresh, so what was typed in them is gone. A given value wins over the
  // field's initial one even when it is empty, because `??` passes over only null and undefined.
  function showForm(name: string, values: Record<string, string> = {}): void {
    // Setting the value from a script fires no change event, so the picker does not call back into
    // this function.
    picker.value = name;
    const operation = operationNamed(name);
    fill(
      fields,
      operation.fields.map(field => fieldView(field, values[field.name] ?? field.initial ?? '')),
    );
    problem.textContent = '';
  }

  /** The first folder goes without a name, the others are called by theirs. */
  function pickedFolder(): string | undefined {
    // The index is 0 for the first folder and -1 when there is none; both give undefined.
    return folder.selectedIndex > 0 ? folder.value : undefined;
  }

  // The default is read at each call. An answer's button passes its own folder instead, and an
  // empty string there counts as given: it means the first folder, not the one picked now.
  function submit(operationName: string, values: Record<string, string>, inFolder = pickedFolder()): void {
    const conversation = conversations.selected.get();
    if (!conversation) return;
    // What is thrown while the arguments are made appears below the form, and no call is sent.
    // `ask` is not awaited, so the form stays free while a call runs.
    try {
      const { name, args } = argumentsOf(operationNamed(operationName), values);
      void transcript.ask(conversation.id, name, { ...args, ...(inFolder && { folder: inFolder }) });
      problem.textContent = '';
    } catch (error) {
      problem.textContent = (error as Error).message;
    }
  }

  function showFolders(): void {
    const shared = grantsOf(workspace, conversations.selected.get()?.id);
    // Read before `fill` replaces the options, or the choice would be lost. If that folder is no
    // longer shared, the browser falls back to the first option.
    const picked = folder.value;
    fill(
      folder,
      shared.map(({ name }) => el('option', { value: name, selected: name === picked }, name)),
    );
    // With fewer than two folders there is nothing to choose.
    folder.hidden = shared.length < 2;
    // The welcome text depends on whether a folder is shared, so it is drawn again; a log with
    // exchanges does not need it.
    if (log.querySelector('.welcome')) showLog();
  }

  function showLog(): void {
    const conversation = conversations.selected.get();
    const shown = transcript.exchanges.get().filter(one => one.conversationId === conversation?.id);
    fill(log, shown.length === 0 ? welcome(conversation?.id) : shown.map(viewOf));
    // Offers the paths from this conversation's listings as suggestions in the path fields.
    fill(
      knownPaths,
      shown.flatMap(pathsIn).map(path => el('option', { value: path })),
    );
    showLast();
  }

  /** The start of the last answer, or all of it where there is room. */
  function showLast(): void {
    const last = log.lastElementChild;
    // Leaves 24 pixels above the last entry: with offsets of 900 and 100 it asks for 776.
    if (last instanceof HTMLElement) log.scrollTop = last.offsetTop - log.offsetTop - 24;
    // Read back, not calculated, because the browser limits the position to what can be scrolled.
    // If 776 is asked for and 600 is the end, 600 is kept.
    restsAt = log.scrollTop;
  }

  /** The form below takes more or less room. Who reads further up stays there. */
  function keepLastInView(): void {
    // Scroll positions can be fractions while the heights are rounded, hence the two pixels of
    // tolerance.
    const isAtEnd = log.scrollTop + log.clientHeight >= log.scrollHeight - 2;
    if (isAtEnd || log.scrollTop === restsAt) showLast();
  }

  function viewOf(exchange: Exchange): HTMLElement {
    // Found by the identity of the exchange, so a changed exchange must arrive as a new object;
    // one altered in place would keep its old view.
    const view = views.get(exchange) ?? exchangeView(exchange);
    views.set(exchange, view);
    return view;
  }

  function welcome(id: string | undefined): HTMLElement {
    const isReady = grantsOf(workspace, id).length > 0;
    const step = isReady
      ? 'Pick a first step below. You play the assistant: each call goes through the service to this computer, and its answer shows here.'
      : 'Share a folder first. Dovra sees nothing else of this computer.';
    return el(
      'div',
      { class: 'welcome' },
      el('h2', {}, 'What should Dovra do on this computer?'),
      el('p', {}, step),
      !isReady &&
        id &&
        actionButton('Share a folder', () => shareFolder(workspace, id), { class: 'primary' }),
    );
  }

  function exchangeView(exchange: Exchange): HTMLElement {
    const { name, args, answer } = exchange;
    // An answered call still counts as refused unless its envelope says `ok: true`. Without an
    // answer this is true as well, which is why the next line asks for the answer first.
    const isRefused = answer?.outcome !== 'answered' || answer.envelope.ok !== true;
    const state = answer ? (isRefused ? 'refused' : 'done') : 'pending';
    return el(
      'article',
      { class: 'exchange', 'data-state': state, 'data-operation': name },
      el(
        'h3',
        {},
        el('span', { class: 'mark' }),
        labelOf(name),
        el('span', { class: 'subject' }, subjectOf(args)),
        answer && 'ms' in answer && el('time', {}, `${answer.ms} ms`),
        !answer && el('button', { type: 'button', class: 'quiet', onclick: exchange.cancel }, 'Cancel'),
      ),
      answerView(exchange, {
        open(path, isFolder) {
          // From the folder that the answer came from, whichever is picked now.
          const inFolder = String(args.folder ?? '');
          // The limit is a text because `submit` expects values as a form gives them.
          if (isFolder) submit('fs_list_dir', { rel_dir: path }, inFolder);
          else submit('fs_read_text', { rel_path: path, max_chars: '20000' }, inFolder);
        },
        // Shares with the conversation of this exchange, not with whichever is selected at the
        // click.
        shareFolder: () => shareFolder(workspace, exchange.conversationId),
      }),
    );
  }
}

function operationPicker(onPick: (name: string) => void): HTMLSelectElement {
  const option = ({ name, label }: { name: string; label: string }) => el('option', { value: name }, label);
  return el(
    'select',
    { 'aria-label': 'Operation', onchange: event => onPick((event.target as HTMLSelectElement).value) },
    OPERATIONS.map(({ group, forms }) => el('optgroup', { label: group }, forms.map(option))),
    option(ANY_OPERATION),
  );
}

function fieldView(field: Field, value: string): HTMLElement {
  const { name, label, kind, isPath } = field;
  const common = { name, value, spellcheck: false };
  const isLong = kind === 'long' || kind === 'json';
  // A long field gets one row more than its text has lines, up to 8: the ready-made note splits
  // into 4 lines and gets 5 rows.
  const input = isLong
    ? el('textarea', { ...common, rows: Math.min(8, value.split('\n').length + 1) })
    : el('input', { ...common, type: kind === 'number' ? 'number' : 'text' });
  // `list` is a read-only property of inputs, so `el` could not assign it. The id must match that
  // of the datalist in the form.
  if (isPath) input.setAttribute('list', 'known-paths');
  return el('label', { class: isLong ? 'long' : kind }, el('span', {}, label), input);
}

/**
 * An operation whose entry has an empty name is shown by the name it was called with.
 */
const labelOf = (name: string) => (operationNamed(name).name === '' ? name : operationNamed(name).label);

/** The argument that tells two calls apart. */
function subjectOf({ folder, rel_path, rel_dir, pattern, cmd, path, id }: Record<string, unknown>): string {
  // The first argument present wins. For a command it is the last word: ["sh", "-c", "ls"] gives
  // "ls". The folder "." says nothing and is dropped, so "." in docs reads "in docs".
  const subject = rel_path ?? rel_dir ?? pattern ?? path ?? id ?? (Array.isArray(cmd) ? cmd.at(-1) : '');
  return [subject !== '.' && subject, folder && `in ${folder}`].filter(Boolean).join(' ');
}

/**
 * Only answers with `items` yield paths; the matches of a search do not.
 */
function pathsIn({ answer }: Exchange): string[] {
  const items = answer?.outcome === 'answered' ? answer.envelope.items : null;
  return Array.isArray(items) ? items.map(item => item.rel_path) : [];
}
