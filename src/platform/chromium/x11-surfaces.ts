import x11, { type XClient, type XEvent } from 'x11';
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import type { Bounds } from '../contract.ts';
import { createSignal } from '../signal.ts';
import type { DevtoolsConnection } from './devtools-connection.ts';
import type { Surface, Surfaces } from './surfaces.ts';

const CONNECT_MS = 5_000;
/** How long a new window may take to carry its title on the screen. */
const APPEARS_MS = 5_000;
const LOOK_AGAIN_MS = 10;

const REPLACE = 0;
const RAISE = 0;
const ANY_TYPE = 0;
const REVERT_TO_PARENT = 2;
const MOST_WORDS = 1024;
/** The answer to "who asks": an application, not a pager. */
const FROM_APPLICATION = 1;
const CLIENT_MESSAGE = 33;
/** Only the word on decorations counts, and it says none. */
const NO_FRAME = [2, 0, 0, 0, 0];

const ATOMS = [
  '_NET_WM_NAME',
  '_NET_WM_STATE',
  '_NET_WM_STATE_HIDDEN',
  '_NET_WM_STATE_MODAL',
  '_NET_WM_WINDOW_TYPE',
  '_NET_WM_WINDOW_TYPE_DIALOG',
  '_NET_ACTIVE_WINDOW',
  '_NET_SUPPORTING_WM_CHECK',
  'WM_TRANSIENT_FOR',
  '_MOTIF_WM_HINTS',
  'ATOM',
  'WINDOW',
] as const;
type Atoms = Record<(typeof ATOMS)[number], number>;

/**
 * Hides and shows the browser's windows by taking them off the X display, which the browser itself cannot do:
 * their pages run on. Rejects when the display cannot be reached.
 */
export async function createX11Surfaces(browser: DevtoolsConnection, display: string): Promise<Surfaces> {
  const { client, root } = await boundedCall(() => connect(display), CONNECT_MS, 'reaching the X display');
  const atoms = await internAtoms(client);
  const heard = new Map<number, (event: XEvent) => void>();
  const windows = new WeakMap<Surface, number>();
  const { StructureNotify, PropertyChange, FocusChange, SubstructureNotify, SubstructureRedirect } =
    x11.eventMask;
  // Requests about a window that has gone meanwhile are no concern of anybody's.
  client.on('error', () => {});
  client.on('event', event => heard.get(event.wid)?.(event));

  const property = (window: number, name: number): Promise<Buffer> =>
    new Promise(resolve =>
      client.GetProperty(0, window, name, ANY_TYPE, 0, MOST_WORDS, (error, found) =>
        resolve(error ? Buffer.alloc(0) : found.data),
      ),
    );
  /** Without a window manager nobody answers requests to activate a window. */
  const managed = (await property(root, atoms._NET_SUPPORTING_WM_CHECK)).length > 0;

  async function findWindow(mark: string): Promise<number> {
    for (const end = Date.now() + APPEARS_MS; Date.now() < end; await delay(LOOK_AGAIN_MS)) {
      const found = await titled(root, mark, 2);
      if (found !== null) return found;
    }
    throw new Error('The new window did not appear on the screen.');
  }

  /** A window manager puts a frame around each window, so they lie up to two levels below the root. */
  async function titled(window: number, mark: string, levels: number): Promise<number | null> {
    const children = await new Promise<number[]>(resolve =>
      client.QueryTree(window, (error, tree) => resolve(error ? [] : tree.children)),
    );
    const titles = await Promise.all(children.map(child => property(child, atoms._NET_WM_NAME)));
    const at = titles.findIndex(title => title.includes(mark));
    if (at !== -1) return children[at]!;
    if (levels === 1) return null;
    const below = await Promise.all(children.map(child => titled(child, mark, levels - 1)));
    return below.find(found => found !== null) ?? null;
  }

  return {
    pointer: () =>
      new Promise(resolve =>
        client.QueryPointer(root, (error, pointer) =>
          resolve(error ? null : { x: pointer.rootX, y: pointer.rootY }),
        ),
      ),
    async adopt({ mark, browserWindow, targetId, bounds: asked, kind = 'window', parent }) {
      const window = await findWindow(mark);
      const focused = createSignal();
      let bounds: Bounds = { x: 0, y: 0, ...asked };
      let hasFocus = false;
      let minimized = false;
      let mapped = false;
      /** No window takes the focus before it is on the screen. */
      let activateWhenMapped = false;

      heard.set(window, event => {
        if (event.name === 'DestroyNotify') heard.delete(window);
        else if (event.name === 'ConfigureNotify') void measure();
        else if (event.name === 'FocusIn' && !hasFocus) {
          hasFocus = true;
          focused.emit();
        } else if (event.name === 'FocusOut') hasFocus = false;
        else if (event.name === 'UnmapNotify') mapped = hasFocus = false;
        else if (event.name === 'MapNotify') {
          mapped = true;
          if (activateWhenMapped) activate();
        } else if (event.name === 'PropertyNotify' && event.atom === atoms._NET_WM_STATE) void readState();
      });
      client.ChangeWindowAttributes(window, {
        eventMask: StructureNotify! | PropertyChange! | FocusChange!,
      });
      client.UnmapWindow(window);

      async function measure() {
        client.TranslateCoordinates(window, root, 0, 0, (error, place) => {
          if (!error) bounds = { ...bounds, x: place.destX, y: place.destY };
        });
      }
      async function readState() {
        const states = await property(window, atoms._NET_WM_STATE);
        minimized = atomsIn(states).includes(atoms._NET_WM_STATE_HIDDEN);
      }

      function activate() {
        activateWhenMapped = !mapped;
        if (!mapped) return;
        // The window's focus alone does not give its page the keyboard.
        void browser.send('Target.activateTarget', { targetId }).catch(() => {});
        if (managed) {
          const message = clientMessage(window, atoms._NET_ACTIVE_WINDOW, FROM_APPLICATION);
          client.SendEvent(root, false, SubstructureNotify! | SubstructureRedirect!, message);
          return;
        }
        client.ConfigureWindow(window, { stackMode: RAISE });
        client.SetInputFocus(window, REVERT_TO_PARENT);
      }
      /** The browser made the window minimised, so that it is never seen before it is shown. */
      function restore() {
        const bounds = { windowState: 'normal' as const };
        void browser.send('Browser.setWindowBounds', { windowId: browserWindow, bounds }).catch(() => {});
      }
      function place(to: Partial<Bounds>) {
        bounds = { ...bounds, ...to };
        client.ConfigureWindow(window, to);
      }

      if (kind !== 'window') {
        client.ChangeProperty(REPLACE, window, atoms._NET_WM_WINDOW_TYPE, atoms.ATOM, 32, [
          atoms._NET_WM_WINDOW_TYPE_DIALOG,
        ]);
      }
      if (kind === 'menu') {
        const hints = atoms._MOTIF_WM_HINTS;
        client.ChangeProperty(REPLACE, window, hints, hints, 32, NO_FRAME);
      }
      const above = parent && windows.get(parent);
      if (above !== undefined) {
        client.ChangeProperty(REPLACE, window, atoms.WM_TRANSIENT_FOR, atoms.WINDOW, 32, [above]);
        client.ChangeProperty(REPLACE, window, atoms._NET_WM_STATE, atoms.ATOM, 32, [
          atoms._NET_WM_STATE_MODAL,
        ]);
      }
      place(asked);

      const surface: Surface = {
        show(wanted) {
          client.MapWindow(window);
          restore();
          if (wanted) activate();
        },
        hide() {
          activateWhenMapped = false;
          client.UnmapWindow(window);
        },
        activate,
        restore() {
          restore();
          activate();
        },
        place,
        bounds: () => bounds,
        isMinimized: () => mapped && minimized,
        isFocused: () => hasFocus,
        onFocused: focused.on,
      };
      windows.set(surface, window);
      return surface;
    },
  };
}

function connect(display: string): Promise<{ client: XClient; root: number }> {
  return new Promise((resolve, reject) => {
    const connecting = x11.createClient({ display }, (error, found) => {
      if (error) reject(error);
      else resolve({ client: found.client, root: found.screen[0]!.root });
    });
    connecting.on('error', reject);
  });
}

async function internAtoms(client: XClient): Promise<Atoms> {
  const numbers = ATOMS.map(
    name =>
      new Promise<[string, number]>((resolve, reject) =>
        client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve([name, atom]))),
      ),
  );
  return Object.fromEntries(await Promise.all(numbers)) as Atoms;
}

function atomsIn(data: Buffer): number[] {
  return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
}

function clientMessage(window: number, type: number, ...values: number[]): Buffer {
  const message = Buffer.alloc(32);
  message.writeUInt8(CLIENT_MESSAGE, 0);
  message.writeUInt8(32, 1);
  for (const [index, value] of [window, type, ...values].entries()) {
    message.writeUInt32LE(value, 4 + index * 4);
  }
  return message;
}

function delay(ms: number): Promise<void> {
  return new Promise(resolve => setTimeout(resolve, ms));
}
