/*
 * Drives a running browser over its DevTools socket. The profile folder yields the port and path,
 * the socket is dressed up as a pair of streams for the DevTools connection, and page() finds the
 * window and attaches to it. Reading goes through evaluate(), which runs functions as source text
 * inside the page, while mouse and keyboard input is sent as protocol commands. Waiting is done by
 * polling, so a page that is still loading counts as not ready rather than as a failure.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PassThrough, Writable } from 'node:stream';
import { WebSocket } from 'undici';
import {
  createDevtoolsConnection,
  type DevtoolsSession,
} from '../../src/platform/chromium/devtools-connection.ts';
import { until } from './processes.ts';

export type Screen = Awaited<ReturnType<typeof openScreen>>;

/** Looks at the pages of a running browser and uses them as a person does: with the mouse and the keyboard. */
export async function openScreen(profile: string) {
  const [port, path] = await portOf(profile);
  const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`);
  await new Promise((resolve, reject) => {
    socket.onopen = resolve;
    socket.onerror = ({ message }) => reject(new Error(message));
  });
  // The connection reads and writes streams whose messages end in a zero character, but a socket
  // message has its own bounds. So the zero is added to what comes in and cut from what goes out.
  const heard = new PassThrough();
  socket.onmessage = ({ data }) => heard.write(`${data}\0`);
  const spoken = new Writable({
    write(chunk, _, done) {
      // Takes each chunk as one whole message with its terminator last; a message split over two
      // writes would lose a character and be sent in pieces.
      socket.send(String(chunk).slice(0, -1));
      done();
    },
  });
  const connection = createDevtoolsConnection(heard, spoken);
  socket.onclose = () => connection.close(new Error('The browser has ended.'));
  const pages = new Map<string, Promise<DevtoolsSession>>();

  /** The app's window: boxes and menus of the app have pages that are no web pages. */
  async function page(): Promise<DevtoolsSession> {
    const { targetInfos } = await connection.send('Target.getTargets');
    // Looked up anew on each call, so a window that was replaced is found again. The first match
    // wins, and "http" covers https too.
    const target = targetInfos.find(
      ({ type, url }) => type === 'page' && /^(http|data:text\/html)/.test(url),
    );
    if (!target) throw new Error('No page is open.');
    const { targetId } = target;
    // The promise is stored, not its result, so calls that overlap share one attachment. A failed
    // one is removed, and the next call tries again.
    const attached =
      pages.get(targetId) ??
      connection
        .send('Target.attachToTarget', { targetId, flatten: true })
        .then(({ sessionId }) => connection.session(sessionId));
    pages.set(targetId, attached);
    attached.catch(() => pages.delete(targetId));
    return attached;
  }

  // Waits for a promise the expression gives and returns its value as plain data, so elements
  // can't come back. What the page throws is thrown here.
  async function evaluate(expression: string): Promise<unknown> {
    const session = await page();
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** Runs in the page, with plain values. */
  const look = <Values extends unknown[], Result>(
    what: (...values: Values) => Result,
    ...values: Values
  ): Promise<Awaited<Result>> =>
    evaluate(`(${what})(...${JSON.stringify(values)})`) as Promise<Awaited<Result>>;

  /** The page may be between two documents: then it shows nothing yet. */
  const sees = (selector: string, text = ''): Promise<boolean> =>
    look(
      (selector, text) =>
        [...document.querySelectorAll<HTMLElement>(selector)].some(
          one => one.checkVisibility() && one.textContent.includes(text),
        ),
      selector,
      text,
    ).catch(() => false);

  async function see(selector: string, text?: string): Promise<void> {
    await until(`${selector} "${text ?? ''}"`, () => sees(selector, text));
  }

  /** Clicks what can be clicked by its text, once it is there and stands still. */
  async function click(text: string, within = ''): Promise<void> {
    // A place counts only when two looks in a row agree: [140, 60] then [140, 75] is still moving,
    // [140, 75] again is clicked. A missing element gives null twice, which the null check keeps
    // from passing.
    let place: [number, number] | null = null;
    let last = '';
    await until(`"${text}" to click`, async () => {
      place = await look(placeOf, text, within).catch(() => null);
      const seen = JSON.stringify(place);
      const stands = place !== null && seen === last;
      last = seen;
      return stands;
    });
    const [x, y] = place!;
    const session = await page();
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      await session.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
    }
  }

  async function fill(field: string, text: string): Promise<void> {
    await see(field);
    // With the old value selected, the inserted text replaces it instead of joining it.
    await look(field => document.querySelector<HTMLInputElement>(field)!.select(), field);
    await (await page()).send('Input.insertText', { text });
  }

  async function press(key: 'Enter' | 'Escape'): Promise<void> {
    const session = await page();
    const windowsVirtualKeyCode = key === 'Enter' ? 13 : 27;
    // Enter needs its character to act as typed input, such as sending a form; Escape types
    // nothing.
    const text = key === 'Enter' ? '\r' : '';
    for (const type of ['keyDown', 'keyUp'] as const) {
      await session.send('Input.dispatchKeyEvent', { type, key, code: key, windowsVirtualKeyCode, text });
    }
  }

  return {
    press,
    /** Writes where the keyboard is. */
    type: async (text: string) => (await page()).send('Input.insertText', { text }),
    look,
    sees,
    see,
    click,
    fill,
    /** Answers once another document is there. */
    async afterReload(reload: () => unknown): Promise<void> {
      // Each document has its own time origin, so a changed value proves a new one. It must be
      // read before the reload starts.
      const openedAt = () => look(() => performance.timeOrigin);
      const before = await openedAt();
      await reload();
      await until('another document', () =>
        openedAt().then(
          now => now !== before,
          () => false,
        ),
      );
    },
    reload: () => look(() => location.reload()),
    async goOffline(offline: boolean): Promise<void> {
      const session = await page();
      await session.send('Network.enable');
      // A throughput of -1 means no limit, so only the offline switch has an effect.
      const speed = { latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
      await session.send('Network.emulateNetworkConditions', { offline, ...speed });
    },
    async windows(): Promise<string[]> {
      const { targetInfos } = await connection.send('Target.getTargets');
      return targetInfos.filter(({ type }) => type === 'page').map(({ url }) => url);
    },
  };
}

/** The browser writes where it listens into its profile. An earlier one may have left its own note there. */
async function portOf(profile: string): Promise<[string, string]> {
  let found: string[] = [];
  await until('a browser', async () => {
    try {
      // The first line is the port, the second the socket's path. A stale note names a port where
      // nothing answers, so the fetch fails and the file is read again.
      found = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n');
      return (await fetch(`http://127.0.0.1:${found[0]}/json/version`)).ok;
    } catch {
      return false;
    }
  });
  return found as [string, string];
}

/**
 * Sent to the page as source text, so it can use only its arguments and the page's globals,
 * nothing from this module.
 */
function placeOf(text: string, within: string): [number, number] | null {
  const elements = document.querySelectorAll<HTMLButtonElement>(`${within} button, ${within} a`);
  const element = [...elements].find(
    one => (one.textContent.includes(text) || one.ariaLabel === text) && !one.disabled,
  );
  // Also null for an element that isn't rendered, which keeps click() waiting.
  if (!element?.offsetParent) return null;
  element.scrollIntoView({ block: 'center', behavior: 'instant' });
  const { left, top, width, height } = element.getBoundingClientRect();
  // The middle, in viewport coordinates as mouse events expect: left 100 and width 80 give x 140.
  // Hence the scrolling comes before the measuring.
  return [left + width / 2, top + height / 2];
}
