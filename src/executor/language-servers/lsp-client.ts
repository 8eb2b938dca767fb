import type { ChildProcess } from 'node:child_process';
import { pathToFileURL } from 'node:url';
import { withDeadline } from '../../foundation/async/deadline.ts';
import { oneAtATime } from '../../foundation/async/one-at-a-time.ts';
import { unexited } from '../../foundation/processes/process-tree.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import { digestOf } from '../../settings/settings-digest.ts';
import type { DiagnosticsDelta, LspCheckRequest } from './contract.ts';
import { diagnosticsDelta, errorsIn, type PublishedError } from './diagnostics-delta.ts';
import { createRpcConnection } from './rpc-connection.ts';

export interface LspClientDeps {
  /** With all three standard streams piped. */
  child: ChildProcess;
  root: string;
  stopChild(child: ChildProcess): Promise<void>;
  /** The process has ended, or the connection to it. */
  onEnd(): void;
}

export type ClientAnswer =
  ({ status: 'ok' } & DiagnosticsDelta) | { status: 'failed' | 'timed_out' | 'no_version' };

export interface LspClient {
  state(): 'starting' | 'ready' | 'failed';
  /** Settles when the server can be asked, or never will. */
  ready: Promise<void>;
  /** `deadline` is a time of `performance.now()`. */
  check(request: LspCheckRequest, deadline: number): Promise<ClientAnswer>;
  /** When the last check began, or the server. */
  lastUsed(): number;
  stop(): Promise<void>;
}

/** A file with the text that the server holds. */
interface OpenDocument {
  uri: string;
  version: number;
  /** Of the text. */
  digest: string;
  /** Of this very version, once the server has published them. */
  errors?: PublishedError[];
}

const LSP_START_TIMEOUT_MS = 60_000;
const MAX_OPEN_DOCUMENTS = 64;
/** For an answer that is made in time and still on its way. */
const GRACE_MS = 5;

/**
 * One running language server. It is shown a file's text before and after a write, and counts only diagnostics that name
 * the version they are about: any others may be those of an earlier text.
 */
export function createLspClient({ child, root, stopChild, onEnd }: LspClientDeps): LspClient {
  /** By `documentKey`, the least recently checked first. */
  const documents = new Map<string, OpenDocument>();
  const waiters = new Set<() => void>();
  const inTurn = oneAtATime();
  let state: 'starting' | 'ready' | 'failed' = 'starting';
  /** The server publishes without versions. */
  let unversioned = false;
  let lastUsed = performance.now();

  const rpc = createRpcConnection({
    incoming: child.stdout!,
    outgoing: child.stdin!,
    onNotification(method, params) {
      if (method === 'textDocument/publishDiagnostics') take(params);
    },
    onLost: end,
  });
  child.stderr!.on('error', () => {}).resume();
  child.once('exit', end);
  const ready = withDeadline(initialize, LSP_START_TIMEOUT_MS, () => {
    void stop();
    return new Error('the language server did not start in time');
  }).catch(fail);

  async function initialize(): Promise<void> {
    const rootUri = pathToFileURL(root).href;
    await rpc.request('initialize', {
      processId: process.pid,
      rootUri,
      workspaceFolders: [{ uri: rootUri, name: 'folder' }],
      capabilities: { textDocument: { publishDiagnostics: { versionSupport: true }, synchronization: {} } },
    });
    rpc.notify('initialized', {});
    if (state === 'starting') state = 'ready';
  }

  // ── Checks ────────────────────────────────────────────────────────────────────────────────────────────

  function check(request: LspCheckRequest, deadline: number): Promise<ClientAnswer> {
    const late: ClientAnswer = { status: 'timed_out' };
    const isLate = () => performance.now() >= deadline;
    const checked = inTurn(request.file, () => (isLate() ? late : checkNow(request, deadline)));
    const wait = deadline + GRACE_MS - performance.now();
    return withDeadline(
      () => checked,
      wait,
      () => new Error('too late'),
    ).catch(() => late);
  }

  async function checkNow(request: LspCheckRequest, deadline: number): Promise<ClientAnswer> {
    lastUsed = performance.now();
    if (unversioned) return { status: 'no_version' };
    try {
      const before = await errorsOf(holding(request, request.before), deadline);
      const after = before && (await errorsOf(show(request, request.after), deadline));
      if (after) return { status: 'ok', ...diagnosticsDelta(before, after, request.withhold) };
    } catch {
      return { status: 'failed' };
    }
    if (state === 'failed') return { status: 'failed' };
    return { status: unversioned ? 'no_version' : 'timed_out' };
  }

  /** The document with this text, which the server may hold since the last write. */
  function holding(request: LspCheckRequest, text: string): OpenDocument {
    const held = documents.get(documentKey(pathToFileURL(request.file).href));
    return held?.digest === digestOf([text]) ? held : show(request, text);
  }

  function show({ file, language }: LspCheckRequest, text: string): OpenDocument {
    const { href: uri } = pathToFileURL(file);
    const key = documentKey(uri);
    const open = documents.get(key);
    const version = (open?.version ?? 0) + 1;
    const document: OpenDocument = { uri, version, digest: digestOf([text]) };
    documents.delete(key);
    documents.set(key, document);
    if (open) {
      rpc.notify('textDocument/didChange', { textDocument: { uri, version }, contentChanges: [{ text }] });
    } else {
      closeLeastUsed();
      rpc.notify('textDocument/didOpen', { textDocument: { uri, languageId: language, version, text } });
    }
    return document;
  }

  function closeLeastUsed(): void {
    for (const [key, { uri }] of documents) {
      if (documents.size <= MAX_OPEN_DOCUMENTS) return;
      documents.delete(key);
      rpc.notify('textDocument/didClose', { textDocument: { uri } });
    }
  }

  // ── What the server publishes ─────────────────────────────────────────────────────────────────────────

  function take(params: unknown): void {
    if (!isRecord(params) || typeof params.uri !== 'string' || !Array.isArray(params.diagnostics)) return;
    const document = documents.get(documentKey(params.uri));
    if (!document) return;
    if (typeof params.version !== 'number') unversioned = true;
    else if (params.version === document.version) document.errors = errorsIn(params.diagnostics);
    wake();
  }

  /** The errors of the document's text, or null when none come in time. */
  function errorsOf(document: OpenDocument, deadline: number): Promise<PublishedError[] | null> {
    return new Promise(resolve => {
      const settle = (errors: PublishedError[] | null) => {
        clearTimeout(timer);
        waiters.delete(look);
        resolve(errors);
      };
      const look = () => {
        if (document.errors) settle(document.errors);
        else if (unversioned || state === 'failed') settle(null);
      };
      const timer = setTimeout(() => settle(null), Math.max(0, deadline - performance.now()));
      waiters.add(look);
      look();
    });
  }

  function wake(): void {
    for (const look of [...waiters]) look();
  }

  // ── The end ───────────────────────────────────────────────────────────────────────────────────────────

  function fail(): void {
    state = 'failed';
    wake();
  }

  async function stop(): Promise<void> {
    fail();
    rpc.close();
    if (unexited(child)) await stopChild(child);
  }

  function end(): void {
    void stop();
    onEnd();
  }

  return { state: () => state, ready, check, lastUsed: () => lastUsed, stop };
}

/** Servers write the same URL in their own way: with other characters escaped, or a small drive letter. */
function documentKey(uri: string): string {
  try {
    return decodeURIComponent(uri).replace(/^file:\/\/\/[A-Z]:/, drive => drive.toLowerCase());
  } catch {
    return uri;
  }
}
