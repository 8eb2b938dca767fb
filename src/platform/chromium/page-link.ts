import type { ContextMenuParams } from '../contract.ts';
import type { DevtoolsConnection, DevtoolsSession } from './devtools-connection.ts';
import { runPageWorld, runShellWorld, type ShellWorldNames } from './page-worlds.ts';
import { createWire, type WireMessage } from './wire.ts';

const SHELL_WORLD = 'desktop-shell';
/** How much a page may have under way that it was not told is read: then it waits for a moment. */
const TELL_READ_AFTER = 4 * 1024 * 1024;
const TELL_READ_MS = 25;
/** As the page counts: a short message costs its handling. */
const LEAST_COST = 64 * 1024;
/** What may lie in the browser before the next text follows. */
const MOST_IN_FLIGHT = 16 * 1024 * 1024;

const names: ShellWorldNames = { portEvent: 'desktopshellport', tell: 'tellDesktop', hear: 'hearDesktop' };
const wire = createWire({
  encode: bytes => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  decode: text => new Uint8Array(Buffer.from(text, 'base64')),
});

export interface PageLinkDeps {
  /** Answers the page's request, or throws; what is thrown stays here. */
  answer(channel: string, values: unknown[]): unknown;
  onInput(type: string): void;
  onContextMenu(params: ContextMenuParams): void;
  onWindowRequest(url: string): void;
  onFocus(focused: boolean): void;
  /** The document is asked to go: whether it wants to stay, and whether its own script leads elsewhere. */
  onUnload(event: { held: boolean; pageStarted: boolean }): void;
  log(line: string): void;
}

/** The shell's world in one document of the page. */
interface World {
  uniqueId: string;
  frameId: string;
  read(text: string): WireMessage | null;
  unread: number;
}

export type PageLink = ReturnType<typeof createPageLink>;

/** Carries requests and pushes between the app and the shell's world in the page's main frame. */
export function createPageLink(deps: PageLinkDeps) {
  const { answer, onInput, onContextMenu, onWindowRequest, onFocus, onUnload, log } = deps;
  const worlds = new Map<number, World>();
  /** The processes of other sites' frames, by session. */
  const frames = new Map<string, DevtoolsSession>();
  const outbox: { world: World; texts: Iterator<string> }[] = [];
  let session: DevtoolsSession | null = null;
  let current: World | null = null;
  let sending = false;

  /**
   * Before the page's first document: what is set up here runs in every one, ahead of its scripts, and at once in
   * the empty one, whose window can be closed too.
   */
  async function attach(to: DevtoolsSession, mainFrame: string, bridgeScript: string) {
    session = to;
    to.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name !== SHELL_WORLD) return;
      const { frameId } = context.auxData as { frameId: string };
      const world = { uniqueId: context.uniqueId, frameId, read: wire.createReader(), unread: 0 };
      worlds.set(context.id, world);
      if (frameId === mainFrame) current = world;
    });
    to.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (worlds.get(executionContextId) === current) current = null;
      worlds.delete(executionContextId);
    });
    to.on('Runtime.executionContextsCleared', forgetWorlds);
    to.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const world = worlds.get(executionContextId);
      if (name === names.tell && world) hear(world, payload);
    });
    const shellScript = `(${runShellWorld})(${createWire}, ${JSON.stringify(names)});
      if (globalThis.pageShell) { ${bridgeScript}\n }`;
    await Promise.all([
      to.send('Runtime.enable'),
      to.send('Runtime.addBinding', { name: names.tell, executionContextName: SHELL_WORLD }),
      to.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${runPageWorld})(${JSON.stringify(names.portEvent)})`,
        runImmediately: true,
      }),
      to.send('Page.addScriptToEvaluateOnNewDocument', {
        source: shellScript,
        worldName: SHELL_WORLD,
        runImmediately: true,
      }),
    ]);
  }

  /** Frames of other sites run elsewhere. Their menus and links are the window's too, but they get no way to the app. */
  async function followFrames(of: DevtoolsSession, connection: DevtoolsConnection): Promise<void> {
    of.on('Target.attachedToTarget', ({ sessionId }) => {
      const frame = connection.session(sessionId);
      const read = wire.createReader();
      frames.set(sessionId, frame);
      frame.on('Runtime.bindingCalled', ({ payload }) => {
        const message = read(payload);
        if (message?.kind === 'menu') onContextMenu(message.values[0] as ContextMenuParams);
        if (message?.kind === 'window') onWindowRequest(message.values[0] as string);
      });
      const steps = [
        frame.send('Page.enable', {}),
        frame.send('Runtime.enable'),
        frame.send('Runtime.addBinding', { name: names.tell, executionContextName: SHELL_WORLD }),
        frame.send('Page.addScriptToEvaluateOnNewDocument', {
          source: `(${runShellWorld})(${createWire}, ${JSON.stringify(names)})`,
          worldName: SHELL_WORLD,
          runImmediately: true,
        }),
        followFrames(frame, connection),
        frame.send('Runtime.runIfWaitingForDebugger'),
      ];
      // A frame may go as quickly as it came.
      Promise.all(steps).catch(() => {});
    });
    of.on('Target.detachedFromTarget', ({ sessionId }) => {
      frames.delete(sessionId);
      connection.drop(sessionId);
    });
    await of.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }],
    });
  }

  function forgetWorlds() {
    worlds.clear();
    current = null;
  }

  function hear(world: World, text: string) {
    const message = world.read(text);
    if (message?.kind === 'input') return onInput(message.values[0] as string);
    if (message?.kind === 'menu') return onContextMenu(message.values[0] as ContextMenuParams);
    if (message?.kind === 'window') return onWindowRequest(message.values[0] as string);
    if (message?.kind === 'focus') return onFocus(message.values[0] as boolean);
    if (message?.kind === 'unload') {
      const [held, pageStarted] = message.values as [boolean, boolean];
      return onUnload({ held, pageStarted });
    }
    countRead(world, Math.max(text.length, LEAST_COST));
    if (message?.kind === 'request') void respond(world, message);
  }

  /** Pages go on sending only as fast as they are told that they are read. */
  function countRead(world: World, cost: number) {
    const waits = world.unread < TELL_READ_AFTER;
    world.unread += cost;
    if (!waits || world.unread < TELL_READ_AFTER) return;
    setTimeout(() => {
      send(world, { kind: 'read', about: [world.unread], values: [] });
      world.unread = 0;
    }, TELL_READ_MS);
  }

  async function respond(world: World, { about, values }: WireMessage) {
    const [id, channel] = about as [number, string];
    try {
      const given = await answer(channel, values);
      send(world, { kind: 'answer', about: [id], values: [given] });
    } catch (error) {
      log(`a page's request on "${channel}" failed: ${error}`);
      const sentence = 'The desktop app could not answer this request.';
      send(world, { kind: 'failure', about: [id], values: [sentence] });
    }
  }

  function send(world: World, message: WireMessage) {
    outbox.push({ world, texts: wire.write(message) });
    if (!sending) void pump();
  }

  /** In order, and never so much at once that the browser's memory fills with it. */
  async function pump() {
    sending = true;
    let inFlight = 0;
    while (outbox.length > 0) {
      const { world, texts } = outbox[0]!;
      const { done, value: text } = texts.next();
      if (done) {
        outbox.shift();
        continue;
      }
      const cost = text.length;
      inFlight += cost;
      const heard = session!
        .send('Runtime.evaluate', {
          expression: `${names.hear}(${JSON.stringify(text)})`,
          uniqueContextId: world.uniqueId,
        })
        // The document has gone, and with it everybody who would have listened.
        .catch(() => {})
        .finally(() => {
          inFlight -= cost;
        });
      if (inFlight > MOST_IN_FLIGHT) await heard;
    }
    sending = false;
  }

  return {
    attach,
    followFrames,
    /** Whatever a document writes to its console is kept for us until we let it go. Settles when the page has answered. */
    async forgetConsole() {
      const release = (of: DevtoolsSession) =>
        of.send('Runtime.releaseObjectGroup', { objectGroup: 'console' });
      for (const frame of frames.values()) release(frame).catch(() => {});
      await release(session!);
    },
    forgetWorlds,
    /** Whether this frame runs in the page's own process. */
    hasFrame: (frameId: string) => [...worlds.values()].some(world => world.frameId === frameId),
    /** Runs in the present document's shell world; rejects when there is none or the script throws. */
    async evaluate(expression: string) {
      if (!current) throw new Error('The document has gone.');
      const { exceptionDetails } = await session!.send('Runtime.evaluate', {
        expression,
        uniqueContextId: current.uniqueId,
        userGesture: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.text);
    },
    push(channel: string, values: unknown[]) {
      if (current) send(current, { kind: 'push', about: [channel], values });
    },
  };
}
