import { randomBytes } from 'node:crypto';
import type { Protocol } from 'devtools-protocol';
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { PlatformUnavailable } from '../contract.ts';
import { createSignal } from '../signal.ts';
import { type BrowserDeps, type LaunchedBrowser, launchBrowser, usesX11 } from './browser-launch.ts';
import { type DevtoolsConnection, type DevtoolsSession, unlessCrashed } from './devtools-connection.ts';
import { createPlainSurfaces, type Surface, type SurfaceRequest, type Surfaces } from './surfaces.ts';
import { readWindowIcon } from './window-icon.ts';
import { createX11Surfaces } from './x11-surfaces.ts';

const PING_MS = 5_000;
/** Counted in pings, so that a computer that slept finds its browser alive. */
const MOST_MISSED_PINGS = 12;
const END_MS = 5_000;
/** An empty window may never go anywhere. */
const ADDRESS_MS = 500;
const WORKER_LOOK_MS = 5;
/** Also while the computer is just starting. */
const WORKER_START_MS = 20_000;
const WORKER_FILE = '/desktop-shell.js';

export interface OpenedPage {
  connection: DevtoolsConnection;
  session: DevtoolsSession;
  targetId: string;
  surface: Surface;
}

export type WindowRequest = Pick<SurfaceRequest, 'bounds' | 'parent' | 'kind'> & {
  /** The file of its picture. */
  icon?: string | undefined;
};

export interface RefusedWindow {
  url: string;
  /** The page that asked for it, and the frame in there. */
  openerId: string;
  openerFrameId: string | undefined;
}

export interface Browser {
  connection: DevtoolsConnection;
  userAgent: string;
  /** Runs in the extension's worker: an expression whose value or promise is plain data. */
  evaluate(expression: string): Promise<unknown>;
  /** What the extension tells on its own. */
  onTold(listener: (text: string) => void): () => void;
  /** Opens a hidden, empty window. Its page waits until `Runtime.runIfWaitingForDebugger`. */
  openWindow(request: WindowRequest): Promise<OpenedPage>;
  pointer: Surfaces['pointer'];
  onPageClosed(listener: (targetId: string) => void): () => void;
  onPageCrashed(listener: (event: { targetId: string; status: string; code: number }) => void): () => void;
  onWindowRefused(listener: (event: RefusedWindow) => void): () => void;
  /** The browser ended on its own, or had to be ended because it hung. */
  onLost(listener: (sentence: string) => void): () => void;
  /** It runs and is of no use: it is lost like one that hangs. */
  giveUp(sentence: string): void;
  /** Writes its stores and ends: false when it took too long and was killed. */
  close(): Promise<boolean>;
  /** Lets it end by itself, without a wait. */
  drop(): void;
}

/** Starts the installed browser and makes it ready for windows. Rejects with a sentence for the person. */
export async function startBrowser(deps: BrowserDeps): Promise<Browser> {
  const launched = await launchBrowser(deps);
  try {
    return await createBrowser(launched, deps);
  } catch (error) {
    launched.child.kill('SIGKILL');
    deps.log(`the browser cannot be used: ${error}`);
    throw new PlatformUnavailable(
      `The installed browser does not let ${deps.appName} show its windows. Its settings may be managed by an organization.`,
    );
  }
}

async function createBrowser(
  { child, connection, userAgent }: LaunchedBrowser,
  { appName, platform, env, extensionFolder, developerTools, log }: BrowserDeps,
): Promise<Browser> {
  const told = createSignal<[string]>();
  const pageClosed = createSignal<[string]>();
  const pageCrashed = createSignal<[{ targetId: string; status: string; code: number }]>();
  const windowRefused = createSignal<[RefusedWindow]>();
  const lost = createSignal<[string]>();
  const opening = new Map<string, (target: { sessionId: string; targetId: string }) => void>();
  const sessions = new Map<string, string>();
  let worker: Promise<DevtoolsSession>;
  let workerAttached: (session: DevtoolsSession) => void = () => {};
  let workerId = '';
  let ending = false;

  const exited = new Promise<void>(resolve => child.once('exit', () => resolve()));
  void exited.then(() => lose(`The browser that shows the windows of ${appName} ended unexpectedly.`));
  const watch = watchForHang(connection, () =>
    giveUp(`The browser that shows the windows of ${appName} stopped responding.`),
  );

  function lose(sentence: string) {
    clearInterval(watch);
    if (ending) return;
    ending = true;
    lost.emit(sentence);
  }
  function kill() {
    ending = true;
    child.kill('SIGKILL');
  }
  function giveUp(sentence: string) {
    lose(sentence);
    kill();
  }

  /** What goes wrong with a target that has gone meanwhile is no news. */
  const take = (work: Promise<void>) => void work.catch(() => {});
  connection.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const { type, url, targetId } = targetInfo;
    sessions.set(sessionId, targetId);
    const mark = url.split('#')[1] ?? '';
    const opened = opening.get(mark);
    if (opened) opened({ sessionId, targetId });
    else if (url.startsWith('chrome-extension:') && url.endsWith(WORKER_FILE)) take(attachWorker(sessionId));
    else if (type === 'page') take(refuseWindow(sessionId, targetInfo));
    else take(release(sessionId));
  });
  connection.on('Target.targetCreated', ({ targetInfo: { url, targetId } }) => {
    if (developerTools || !url.startsWith('devtools:')) return;
    connection.send('Target.closeTarget', { targetId }).catch(() => {});
  });
  connection.on('Target.detachedFromTarget', ({ sessionId }) => {
    const targetId = sessions.get(sessionId);
    sessions.delete(sessionId);
    connection.drop(sessionId);
    if (targetId && sessionId !== workerId) pageClosed.emit(targetId);
  });
  connection.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
    pageCrashed.emit({ targetId, status, code: errorCode }),
  );

  const loadExtension = () => connection.send('Extensions.loadUnpacked', { path: extensionFolder });

  /** A worker may crash; whoever needs it waits for the new one. */
  async function attachWorker(sessionId: string) {
    workerId = sessionId;
    const session = connection.session(sessionId);
    session.on('Runtime.bindingCalled', ({ payload }) => told.emit(payload));
    session.on('Inspector.targetCrashed', () => {
      awaitWorker();
      void loadExtension().catch(error => log(`the browser's helper did not start again: ${error}`));
    });
    await Promise.all([
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: 'tellApp' }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
    // It can be spoken to before the browser has given it what extensions may use.
    const expression = `typeof chrome === 'object' && typeof chrome.windows === 'object'`;
    while (!(await session.send('Runtime.evaluate', { expression })).result.value)
      await delay(WORKER_LOOK_MS);
    workerAttached(session);
  }
  function awaitWorker() {
    worker = new Promise((resolve, reject) => {
      workerAttached = resolve;
      void exited.then(() => reject(new Error('The browser has ended.')));
    });
    worker.catch(() => {});
  }

  /**
   * Whatever else opens a window. Closed before it runs, it would leave its opener waiting; run before its
   * requests are held, it would send them.
   */
  async function refuseWindow(
    sessionId: string,
    { targetId, openerId, openerFrameId }: Protocol.Target.TargetInfo,
  ) {
    const session = connection.session(sessionId);
    const wanted = new Promise<string>(resolve => {
      session.on('Page.frameStartedNavigating', ({ url }) => resolve(url));
      session.on('Fetch.requestPaused', ({ request }) => resolve(request.url));
    });
    // These answers may wait for a page that never comes.
    session.send('Page.enable', {}).catch(() => {});
    await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
    session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    const url = await boundedCall(() => wanted, ADDRESS_MS, 'waiting for the address').catch(() => null);
    await connection.send('Target.closeTarget', { targetId });
    if (url && openerId) windowRefused.emit({ openerId, openerFrameId, url });
  }

  /** The workers of pages are their own business. */
  async function release(sessionId: string) {
    await connection.session(sessionId).send('Runtime.runIfWaitingForDebugger');
    await connection.send('Target.detachFromTarget', { sessionId });
  }

  async function evaluate(expression: string): Promise<unknown> {
    const session = await worker;
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }

  const icons = new Map<string, Promise<number[] | undefined>>();
  function iconOf(path: string): Promise<number[] | undefined> {
    const icon =
      icons.get(path) ??
      readWindowIcon(path, evaluate).catch(error => {
        log(`the window's icon cannot be read: ${error}`);
        return undefined;
      });
    icons.set(path, icon);
    return icon;
  }

  awaitWorker();
  const filter: Protocol.Target.TargetFilter = [{ type: 'page' }, { type: 'service_worker' }];
  await connection.send('Target.setDiscoverTargets', { discover: true });
  await connection.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter,
  });
  await loadExtension();
  const surfaces = await chooseSurfaces(connection, usesX11(platform, env) ? env.DISPLAY! : null, log);
  // Where no page's process can run, this one cannot either.
  await boundedCall(() => worker, WORKER_START_MS, "starting the browser's helper");

  return {
    connection,
    userAgent,
    evaluate,
    onTold: told.on,
    pointer: surfaces.pointer,
    async openWindow({ icon, ...request }) {
      const mark = randomBytes(16).toString('hex');
      const attached = new Promise<{ sessionId: string; targetId: string }>(resolve =>
        opening.set(mark, resolve),
      );
      const window = { type: 'popup', url: `about:blank#${mark}`, state: 'minimized' };
      try {
        const refused = evaluate(`chrome.windows.create(${JSON.stringify(window)}).then(() => null)`);
        // It answers only when the page runs; until then only its failure counts.
        const { sessionId, targetId } = await Promise.race([attached, refused.then(() => attached)]);
        const session = connection.session(sessionId);
        const adopt = async () => {
          const [{ windowId }, bounds, picture] = await Promise.all([
            connection.send('Browser.getWindowForTarget', { targetId }),
            inMiddleOfScreen(session, request.bounds),
            icon ? iconOf(icon) : undefined,
          ]);
          return surfaces.adopt({
            ...request,
            bounds,
            mark,
            browserWindow: windowId,
            targetId,
            icon: picture,
          });
        };
        try {
          return { connection, session, targetId, surface: await unlessCrashed(session, adopt()) };
        } catch (error) {
          connection.send('Target.closeTarget', { targetId }).catch(() => {});
          throw error;
        }
      } finally {
        opening.delete(mark);
      }
    },
    onPageClosed: pageClosed.on,
    onPageCrashed: pageCrashed.on,
    onWindowRefused: windowRefused.on,
    onLost: lost.on,
    giveUp,
    async close() {
      ending = true;
      clearInterval(watch);
      const closed = connection.send('Browser.close').then(() => exited);
      try {
        await boundedCall(() => closed, END_MS, 'ending the browser');
        return true;
      } catch {
        kill();
        return false;
      }
    },
    drop() {
      ending = true;
      connection.send('Browser.close').catch(() => {});
    },
  };
}

/** A new window knows the screen that it is on, and what panels leave of it. */
async function inMiddleOfScreen(session: DevtoolsSession, wanted: SurfaceRequest['bounds']) {
  const expression = '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]';
  const { result } = await session.send('Runtime.evaluate', { expression, returnByValue: true });
  const [left, top, roomX, roomY] = result.value as [number, number, number, number];
  const width = Math.min(wanted.width, roomX);
  const height = Math.min(wanted.height, roomY);
  const x = Math.round(left + (roomX - width) / 2);
  const y = Math.round(top + (roomY - height) / 2);
  return { x, y, ...wanted, width, height };
}

/** Windows are moved through the X display where there is one: the browser alone cannot hide them. */
async function chooseSurfaces(
  connection: DevtoolsConnection,
  display: string | null,
  log: (line: string) => void,
): Promise<Surfaces> {
  if (!display) return createPlainSurfaces(connection);
  try {
    return await createX11Surfaces(connection, display);
  } catch (error) {
    log(`windows are minimised instead of hidden: ${error}`);
    return createPlainSurfaces(connection);
  }
}

function watchForHang(connection: DevtoolsConnection, onHang: () => void): NodeJS.Timeout {
  let missed = 0;
  let waiting = false;
  const watch = setInterval(() => {
    if (waiting) {
      if (++missed >= MOST_MISSED_PINGS) onHang();
      return;
    }
    missed = 0;
    waiting = true;
    const answered = () => {
      waiting = false;
    };
    connection.send('Browser.getVersion').then(answered, answered);
  }, PING_MS);
  return watch;
}

function delay(ms: number): Promise<void> {
  return new Promise(resolve => setTimeout(resolve, ms));
}
