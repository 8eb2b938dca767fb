import type { XEvent } from 'x11';
import type { Bounds } from '../contract.ts';
import { createSignal } from '../signal.ts';
import type { DevtoolsConnection } from './devtools-connection.ts';
import type { Surface, SurfaceRequest, Surfaces } from './surfaces.ts';
import { openX11Display, type X11Display } from './x11-display.ts';

/** How long a new window may take to carry its title on the screen, also while the computer is just starting. */
const APPEARS_MS = 15_000;
const LOOK_AGAIN_MS = 10;

const RAISE = 0;
const REVERT_TO_PARENT = 2;
/** The answer to "who asks": an application, not a pager. */
const FROM_APPLICATION = 1;
/** Only the word on decorations counts, and it says none. */
const NO_FRAME = [2, 0, 0, 0, 0];
/** A full frame, whose controls move and close the window and do nothing else. */
const DIALOG_FRAME = [3, 0b100100, 1, 0, 0];

/**
 * Hides and shows the browser's windows by taking them off the X display, which the browser itself cannot do:
 * their pages run on. Rejects when the display cannot be reached.
 */
export async function createX11Surfaces(browser: DevtoolsConnection, name: string): Promise<Surfaces> {
  const display = await openX11Display(name);
  const windows = new WeakMap<Surface, number>();
  /** Dialogs carry the icon of the window before them. */
  let icon: SurfaceRequest['icon'];

  async function findWindow(mark: string): Promise<number> {
    for (const end = Date.now() + APPEARS_MS; Date.now() < end; ) {
      const found = await display.windowTitled(mark);
      if (found !== null) return found;
      await new Promise(resolve => setTimeout(resolve, LOOK_AGAIN_MS));
    }
    throw new Error('The new window did not appear on the screen.');
  }

  return {
    pointer: display.pointer,
    async adopt(request) {
      const window = await findWindow(request.mark);
      icon = request.icon ?? icon;
      const surface = createSurface(display, browser, window, { ...request, icon });
      const above = request.parent && windows.get(request.parent);
      if (above !== undefined) {
        display.setProperty(window, 'WM_TRANSIENT_FOR', 'WINDOW', [above]);
        display.setProperty(window, '_NET_WM_STATE', 'ATOM', [display.atoms._NET_WM_STATE_MODAL]);
      }
      windows.set(surface, window);
      return surface;
    },
  };
}

function createSurface(
  display: X11Display,
  browser: DevtoolsConnection,
  window: number,
  { browserWindow, targetId, bounds: asked, kind = 'window', icon }: SurfaceRequest,
): Surface {
  const { client, atoms } = display;
  const focused = createSignal();
  let bounds: Bounds = { x: 0, y: 0, ...asked };
  let hasFocus = false;
  let minimized = false;
  let mapped = false;
  /** No window takes the focus before it is on the screen. */
  let activateWhenMapped = false;
  let ownIcons = 0;

  display.follow(window, hear);
  client.UnmapWindow(window);
  if (kind !== 'window') {
    display.setProperty(window, '_NET_WM_WINDOW_TYPE', 'ATOM', [atoms._NET_WM_WINDOW_TYPE_DIALOG]);
    const frame = kind === 'menu' ? NO_FRAME : DIALOG_FRAME;
    display.setProperty(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', frame);
  }
  place(asked);
  setIcon();

  function hear({ name, atom, width = 0, height = 0 }: XEvent) {
    if (name === 'ConfigureNotify') {
      bounds = { ...bounds, width, height };
      void display.placeOf(window).then(place => {
        bounds = { ...bounds, ...place };
      });
    } else if (name === 'FocusIn' && !hasFocus) {
      hasFocus = true;
      focused.emit();
    } else if (name === 'FocusOut') hasFocus = false;
    else if (name === 'UnmapNotify') mapped = hasFocus = false;
    else if (name === 'MapNotify') {
      mapped = true;
      if (activateWhenMapped) activate();
    } else if (name === 'PropertyNotify' && atom === atoms._NET_WM_STATE) void readState();
    // The browser puts the page's picture there, and hears of our own change as we do of its.
    else if (name === 'PropertyNotify' && atom === atoms._NET_WM_ICON && --ownIcons < 0) setIcon();
  }

  function setIcon() {
    ownIcons = 1;
    if (icon) display.setProperty(window, '_NET_WM_ICON', 'CARDINAL', icon);
  }
  async function readState() {
    const states = await display.property(window, '_NET_WM_STATE');
    minimized = atomsIn(states).includes(atoms._NET_WM_STATE_HIDDEN);
  }

  function activate() {
    activateWhenMapped = !mapped;
    if (!mapped) return;
    // The window's focus alone does not give its page the keyboard.
    void browser.send('Target.activateTarget', { targetId }).catch(() => {});
    if (display.managed) {
      display.tellWindowManager(window, '_NET_ACTIVE_WINDOW', FROM_APPLICATION);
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

  return {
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
}

function atomsIn(data: Buffer): number[] {
  return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
}
