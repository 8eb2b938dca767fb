/*
 * Turns the answer of one exchange into nodes for the page. `answerView` first deals with answers
 * that have no envelope, which become one sentence. An envelope with an `error` key then becomes a
 * refusal, and any other goes to `contentOf`, which picks a view by the keys it finds. The
 * envelope follows as folded JSON in both cases. Nothing is kept between calls, and the buttons in
 * these views reach the rest of the page only through the callbacks in `deps`.
 */
import { actionButton, el, icon } from './dom.ts';
import type { Exchange } from './transcript.ts';

export interface AnswerViewDeps {
  /** Asks for the file or folder that the person picked in an answer. */
  open(path: string, isFolder: boolean): void;
  shareFolder(): unknown;
}

/**
 * Sentences for the outcomes that bring no words of their own; `failed` is absent because it
 * carries a reason.
 */
const OUTCOMES = {
  expired: 'This computer did not take the call in time.',
  cancelled: 'Cancelled before it was answered.',
  lost: 'This computer took the call and then lost it.',
};

/** Shows an answer for what it is: a text, a listing, matches, or a refusal. */
export function answerView({ answer, args }: Exchange, deps: AnswerViewDeps): (Node | string)[] {
  // A pending call has no answer yet and shows nothing here.
  if (!answer) return [];
  if (answer.outcome === 'failed') return [note(answer.reason)];
  if (answer.outcome !== 'answered') return [note(OUTCOMES[answer.outcome])];

  const { envelope } = answer;
  return [
    ...('error' in envelope ? [refusal(envelope, deps)] : contentOf(envelope, args, deps)),
    el(
      'details',
      { class: 'envelope' },
      el('summary', {}, 'Result envelope'),
      el('pre', {}, JSON.stringify(envelope, null, 2)),
    ),
  ];
}

function contentOf(
  envelope: Record<string, unknown>,
  args: Record<string, unknown>,
  deps: AnswerViewDeps,
): Node[] {
  // The first key that fits decides, so the order of these tests counts: an envelope with both
  // `text` and `items` shows only the text.
  const { text, output, stdout, stderr, items, matches, wrote, deleted } = envelope;
  if (typeof text === 'string') return [textBlock(text, args.rel_path)];
  if (typeof output === 'string') return [textBlock(output)];
  // The two streams are joined end to end, errors last, not in the order in which they were
  // written.
  if (typeof stdout === 'string') return [textBlock(stdout + (stderr ?? ''))];
  if (Array.isArray(items)) return [listing(items, deps)];
  if (Array.isArray(matches)) return [matchList(matches, deps)];
  if (typeof wrote === 'string') {
    const written = el('p', {}, 'Wrote ', fileButton(wrote, deps), '.');
    return [written, ...diagnosed(envelope.diagnostics as Diagnostics | undefined, wrote, deps)];
  }
  // Compared with undefined, not tested for truth, because false is a result too: the path was not
  // there to delete.
  if (deleted !== undefined) {
    return [el('p', {}, deleted ? `Deleted ${envelope.path}.` : `${envelope.path} was not there.`)];
  }
  // An envelope of some other shape adds nothing here, so only the folded JSON shows it.
  return [];
}

interface Diagnostics {
  status: string;
  server?: string;
  new?: { line: number; message: string }[];
}

/** What the file's language server says of a write. */
function diagnosed(diagnostics: Diagnostics | undefined, file: string, deps: AnswerViewDeps): Node[] {
  // A write without diagnostics gives an undefined status, which ends in the empty list two lines
  // on.
  const { status, server, new: errors = [] } = diagnostics ?? {};
  if (status === 'starting') return [el('small', {}, `The language server "${server}" is starting.`)];
  if (status !== 'ok') return [];
  if (errors.length === 0) return [el('small', {}, `"${server}" finds no new errors.`)];
  const found = errors.map(({ line, message }) => ({ file, line_number: line, line: message }));
  return [el('p', {}, `"${server}" finds new errors:`), matchList(found, deps)];
}

function refusal({ error, code }: Record<string, unknown>, { shareFolder }: AnswerViewDeps): HTMLElement {
  const refused = note(String(error), code);
  // This is the one refusal that the person can lift from here, so it alone gets a button.
  if (code === 'no_grant') refused.append(el('br'), actionButton('Share a folder', shareFolder));
  return refused;
}

function note(sentence: string, code?: unknown): HTMLElement {
  return el('p', { class: 'refusal' }, sentence, typeof code === 'string' && el('code', {}, code));
}

function textBlock(text: string, name?: unknown): HTMLElement {
  if (!isReadable(text)) return el('p', {}, 'This file holds no text that could be shown.');
  return el(
    'figure',
    { class: 'text' },
    typeof name === 'string' && el('figcaption', {}, name),
    el('pre', {}, text === '' ? '(empty)' : text),
  );
}

/** Pictures and programs come as texts full of what no text has. */
function isReadable(text: string): boolean {
  // Counts NUL and the replacement character, which stands where bytes could not be decoded.
  const strange = text.match(/[\0\ufffd]/g)?.length ?? 0;
  // Up to one character in fifty may be strange: 1000 characters pass with 20 and fail with 21. An
  // empty text passes, since 0 <= 0, and so `textBlock` can show it as "(empty)".
  return strange <= text.length / 50;
}

interface ListItem {
  name: string;
  rel_path: string;
  is_dir: boolean;
  bytes: number;
}

function listing(items: ListItem[], { open }: AnswerViewDeps): HTMLElement {
  if (items.length === 0) return el('p', {}, 'This folder is empty.');
  // Sorts a copy, so the envelope keeps its own order. Folders come first, then names with their
  // numbers compared as numbers: "file2" stands before "file10".
  const sorted = items.toSorted(
    (a, b) =>
      Number(b.is_dir) - Number(a.is_dir) || a.name.localeCompare(b.name, undefined, { numeric: true }),
  );
  const files = el(
    'ul',
    { class: 'listing' },
    sorted.map(item =>
      el(
        'li',
        {},
        el(
          'button',
          { type: 'button', title: item.name, onclick: () => open(item.rel_path, item.is_dir) },
          icon(item.is_dir ? 'folder' : 'file'),
          el('span', {}, item.name),
          !item.is_dir && el('small', {}, sizeText(item.bytes)),
        ),
      ),
    ),
  );
  return el('div', {}, files, el('small', {}, 'Pick a file to read it.'));
}

/**
 * A bare string is the path of a file, without a place in it.
 */
type Match = string | { file: string; line_number: number; line: string };

function matchList(matches: Match[], deps: AnswerViewDeps): HTMLElement {
  if (matches.length === 0) return el('p', {}, 'Nothing was found.');
  return el(
    'ul',
    { class: 'matches' },
    matches.map(match =>
      typeof match === 'string'
        ? el('li', {}, fileButton(match, deps))
        : el(
            'li',
            {},
            fileButton(match.file, deps),
            el('small', {}, match.line_number),
            el('code', {}, match.line.trim()),
          ),
    ),
  );
}

function fileButton(path: string, { open }: AnswerViewDeps): HTMLElement {
  return el('button', { type: 'button', class: 'link', onclick: () => open(path, false) }, path);
}

/**
 * Counts in thousands, not in 1024s: 999 gives "999 B", 1500 gives "1.5 kB" and 2500000 gives "2.5
 * MB". There is no larger unit.
 */
function sizeText(bytes: number): string {
  if (bytes < 1000) return `${bytes} B`;
  const inKilobytes = bytes / 1000;
  return inKilobytes < 1000 ? `${inKilobytes.toFixed(1)} kB` : `${(inKilobytes / 1000).toFixed(1)} MB`;
}
