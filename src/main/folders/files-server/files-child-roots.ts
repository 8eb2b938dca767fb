import { setTimeout as delay } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { boundedCall } from '../../../foundation/async/bounded-call.ts';
import { createKeyedSingleFlight } from '../../../foundation/async/single-flight.ts';
import { pathKey } from '../../../foundation/paths/path-keys.ts';
import { failureMessage } from '../../../foundation/text/failures.ts';
import { isRecord } from '../../../foundation/text/value-guards.ts';
import type { FilesChild, FilesChildSpawner, ServedRoot } from './files-child.ts';

const START_ATTEMPTS = 2;
const RECONCILE_ATTEMPTS = 20;
const RECONCILE_DELAY_MS = 25;
/** A server that takes longer is stuck in a search pattern, and would keep everybody from sharing a folder. */
const LISTING_WAIT_MS = 5_000;

export interface FilesChildRootsDeps {
  spawn: FilesChildSpawner;
  /** The folders granted now, in any window; one may stand several times. */
  granted(): { root: string; name: string }[];
  pathToFileUrl(path: string): string;
  onReadyChanged(): void;
  log(line: string): void;
}

/**
 * Keeps a files server running while any folder is granted, and its folders equal to the granted ones: it starts with
 * the first grant, is restarted when it falls out of step, and ends with the last grant.
 */
export function createFilesChildRoots({
  spawn,
  granted,
  pathToFileUrl,
  onReadyChanged,
  log,
}: FilesChildRootsDeps) {
  const starts = createKeyedSingleFlight<FilesChild | null, 'start'>();
  let current: FilesChild | null = null;
  let ready = true;

  /** The running server, a new one if need be; null without a grant and when none can be had. */
  async function ensureChild(): Promise<FilesChild | null> {
    if (granted().length === 0) return null;
    return current && !starts.has('start') ? current : starts('start', start);
  }

  async function start(): Promise<FilesChild | null> {
    for (let attempt = 1; attempt <= START_ATTEMPTS && granted().length > 0; attempt++) {
      const child = await spawned();
      if (!child) continue;
      current = child;
      child.onExit(() => exited(child));
      if ((await matches(child)) && current === child) {
        setReady(true);
        return child;
      }
      if (granted().length > 0) log('desktop files host roots did not reconcile; restarting it');
      await stop(child);
    }
    setReady(granted().length === 0);
    return null;
  }

  async function spawned(): Promise<FilesChild | null> {
    try {
      return await spawn(servedRoots);
    } catch (error) {
      log(`desktop files host failed to start: ${failureMessage(error, 'unknown')}`);
      return null;
    }
  }

  /** Called after every change of the grants. */
  async function syncRoots(): Promise<void> {
    if (granted().length === 0) {
      await stop(current);
      setReady(true);
      return;
    }
    await starts.pending('start');
    const child = current;
    if (child && (await follows(child))) return;
    // Otherwise another change has replaced the server meanwhile, and looks after the new one.
    if (child && current === child) {
      log('desktop files host roots did not reconcile after a change; restarting it');
      await stop(child);
    }
    await ensureChild();
  }

  async function follows(child: FilesChild): Promise<boolean> {
    try {
      await child.rootsChanged();
    } catch {
      return false;
    }
    return matches(child);
  }

  /** Compared with what is granted at each look: it may change again while the server follows. */
  async function matches(child: FilesChild): Promise<boolean> {
    for (let attempt = 1; attempt <= RECONCILE_ATTEMPTS; attempt++) {
      if (attempt > 1) await delay(RECONCILE_DELAY_MS);
      const list = () => child.callTool('list_allowed_directories', {});
      const listed = await boundedCall(list, LISTING_WAIT_MS, 'list of served folders').catch(() => null);
      if (listed === null || granted().length === 0) return false;
      const [, ...folders] = listed.content.map(textOf).join('\n').split('\n');
      const expected = granted().map(({ root }) => root);
      if (sameFolders(folders, expected)) return true;
    }
    return false;
  }

  function servedRoots(): ServedRoot[] {
    const roots = new Map<string, ServedRoot>();
    for (const { root, name } of granted()) {
      const key = pathKey(root);
      if (!roots.has(key)) roots.set(key, { uri: pathToFileUrl(root), name });
    }
    return [...roots.values()];
  }

  function exited(child: FilesChild): void {
    if (current !== child) return;
    current = null;
    log('desktop files host exited');
    setReady(false);
  }

  /** Forgotten first, so that its exit is no failure. */
  async function stop(child: FilesChild | null): Promise<void> {
    if (current === child) current = null;
    await child?.close().catch(() => {});
  }

  function setReady(to: boolean): void {
    if (ready === to) return;
    ready = to;
    onReadyChanged();
  }

  return {
    ensureChild,
    syncRoots,
    isReady: () => ready,
    /** Settles when the server is there or cannot be had; at once when there is nothing to wait for. */
    async settled(): Promise<void> {
      if (starts.has('start') || (!ready && !current)) await ensureChild();
    },
  };
}

/**
 * Whether the server's lines name the expected folders. A folder's own name may begin or end with a blank or hold a
 * line break: both sides are taken apart in the same way, so that such a name differs on neither.
 */
function sameFolders(listed: readonly string[], expected: readonly string[]): boolean {
  const [here, there] = [listed, expected].map(folders => {
    const lines = folders.flatMap(folder => folder.split(/\r?\n/)).map(line => line.trim());
    return [...new Set(lines.filter(line => line !== '').map(pathKey))].sort();
  });
  return isDeepStrictEqual(here, there);
}

function textOf(block: unknown): string {
  return isRecord(block) && typeof block.text === 'string' ? block.text : '';
}
