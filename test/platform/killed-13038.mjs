// test/platform/shell-under-test.ts
import { mkdtempSync, readFileSync as readFileSync2, readlinkSync, rmSync, writeFileSync } from 'node:fs';
// src/platform/chromium/create-shell.ts
import { mkdtemp, rm as rm4 } from 'node:fs/promises';
import { tmpdir, tmpdir as tmpdir2 } from 'node:os';
import { join as join6, join as join7 } from 'node:path';
import { fileURLToPath } from 'node:url';

// src/platform/signal.ts
function createSignal() {
  // Subscribing and unsubscribing replace this array instead of changing it, so an emit that is
  // under way finishes over the array it began with. A listener added during an emit first hears
  // the next one, and one removed during it may still be called once.
  let listeners = [];
  return {
    on(listener) {
      // The wrapper gives each subscription an identity of its own: the same function registered
      // twice is called twice, and each returned function takes out just its own entry.
      const entry = (...values) => listener(...values);
      listeners = [...listeners, entry];
      return () => {
        listeners = listeners.filter(other => other !== entry);
      };
    },
    emit(...values) {
      for (const listener of listeners) {
        try {
          listener(...values);
        } catch (error) {
          // A listener that throws does not keep the following ones from being called, nor does
          // the caller of emit see the error. It is thrown again from a microtask, where it
          // surfaces as an uncaught exception.
          queueMicrotask(() => {
            throw error;
          });
        }
      }
    },
  };
}
/**
 * Returns true when a listener called preventDefault. Listeners run synchronously inside emit, so
 * the answer is final on return; a listener that calls preventDefault after an await comes too
 * late. defaultPrevented is a getter so that later listeners see what an earlier one decided.
 */
function emitCancellable(signal, details) {
  let prevented = false;
  const event = {
    ...details,
    get defaultPrevented() {
      return prevented;
    },
    preventDefault() {
      prevented = true;
    },
  };
  signal.emit(event);
  return prevented;
}

// src/platform/chromium/app-life.ts
function createAppLife(deps) {
  const { windows, closeBrowser, dropBrowser, endProcess } = deps;
  const beforeQuit = createSignal();
  const willQuit = createSignal();
  const quitRefused = createSignal();
  const allWindowsClosed = createSignal();
  // Goes from 'running' to 'closing windows' when a quit is asked, then to 'ending'. A refused
  // close leads back to 'running', from where a quit can be asked again. Nothing here leaves
  // 'ending'.
  let state = 'running';
  // The same event has two meanings. During a quit, the closing of the last window starts the end;
  // while running, it is passed on to the app, which decides for itself. In 'ending' it is
  // ignored.
  deps.onAllWindowsClosed(() => {
    if (state === 'closing windows') void end();
    else if (state === 'running') allWindowsClosed.emit();
  });
  // One window that stays open calls off the whole quit; windows that have closed by then stay
  // closed. Outside a quit, a refused close is no matter of the app's life and is not reported
  // here.
  deps.onCloseRefused(() => {
    if (state !== 'closing windows') return;
    state = 'running';
    quitRefused.emit();
  });
  function quit() {
    // The state is tested before beforeQuit is emitted, so a second quit during the first does not
    // ask the listeners again.
    if (state !== 'running' || emitCancellable(beforeQuit, {})) return;
    state = 'closing windows';
    const open2 = windows.all();
    // With no window open, no closing event will come to start the end, so it is started here.
    if (open2.length === 0) void end();
    for (const window2 of open2) {
      // close can be refused synchronously by a listener, and the state is then 'running' again.
      // The remaining windows are not asked in that case.
      if (state !== 'closing windows') return;
      window2.close();
    }
  }
  async function end() {
    // Set before willQuit is emitted, so that a quit called from one of its listeners returns at
    // once. The process ends after the browser has closed, because closing it also settles the
    // cookie journal.
    state = 'ending';
    willQuit.emit();
    await closeBrowser();
    endProcess(0);
  }
  return {
    quit,
    // The way out without questions: no beforeQuit or willQuit, no window is asked, and the
    // browser is told to close without waiting for it.
    exit(code) {
      state = 'ending';
      dropBrowser();
      endProcess(code);
    },
    onBeforeQuit: beforeQuit.on,
    onWillQuit: willQuit.on,
    onQuitRefused: quitRefused.on,
    onAllWindowsClosed: allWindowsClosed.on,
  };
}

// src/platform/chromium/browser.ts
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';

// src/foundation/async/timers.ts
var MAX_TIMER_MS = 2147483647;
/**
 * Node runs a timer at once when its delay exceeds 2^31 - 1 ms, about 24.8 days. Longer delays are
 * cut to that limit, so such a timer fires early, but not immediately.
 */
var ordinaryTimers = {
  setTimeout: (run, ms) => setTimeout(run, Math.min(ms, MAX_TIMER_MS)),
  clearTimeout: handle => clearTimeout(handle),
};
var unrefSchedule = {
  setTimeout(run, ms) {
    const handle = ordinaryTimers.setTimeout(run, ms);
    handle.unref();
    return handle;
  },
  clearTimeout: ordinaryTimers.clearTimeout,
};

// src/foundation/async/bounded-call.ts
var BoundedCallTimeoutError = class extends Error {
  name = 'BoundedCallTimeoutError';
  constructor(what, timeoutMs) {
    super(`${what} timed out after ${timeoutMs} ms`);
  }
};
/**
 * Bounds the waiting, not the work. When the time runs out, the caller gets a
 * BoundedCallTimeoutError while the call itself goes on, so a caller that needs the work ended
 * must see to it: launch and close kill the browser's process after a timeout.
 */
function boundedCall(call, timeoutMs, what, timers = ordinaryTimers) {
  return bounded(issue(call), timeoutMs, what, timers);
}
function issue(call) {
  // Calling inside the executor turns a synchronous throw of call into a rejection, so callers
  // handle one kind of failure.
  const issued = new Promise(resolve2 => resolve2(call()));
  // Marks the promise as handled. Without this, a rejection that arrives after the timeout has won
  // the race could count as unhandled. An earlier rejection still reaches the caller through the
  // race.
  issued.catch(() => {});
  return issued;
}
async function bounded(issued, ms, what, timers) {
  let timer;
  const late = new Promise((_, reject) => {
    timer = timers.setTimeout(() => reject(new BoundedCallTimeoutError(what, ms)), ms);
  });
  try {
    return await Promise.race([issued, late]);
  } finally {
    // A timer left running after a quick answer would keep the process alive until it fires.
    if (timer !== void 0) timers.clearTimeout(timer);
  }
}

// src/platform/contract.ts
var PlatformUnavailable = class extends Error {
  name = 'PlatformUnavailable';
};

// src/platform/chromium/browser-programs.ts
import { access, constants } from 'node:fs/promises';
import { delimiter, join } from 'node:path';

var ON_PATH = [
  'chromium',
  'google-chrome',
  'google-chrome-stable',
  'chromium-browser',
  'microsoft-edge',
  'microsoft-edge-stable',
];
var MACOS = [
  'Google Chrome.app/Contents/MacOS/Google Chrome',
  'Chromium.app/Contents/MacOS/Chromium',
  'Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
];
var WINDOWS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];
/**
 * Returns the first candidate that can be run, or null when there is none. The candidates come in
 * order of preference, so they are tested one after another rather than together.
 */
async function findBrowser(platform, env) {
  for (const program of candidates(platform, env)) {
    if (await isRunnable(program)) return program;
  }
  return null;
}
function candidates(platform, env) {
  // The name is the outer loop: a preferred name in the last folder wins over a less preferred one
  // in the first. For PATH=/a:/b the order is /a/chromium, /b/chromium, /a/google-chrome and so
  // on. filter(Boolean) drops unset variables, on which join would throw, and empty PATH entries,
  // which would give relative paths.
  const under = (folders, names2) =>
    names2.flatMap(name => folders.filter(Boolean).map(folder => join(folder, name)));
  if (platform === 'darwin') return under(['/Applications', join(env.HOME ?? '', 'Applications')], MACOS);
  if (platform === 'win32') {
    return under([env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA], WINDOWS);
  }
  return under((env.PATH ?? '').split(delimiter), ON_PATH);
}
async function isRunnable(program) {
  try {
    // On Windows Node treats X_OK as a test that the file exists; elsewhere it asks for the
    // permission to execute.
    await access(program, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

// src/platform/chromium/devtools-connection.ts
var DevtoolsRefusal = class extends Error {
  /**
   * Marks a command that the browser answered with an error, as opposed to one that was lost with
   * the connection. Loading a page tells the two apart by this name and takes just the refusal for
   * a bad address.
   */
  name = 'DevtoolsRefusal';
};
/**
 * Enabling the Runtime domain brings these events along, and nothing here listens to them. They
 * are recognised by their first bytes and dropped before JSON.parse, so a page that logs a great
 * deal costs little. A message that starts differently is parsed and then finds no listener, so
 * the result is the same.
 */
var UNREAD_EVENTS = ['Runtime.consoleAPICalled', 'Runtime.exceptionThrown', 'Runtime.inspectRequested'].map(
  event => Buffer.from(`{"method":"${event}"`),
);
/**
 * Speaks the DevTools protocol over two streams, with a zero byte after each JSON message. Replies
 * are matched to their calls by id through waiting; events carry no id and go to the listeners of
 * their session and method. The returned object speaks for the browser as a whole, and session(id)
 * gives the same pair of send and on for one attached target.
 */
function createDevtoolsConnection(input, output) {
  const waiting = /* @__PURE__ */ new Map();
  const listeners = /* @__PURE__ */ new Map();
  const unfinished = [];
  let lastId = 0;
  let closed = null;
  input.on('data', chunk => {
    // A chunk can hold several messages or a piece of one. If a message is split over two chunks,
    // the first piece waits in unfinished and is joined with the second once the zero byte is
    // found. What follows the last zero byte is kept for the next chunk.
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0)) {
      unfinished.push(chunk.subarray(0, end));
      chunk = chunk.subarray(end + 1);
      const message = unfinished.length === 1 ? unfinished[0] : Buffer.concat(unfinished);
      unfinished.length = 0;
      read(message);
    }
    if (chunk.length > 0) unfinished.push(chunk);
  });
  // An 'error' event without a listener would be thrown by Node. The loss itself is reported
  // elsewhere: launch closes this connection when the process ends, and that rejects the waiting
  // calls.
  input.on('error', () => {});
  output.on('error', () => {});
  function read(bytes) {
    if (UNREAD_EVENTS.some(start => bytes.subarray(0, start.length).equals(start))) return;
    const message = JSON.parse(bytes.toString());
    if (message.id === void 0) {
      const heard = listeners.get(listenerKey(message.sessionId, message.method));
      // The set is copied because a listener may subscribe or unsubscribe while it runs.
      for (const listener of [...(heard ?? [])]) listener(message.params);
      return;
    }
    // The call may be gone already, because its session was dropped or the connection closed. A
    // late reply then finds nothing and is ignored.
    const call = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) call?.reject(new DevtoolsRefusal(message.error.message));
    else call?.resolve(message.result);
  }
  function session(sessionId) {
    return {
      send: (method, ...[params]) =>
        new Promise((resolve2, reject) => {
          if (closed) return reject(closed);
          const id = ++lastId;
          waiting.set(id, { sessionId, resolve: resolve2, reject });
          // For the browser's own session the id is '', which is falsy, so the message carries no
          // sessionId and is meant for the browser itself.
          output.write(`${JSON.stringify({ id, method, params, ...(sessionId && { sessionId }) })}\0`);
        }),
      on(event, listener) {
        const key = listenerKey(sessionId, event);
        const heard = listeners.get(key) ?? /* @__PURE__ */ new Set();
        listeners.set(key, heard.add(listener));
        return () => void heard.delete(listener);
      },
    };
  }
  // Rejects the unanswered calls whose session the given test picks. Entries are deleted before
  // they are rejected, and deleting while walking a Map is well defined.
  function failWaiting(error, concerned) {
    for (const [id, { sessionId, reject }] of waiting) {
      if (!concerned(sessionId)) continue;
      waiting.delete(id);
      reject(error);
    }
  }
  return {
    ...session(''),
    session,
    drop(id) {
      // The space after the id is part of the prefix. Without it, dropping session 'A1' would also
      // take the listeners of 'A12'. The calls still waiting are rejected because a detached
      // session sends no more replies.
      for (const key of listeners.keys()) if (key.startsWith(`${id} `)) listeners.delete(key);
      failWaiting(new Error('The page has gone.'), sessionId => sessionId === id);
    },
    close(error) {
      // The first reason is kept, and a send after the closing rejects with it at once.
      closed ??= error;
      failWaiting(error, () => true);
    },
  };
}
/**
 * An event of the browser itself has no sessionId and gets the same empty first part as a listener
 * registered through session(''), so the two keys meet.
 */
function listenerKey(sessionId, event) {
  return `${sessionId ?? ''} ${event}`;
}

// src/platform/chromium/surfaces.ts
function createPlainSurfaces(browser) {
  // For systems where the windows are not steered through X11. The browser is told to minimise and
  // restore, and the answers come from what was last asked, not from the screen: bounds gives the
  // last placement, isFocused equals shown, and focused is not emitted here.
  return {
    // With no known pointer, a menu is placed relative to its parent window like other dialogs.
    pointer: async () => null,
    async adopt({ browserWindow: windowId, bounds: { x = 80, y = 60, width, height } }) {
      const focused = createSignal();
      let bounds = { x, y, width, height };
      let shown = false;
      function change(windowState) {
        const to = bounds2 => browser.send('Browser.setWindowBounds', { windowId, bounds: bounds2 });
        const { x: left, y: top, width: width2, height: height2 } = bounds;
        void to({ windowState })
          .then(async () => {
            // The position goes in a second call, once the window is back to normal. The protocol
            // does not take a position together with the minimised state, so none is sent when
            // hiding.
            if (windowState === 'normal') await to({ left, top, width: width2, height: height2 });
          })
          .catch(() => {});
      }
      function show() {
        shown = true;
        change('normal');
      }
      return {
        show,
        hide() {
          shown = false;
          change('minimized');
        },
        activate: show,
        restore: show,
        place(to) {
          // A hidden window just remembers its new place, because sending it would also restore
          // the window. The next show applies it.
          bounds = to;
          if (shown) change('normal');
        },
        bounds: () => bounds,
        isMinimized: () => false,
        isFocused: () => shown,
        onFocused: focused.on,
      };
    },
  };
}

// src/platform/chromium/x11-surfaces.ts
import x11 from 'x11';

var CONNECT_MS = 5e3;
var APPEARS_MS = 5e3;
var LOOK_AGAIN_MS = 10;
var REPLACE = 0;
var RAISE = 0;
var ANY_TYPE = 0;
var REVERT_TO_PARENT = 2;
/**
 * X counts the length of a property in 32-bit words, so at most 4096 bytes are read.
 */
var MOST_WORDS = 1024;
var FROM_APPLICATION = 1;
var CLIENT_MESSAGE = 33;
/**
 * Motif hints in the order flags, functions, decorations, input mode, status. The flag 2 says that
 * the decorations field counts, and its 0 asks the window manager for no frame.
 */
var NO_FRAME = [2, 0, 0, 0, 0];
var ATOMS = [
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
];
/**
 * Steers the browser's windows over an X connection of its own, which allows real hiding by
 * unmapping and gives real positions, focus and pointer. The connection is shared by the surfaces:
 * heard leads an event to its window, and windows knows the X window behind a surface, so that a
 * dialog can be tied to its parent. Rejects when the display is not reached in five seconds.
 */
async function createX11Surfaces(browser, display) {
  const { client, root } = await boundedCall(() => connect(display), CONNECT_MS, 'reaching the X display');
  const atoms = await internAtoms(client);
  const heard = /* @__PURE__ */ new Map();
  // Held weakly by surface, so nothing has to be removed here when a window closes.
  const windows = /* @__PURE__ */ new WeakMap();
  const { StructureNotify, PropertyChange, FocusChange, SubstructureNotify, SubstructureRedirect } =
    x11.eventMask;
  // X answers a request about a window that has just gone with an error, and an 'error' event
  // without a listener would be thrown.
  client.on('error', () => {});
  client.on('event', event => heard.get(event.wid)?.(event));
  const property = (window2, name) =>
    new Promise(resolve2 =>
      client.GetProperty(0, window2, name, ANY_TYPE, 0, MOST_WORDS, (error, found) =>
        resolve2(error ? Buffer.alloc(0) : found.data),
      ),
    );
  // A window manager that follows the common desktop conventions sets this property on the root
  // window. activate needs to know: with a manager it asks for the focus, without one it takes it.
  // Looked up once, when the connection is made.
  const managed = (await property(root, atoms._NET_SUPPORTING_WM_CHECK)).length > 0;
  // The DevTools protocol does not give the X id of a window, so the window is found by its title,
  // in which the random mark of its about:blank address appears. The title can be late, so the
  // search is repeated every 10 ms for up to five seconds.
  async function findWindow(mark) {
    for (const end = Date.now() + APPEARS_MS; Date.now() < end; await delay(LOOK_AGAIN_MS)) {
      const found = await titled(root, mark, 2);
      if (found !== null) return found;
    }
    throw new Error('The new window did not appear on the screen.');
  }
  // Looks through one level completely before going deeper. Two levels are needed because a window
  // manager may put a window into a frame, which makes it a grandchild of the root. A window that
  // closes during the search counts as one without children or title.
  async function titled(window2, mark, levels) {
    const children = await new Promise(resolve2 =>
      client.QueryTree(window2, (error, tree) => resolve2(error ? [] : tree.children)),
    );
    const titles = await Promise.all(children.map(child => property(child, atoms._NET_WM_NAME)));
    const at = titles.findIndex(title => title.includes(mark));
    if (at !== -1) return children[at];
    if (levels === 1) return null;
    const below = await Promise.all(children.map(child => titled(child, mark, levels - 1)));
    return below.find(found => found !== null) ?? null;
  }
  return {
    pointer: () =>
      new Promise(resolve2 =>
        client.QueryPointer(root, (error, pointer) =>
          resolve2(error ? null : { x: pointer.rootX, y: pointer.rootY }),
        ),
      ),
    // Takes over a window that the browser has just opened: finds it, unmaps it, marks its kind
    // and its parent, places it, and returns the surface that can show it. The marks are set while
    // the window is unmapped because window managers read them when a window is mapped.
    async adopt({ mark, browserWindow, targetId, bounds: asked, kind = 'window', parent }) {
      const window2 = await findWindow(mark);
      const focused = createSignal();
      let bounds = { x: 0, y: 0, ...asked };
      let hasFocus = false;
      let minimized = false;
      let mapped = false;
      let activateWhenMapped = false;
      // Registered before the events are selected below, so that the first ones find their
      // listener. FocusIn can repeat without a FocusOut between; hasFocus sees to it that just the
      // change is announced. An unmapped window loses its focus flag even when no FocusOut comes.
      heard.set(window2, event => {
        if (event.name === 'DestroyNotify') heard.delete(window2);
        else if (event.name === 'ConfigureNotify') void measure();
        else if (event.name === 'FocusIn' && !hasFocus) {
          hasFocus = true;
          focused.emit();
        } else if (event.name === 'FocusOut') hasFocus = false;
        else if (event.name === 'UnmapNotify') mapped = hasFocus = false;
        else if (event.name === 'MapNotify') {
          mapped = true;
          // Carries out an activation that was asked for before the window was on the screen.
          if (activateWhenMapped) activate();
        } else if (event.name === 'PropertyNotify' && event.atom === atoms._NET_WM_STATE) void readState();
      });
      client.ChangeWindowAttributes(window2, {
        eventMask: StructureNotify | PropertyChange | FocusChange,
      });
      client.UnmapWindow(window2);
      // Inside a window manager's frame, the position told by an event can be relative to that
      // frame. Translating the window's own corner to the root gives its place on the screen. The
      // size is left as last asked.
      async function measure() {
        client.TranslateCoordinates(window2, root, 0, 0, (error, place2) => {
          if (!error) bounds = { ...bounds, x: place2.destX, y: place2.destY };
        });
      }
      async function readState() {
        const states = await property(window2, atoms._NET_WM_STATE);
        minimized = atomsIn(states).includes(atoms._NET_WM_STATE_HIDDEN);
      }
      // A window that is not mapped cannot take the focus, so the wish is kept for MapNotify. This
      // is the usual path when showing: show sends MapWindow and comes here before the server has
      // answered, so mapped is still false.
      function activate() {
        activateWhenMapped = !mapped;
        if (!mapped) return;
        void browser.send('Target.activateTarget', { targetId }).catch(() => {});
        // With a window manager, the message to the root window asks it to raise and focus the
        // window, and the manager may decline. Without one, the window is raised and given the
        // focus directly.
        if (managed) {
          const message = clientMessage(window2, atoms._NET_ACTIVE_WINDOW, FROM_APPLICATION);
          client.SendEvent(root, false, SubstructureNotify | SubstructureRedirect, message);
          return;
        }
        client.ConfigureWindow(window2, { stackMode: RAISE });
        client.SetInputFocus(window2, REVERT_TO_PARENT);
      }
      // The browser opened the window minimised and must be told as well: mapping the X window
      // alone does not change the state that the browser keeps for it.
      function restore() {
        const bounds2 = { windowState: 'normal' };
        void browser
          .send('Browser.setWindowBounds', { windowId: browserWindow, bounds: bounds2 })
          .catch(() => {});
      }
      function place(to) {
        // Fields that are not given keep their last known value, so bounds stays complete after a
        // partial placement.
        bounds = { ...bounds, ...to };
        client.ConfigureWindow(window2, to);
      }
      if (kind !== 'window') {
        client.ChangeProperty(REPLACE, window2, atoms._NET_WM_WINDOW_TYPE, atoms.ATOM, 32, [
          atoms._NET_WM_WINDOW_TYPE_DIALOG,
        ]);
      }
      if (kind === 'menu') {
        const hints = atoms._MOTIF_WM_HINTS;
        client.ChangeProperty(REPLACE, window2, hints, hints, 32, NO_FRAME);
      }
      // Undefined without a parent, and also for a parent that belongs to another browser, since
      // the map is local to this connection. The dialog then stands alone instead of being tied to
      // a window and modal.
      const above = parent && windows.get(parent);
      if (above !== void 0) {
        client.ChangeProperty(REPLACE, window2, atoms.WM_TRANSIENT_FOR, atoms.WINDOW, 32, [above]);
        client.ChangeProperty(REPLACE, window2, atoms._NET_WM_STATE, atoms.ATOM, 32, [
          atoms._NET_WM_STATE_MODAL,
        ]);
      }
      place(asked);
      const surface = {
        show(wanted) {
          client.MapWindow(window2);
          // wanted tells whether to take the focus too; false shows the window and leaves the
          // focus where it is.
          restore();
          if (wanted) activate();
        },
        hide() {
          // Drops an activation that still waits for the window to appear. Otherwise the next
          // showing without focus would take the focus after all.
          activateWhenMapped = false;
          client.UnmapWindow(window2);
        },
        activate,
        restore() {
          restore();
          activate();
        },
        place,
        bounds: () => bounds,
        // A window hidden by unmapping is not called minimised, whatever its last state property
        // said.
        isMinimized: () => mapped && minimized,
        isFocused: () => hasFocus,
        onFocused: focused.on,
      };
      windows.set(surface, window2);
      return surface;
    },
  };
}
function connect(display) {
  return new Promise((resolve2, reject) => {
    const connecting = x11.createClient({ display }, (error, found) => {
      if (error) reject(error);
      else resolve2({ client: found.client, root: found.screen[0].root });
    });
    // A failure can come through the callback or as an 'error' event. The first one settles the
    // promise, and a later one has no effect.
    connecting.on('error', reject);
  });
}
/**
 * Atoms are numbers that the X server hands out for names, so they are asked for once per
 * connection. The false tells the server to create a name that it does not know yet.
 */
async function internAtoms(client) {
  const numbers = ATOMS.map(
    name =>
      new Promise((resolve2, reject) =>
        client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve2([name, atom]))),
      ),
  );
  return Object.fromEntries(await Promise.all(numbers));
}
/**
 * Reads whole 32-bit numbers: 8 bytes give two atoms, and an empty property gives an empty list.
 */
function atomsIn(data) {
  return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
}
/**
 * Lays out an X event of 32 bytes: its code, the format 32 for 32-bit values, two bytes left 0,
 * then the numbers from byte 4 on. For an activation the window stands at 4, the message type at 8
 * and the source at 12. There is room for five values after the type.
 */
function clientMessage(window2, type, ...values) {
  const message = Buffer.alloc(32);
  message.writeUInt8(CLIENT_MESSAGE, 0);
  message.writeUInt8(32, 1);
  for (const [index, value] of [window2, type, ...values].entries()) {
    message.writeUInt32LE(value, 4 + index * 4);
  }
  return message;
}
function delay(ms) {
  return new Promise(resolve2 => setTimeout(resolve2, ms));
}

// src/platform/chromium/browser.ts
var OLDEST_VERSION = 140;
var START_MS = 3e4;
var PROFILE_FREE_MS = 1e4;
var TRY_AGAIN_MS = 250;
var PING_MS = 5e3;
/**
 * With a look every five seconds, a browser is given up about 60 seconds after the question that
 * it left unanswered.
 */
var MOST_MISSED_PINGS = 12;
var END_MS = 5e3;
var WORKER_LOOK_MS = 5;
/**
 * A program given in deps is used as it is; otherwise an installed browser is looked for. The
 * three failures that a person can do something about, none installed, not started and too old,
 * are thrown as PlatformUnavailable with a full sentence.
 */
async function startBrowser(deps) {
  const { appName, platform, env } = deps;
  const program = deps.program ?? (await findBrowser(platform, env));
  if (!program) {
    throw new PlatformUnavailable(
      `${appName} shows its windows with Chromium, Google Chrome or Microsoft Edge, and none of them is installed.`,
    );
  }
  const { child, connection, version, userAgent } = await launch(program, deps);
  const major = Number(/\/(\d+)/.exec(version)?.[1] ?? 0);
  if (major < OLDEST_VERSION) {
    child.kill('SIGKILL');
    throw new PlatformUnavailable(
      `${appName} needs version ${OLDEST_VERSION} or later of the browser that shows its windows, and ${program} is version ${major}. Please update it.`,
    );
  }
  return createBrowser({ child, connection, userAgent }, deps);
}
/**
 * Starts the browser and counts it as started once it has answered its first question. An attempt
 * can be repeated for up to ten seconds, every 250 ms, but just in the case tested below.
 */
async function launch(program, deps) {
  const { appName } = deps;
  for (const end = Date.now() + PROFILE_FREE_MS; ; await delay2(TRY_AGAIN_MS)) {
    const child = spawn(program, browserArguments(deps), {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      // A group of its own: Ctrl+C in a terminal reaches only the app, which then quits in order.
      detached: deps.platform !== 'win32',
      env: deps.env,
    });
    // The names are seen from the browser: it reads commands from descriptor 3 and writes to 4.
    // The connection therefore gets them crossed, reading from output and writing to input.
    const [, , , input, output] = child.stdio;
    const connection = createDevtoolsConnection(output, input);
    // A program that cannot be started gives 'error', one that ends gives 'exit'. Both close the
    // connection, so the open question below is rejected at once rather than after thirty seconds.
    const ended = new Promise(resolve2 => {
      child.once('error', error => resolve2(error.message));
      child.once('exit', (code, signal) => resolve2(signal ?? `code ${code}`));
    });
    void ended.then(how => connection.close(new Error(`The browser ended (${how}).`)));
    try {
      const { product, userAgent } = await boundedCall(
        () => connection.send('Browser.getVersion'),
        START_MS,
        'starting the browser',
      );
      return { child, connection, version: product, userAgent };
    } catch (error) {
      child.kill('SIGKILL');
      deps.log(`[desktop] browser start failed: ${error}`);
      // Chromium ends with code 0 without serving when another process still uses the profile
      // folder and takes over the request. That passes when the other one ends, so it is tried
      // again. A timeout leaves exitCode null and, like another exit code, is final.
      if (child.exitCode === 0 && Date.now() < end) continue;
      throw new PlatformUnavailable(
        `The browser that shows the windows of ${appName} did not start (${program}).`,
      );
    }
  }
}
/**
 * The browser starts without a window; windows are opened later through the extension. Chromium
 * refuses to run its sandbox as root, which is why asRoot turns it off.
 */
function browserArguments({ platform, env, asRoot, profileFolder, hardwareAcceleration, appName }) {
  return [
    '--remote-debugging-pipe',
    // Only over the pipe: lets the app load its own extension.
    '--enable-unsafe-extension-debugging',
    `--user-data-dir=${profileFolder}`,
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-crash-reporter',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-sync',
    '--disable-features=Translate,MediaRouter,OptimizationHints',
    '--hide-crash-restore-bubble',
    // Hidden windows run on.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    ...(platform === 'linux' ? [`--class=${appName}`] : []),
    ...(usesX11(platform, env) ? ['--ozone-platform=x11'] : []),
    ...(hardwareAcceleration ? [] : ['--disable-gpu']),
    ...(asRoot ? ['--no-sandbox'] : []),
  ];
}
/**
 * Decides both the browser's flag and the kind of surfaces. The two must agree: X11 surfaces could
 * not find the windows of a browser that draws on another display system.
 */
function usesX11(platform, env) {
  return platform === 'linux' && Boolean(env.DISPLAY);
}
/**
 * Ends the browser when the app dies, however that happens. The small shell blocks in read on a
 * pipe to which nothing is written; the system closes the pipe with the app, read returns, and the
 * browser gets TERM and three seconds later its process group KILL. The minus sign means the
 * group, which exists because the browser was started detached.
 */
function endWithApp(child, platform) {
  if (platform === 'win32' || child.pid === void 0) return;
  const script = 'read -r _; kill -TERM "$1"; sleep 3; kill -KILL "-$1"';
  const watcher = spawn('/bin/sh', ['-c', script, 'sh', String(child.pid)], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  watcher.on('error', () => {});
  // When the browser ends first, the watcher has to go too. Its process number could otherwise
  // belong to another process by the time it is used.
  child.once('exit', () => watcher.kill('SIGKILL'));
}
/**
 * Builds on the started process what the shell works with. The order matters: the target listeners
 * come first, then discovery and attaching, then the extension whose service worker runs the
 * chrome calls behind evaluate. New targets are held at their start, so a page runs nothing before
 * it has been recognised or refused.
 */
async function createBrowser(
  { child, connection, userAgent },
  { appName, platform, env, extensionFolder, log },
) {
  const told = createSignal();
  const pageClosed = createSignal();
  const pageCrashed = createSignal();
  const lost = createSignal();
  // The openWindow calls still waiting for their page, found by the random mark in the page's
  // address.
  const opening = /* @__PURE__ */ new Map();
  // Needed because the detaching event names the session, while the windows are known by target.
  const sessions = /* @__PURE__ */ new Map();
  let worker;
  let workerAttached = () => {};
  let workerId = '';
  // Set as soon as the end is wanted or has been reported. From then on the exit of the process is
  // no loss.
  let ending = false;
  endWithApp(child, platform);
  const exited = new Promise(resolve2 => child.once('exit', () => resolve2()));
  void exited.then(() => lose(`The browser that shows the windows of ${appName} ended unexpectedly.`));
  const watch = watchForHang(connection, () => {
    lose(`The browser that shows the windows of ${appName} stopped responding.`);
    kill();
  });
  // Reports once. After a hang the process is killed and its exit comes here as well, but ending
  // is set by then.
  function lose(sentence) {
    clearInterval(watch);
    if (ending) return;
    ending = true;
    lost.emit(sentence);
  }
  function kill() {
    ending = true;
    child.kill('SIGKILL');
  }
  // Three cases: the extension's worker, a page that an openWindow call waits for, and the rest,
  // which is closed. A page without a mark looks up '' and finds nothing, so it falls under the
  // rest.
  connection.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const { type, url, targetId } = targetInfo;
    sessions.set(sessionId, targetId);
    const mark = url.split('#')[1] ?? '';
    const opened = opening.get(mark);
    if (type === 'service_worker' && url.startsWith('chrome-extension:'))
      attachWorker(sessionId).catch(() => {});
    else if (opened) opened({ sessionId, targetId });
    else refuseTarget(sessionId, targetId).catch(() => {});
  });
  // Dropping the session rejects its unanswered calls. A closed page is then announced by its
  // target; the worker's session is left out, as it is no page. The target of a refused page is
  // announced too, but no window knows it.
  connection.on('Target.detachedFromTarget', ({ sessionId }) => {
    const targetId = sessions.get(sessionId);
    sessions.delete(sessionId);
    connection.drop(sessionId);
    if (targetId && sessionId !== workerId) pageClosed.emit(targetId);
  });
  connection.on('Target.targetCrashed', ({ targetId, status, errorCode: errorCode2 }) =>
    pageCrashed.emit({ targetId, status, code: errorCode2 }),
  );
  const loadExtension = () => connection.send('Extensions.loadUnpacked', { path: extensionFolder });
  async function attachWorker(sessionId) {
    workerId = sessionId;
    const session = connection.session(sessionId);
    session.on('Runtime.bindingCalled', ({ payload }) => told.emit(payload));
    // The order matters after a crash: the promise is renewed before the extension is loaded
    // again, so calls to evaluate made meanwhile wait for the new worker and do not go to the dead
    // one.
    session.on('Inspector.targetCrashed', () => {
      awaitWorker();
      void loadExtension().catch(error =>
        log(`[desktop] the browser's helper did not start again: ${error}`),
      );
    });
    await Promise.all([
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: 'tellApp' }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
    // The extension's functions can be missing for a moment after the worker starts, so it is
    // asked every 5 ms until chrome.windows is there. Just then is the worker handed to those who
    // wait.
    const expression = `typeof chrome === 'object' && typeof chrome.windows === 'object'`;
    while (!(await session.send('Runtime.evaluate', { expression })).result.value)
      await delay2(WORKER_LOOK_MS);
    workerAttached(session);
  }
  // Replaces both the promise and its resolver, so it has to run before an extension is loaded,
  // not after.
  function awaitWorker() {
    worker = new Promise(resolve2 => {
      workerAttached = resolve2;
    });
  }
  // The pattern pauses the page's requests, and nobody continues them, so the page loads nothing
  // in the moment between its release and its closing. The protection is set up before the page is
  // released.
  async function refuseTarget(sessionId, targetId) {
    const session = connection.session(sessionId);
    await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
    session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    await connection.send('Target.closeTarget', { targetId });
  }
  // Runs an expression in the extension's worker and waits for the promise that it gives. The
  // result is copied as JSON, so functions and objects with state do not come through. An
  // exception in the worker is thrown here with its description.
  async function evaluate(expression) {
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
  awaitWorker();
  const filter = [{ type: 'page' }, { type: 'service_worker' }];
  await connection.send('Target.setDiscoverTargets', { discover: true });
  // flatten sends the messages of the sessions over this one connection, marked with a sessionId,
  // on which the connection's routing relies. The filter leaves out kinds of targets that are
  // neither pages nor service workers.
  await connection.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter,
  });
  await loadExtension();
  const surfaces = await chooseSurfaces(connection, usesX11(platform, env) ? env.DISPLAY : null, log);
  return {
    connection,
    userAgent,
    evaluate,
    onTold: told.on,
    pointer: surfaces.pointer,
    // The window is created by the extension, and its page is then recognised by the mark when it
    // attaches. The order is: register the mark, create, wait for the page, find the browser's
    // window, hand it to the surfaces. The request's bounds, kind and parent go through to adopt.
    async openWindow(request) {
      const mark = randomBytes(16).toString('hex');
      const attached = new Promise(resolve2 => opening.set(mark, resolve2));
      // Opened minimised, so that it does not flash up before its surface has taken it over.
      const window2 = { type: 'popup', url: `about:blank#${mark}`, state: 'minimized' };
      try {
        const refused = evaluate(`chrome.windows.create(${JSON.stringify(window2)}).then(() => null)`);
        // Both ways can end the wait. When the creation succeeds, this goes on waiting for the
        // page; when it fails, its rejection wins, since no page would come.
        const { sessionId, targetId } = await Promise.race([attached, refused.then(() => attached)]);
        const { windowId } = await connection.send('Browser.getWindowForTarget', { targetId });
        const surface = await surfaces.adopt({ mark, browserWindow: windowId, targetId, ...request });
        return { session: connection.session(sessionId), targetId, surface };
      } finally {
        // Without this, a failed opening would leave its entry behind. A page that attaches with
        // this mark later is refused.
        opening.delete(mark);
      }
    },
    onPageClosed: pageClosed.on,
    onPageCrashed: pageCrashed.on,
    onLost: lost.on,
    // Resolves to true when the browser ended by itself and to false when it had to be killed. The
    // caller needs the difference: the cookie journal is removed after an orderly end, since just
    // then the browser's own store is complete.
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
async function chooseSurfaces(connection, display, log) {
  if (!display) return createPlainSurfaces(connection);
  // A display that cannot be used is no reason to fail: the windows are then minimised rather than
  // hidden.
  try {
    return await createX11Surfaces(connection, display);
  } catch (error) {
    log(`[desktop] windows are minimised instead of hidden: ${error}`);
    return createPlainSurfaces(connection);
  }
}
/**
 * Keeps one question open at a time. While it is open, ticks are counted as missed; an answer
 * resets the count at the next tick. An error is an answer too, since it shows that the browser
 * runs.
 */
function watchForHang(connection, onHang) {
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
function delay2(ms) {
  return new Promise(resolve2 => setTimeout(resolve2, ms));
}

// src/foundation/files/atomic-write.ts
import { constants as constants3 } from 'node:fs';
// src/platform/chromium/cookie-journal.ts
import { link, lstat, open, readFile, rename, rm, rm as rm2, stat } from 'node:fs/promises';
import { dirname as dirname2 } from 'node:path';

// src/foundation/text/value-guards.ts
function errorCode(failure) {
  const code = failure instanceof Error && 'code' in failure ? failure.code : void 0;
  return typeof code === 'string' ? code : void 0;
}

// src/foundation/async/retry-with-backoff.ts
function retryBackoffMs(failure, options) {
  // Doubles with each failure between floor and ceiling. With base 10 and ceiling 100, the
  // failures 0 to 4 give 10, 20, 40, 80 and 100 ms. jitter adds a random part of up to the wait
  // itself, so 100 becomes something from 100 to under 200.
  const { baseMs, ceilingMs, floorMs = 0, jitter = false } = options;
  const wait = Math.max(floorMs, Math.min(ceilingMs, baseMs * 2 ** failure));
  return jitter ? wait + Math.random() * wait : wait;
}
/**
 * Rejects with the signal's reason when it is aborted, before or during the wait. A wait of 0 or
 * less resolves without a timer.
 */
function abortableDelay(ms, signal) {
  return new Promise((resolve2, reject) => {
    if (signal?.aborted) return reject(abortReason(signal));
    let timer;
    const abort = () => {
      clearTimeout(timer);
      reject(abortReason(signal));
    };
    // Waits beyond the timer limit are made in steps: each runs for at most MAX_TIMER_MS and the
    // rest is carried on.
    const waitFor = left => {
      if (left > 0) {
        const step = Math.min(left, MAX_TIMER_MS);
        timer = setTimeout(() => waitFor(left - step), step);
        return;
      }
      // A signal can outlive many waits; without this they would leave their listeners on it.
      signal?.removeEventListener('abort', abort);
      resolve2();
    };
    signal?.addEventListener('abort', abort, { once: true });
    waitFor(ms);
  });
}
/**
 * Callers can count on an Error. A reason of another type is replaced by one with the name
 * AbortError.
 */
function abortReason(signal) {
  const reason = signal?.reason;
  return reason instanceof Error ? reason : Object.assign(new Error('Aborted'), { name: 'AbortError' });
}

// src/foundation/paths/file-probes.ts
import { constants as constants2, statSync } from 'node:fs';

// src/foundation/paths/path-keys.ts
import path from 'node:path';

var keyOn = rules => place => {
  const absolute = rules.resolve(place);
  return rules.sep === '\\' ? absolute.toLowerCase() : absolute;
};
var isSamePathOn = rules => {
  const key = keyOn(rules);
  return (a, b) => key(a) === key(b);
};
var isWithinOn = rules => {
  const key = keyOn(rules);
  return (root, candidate) => isKeyWithin(rules, key(root), key(candidate));
};
var pathKey = keyOn(path);
var isSamePath = isSamePathOn(path);
var isWithin = isWithinOn(path);
var pathsOverlap = overlap(isWithin);
function overlap(within) {
  return (a, b) => within(a, b) || within(b, a);
}
function isKeyWithin(rules, root, candidate) {
  if (!candidate.startsWith(root)) return false;
  return candidate.length === root.length || root.endsWith(rules.sep) || candidate[root.length] === rules.sep;
}

// src/foundation/paths/file-probes.ts
var READ_NONBLOCKING = constants2.O_RDONLY | (constants2.O_NONBLOCK ?? 0);

// src/foundation/files/rename-refusals.ts
var RENAME_REFUSALS = ['EPERM', 'EACCES', 'EBUSY'];
var RENAME_BACKOFF = { baseMs: 10, ceilingMs: 100 };
/**
 * Windows refuses to rename over a file while another program has it open, which often passes
 * soon. On other systems the same codes stand for a lasting refusal, so waiting would not help.
 */
function mayPassSoon(failure, platform) {
  return platform === 'win32' && RENAME_REFUSALS.includes(errorCode(failure) ?? '');
}
function renameWaitMs(attempt) {
  return retryBackoffMs(attempt, RENAME_BACKOFF);
}

// src/foundation/files/temp-names.ts
import { dirname, join as join2 } from 'node:path';

// src/foundation/text/random-hex.ts
function randomHex(bytes = 32) {
  const drawn = crypto.getRandomValues(new Uint8Array(bytes));
  return Array.from(drawn, byte => byte.toString(16).padStart(2, '0')).join('');
}

// src/foundation/files/temp-names.ts
var TEMP_PREFIX = '.larkpin-';
var TEMP_BYTES = 8;
var TEMP_SUFFIX = '.tmp';
/**
 * The temporary file lies in the target's own folder, hence in the same file system, where a
 * rename can replace the target in one step. For /d/a the name is /d/.larkpin- followed by sixteen
 * hex digits and .tmp.
 */
function tempBeside(target) {
  return join2(dirname(target), TEMP_PREFIX + randomHex(TEMP_BYTES) + TEMP_SUFFIX);
}

// src/foundation/files/atomic-write.ts
var RENAME_ATTEMPTS = 600;
var thisSystem = { platform: process.platform, rename };
/**
 * Writes the data to a new file, flushes it, and renames it over the target, so that a reader or a
 * crash meets the old content or the new one, but no half. commit, when given, runs before each
 * attempt to rename and can call it off by throwing. On failure the temporary file is removed and
 * the error is passed on.
 */
async function replaceAtomically(target, data, commit, system = thisSystem) {
  const temp = tempBeside(target);
  const oldMode = await permissionsOf(target);
  // 438 is octal 666. An old mode of 755 is first opened as 644, and the chmod below then sets it
  // in full, since the process's umask can take bits away from a mode given to open. 'wx' fails
  // rather than write into a file that exists.
  const handle = await open(temp, 'wx', (oldMode ?? 438) & 438);
  try {
    await complete(handle, async () => {
      await handle.writeFile(data);
      if (oldMode !== null) await handle.chmod(oldMode);
    });
    await renameOver(temp, target, commit, system);
  } catch (failure) {
    await removeOwn(temp);
    throw failure;
  }
  // The new name is an entry in the folder, which has to be flushed as well to survive a power
  // cut.
  await flushFolder(target);
}
async function renameOver(temp, target, commit, system = thisSystem) {
  // At most 600 attempts, with waits that rise from 10 to 100 ms: about a minute in total before
  // the refusal is passed on.
  for (let attempt = 0; ; attempt++) {
    await commit?.();
    try {
      return await system.rename(temp, target);
    } catch (failure) {
      const last = attempt + 1 >= RENAME_ATTEMPTS;
      // Waiting is worthwhile when the refusal can pass and the target is a file or absent. A
      // folder in its place would still be there after the last attempt.
      if (last || !mayPassSoon(failure, system.platform) || !(await isFileOrAbsent(target))) throw failure;
    }
    await abortableDelay(renameWaitMs(attempt));
  }
}
/**
 * Answers false rather than throw, so that the failure that led here is the one the caller sees.
 */
async function removeOwn(file) {
  try {
    await rm(file, { force: true });
  } catch {
    return false;
  }
  await flushFolder(file);
  return true;
}
/**
 * Done as well as the system allows: Windows does not open folders this way, and a file system may
 * refuse to sync one. The file itself is in place by then, so errors are dropped.
 */
async function flushFolder(path2) {
  if (process.platform === 'win32') return;
  try {
    const folder = await open(dirname2(path2), constants3.O_RDONLY);
    await folder.sync().finally(() => folder.close());
  } catch {}
}
/**
 * The sync comes before the closing and so before the rename; otherwise a crash could leave the
 * new name on content that was not written yet. After a failure the handle is still closed, and
 * the first error is the one thrown.
 */
async function complete(handle, write) {
  try {
    await write();
    await handle.sync();
  } catch (failure) {
    await handle.close().catch(() => {});
    throw failure;
  }
  await handle.close();
}
/**
 * 511 is octal 777 and cuts the file type from the mode. null stands for a target that is missing,
 * unreadable or no regular file; the new file then gets the usual mode for new files.
 */
async function permissionsOf(target) {
  const there = await stat(target).catch(() => null);
  return there?.isFile() ? there.mode & 511 : null;
}
async function isFileOrAbsent(target) {
  try {
    return (await stat(target)).isFile();
  } catch (failure) {
    return errorCode(failure) === 'ENOENT';
  }
}

// src/platform/chromium/cookie-journal.ts
var WRITE_AFTER_MS = 500;
/**
 * Keeps a sealed copy of the lasting cookies next to the browser's own store, for the case that
 * the browser ends before it has saved the latest ones. Such a file found at the start means that
 * the last run did not end in order. The calls come in this order: restore, follow, and at the end
 * close.
 */
function createCookieJournal({ file, jar, sealing, log }) {
  let timer = null;
  let writing = Promise.resolve();
  function write() {
    if (timer) clearTimeout(timer);
    timer = null;
    // Writes run one behind the other, whether or not the one before failed. Each reads the
    // cookies when its turn comes, so the last write holds the newest state. A waiting timer is
    // cancelled above, as this write covers its changes.
    const written = writing.catch(() => {}).then(record);
    writing = written;
    return written;
  }
  async function record() {
    // Outside the try on purpose of the result: when a dead browser no longer answers, this throws
    // and the copy written last stays on the disk for the next start.
    const cookies = await jar.lasting();
    try {
      if (!sealing.available()) throw new Error('There is no keychain to seal the cookies under.');
      await replaceAtomically(file, sealing.seal(JSON.stringify(cookies)));
    } catch (error) {
      // No copy is better than an outdated one: restoring from it would remove newer cookies and
      // bring back older ones. The error still reaches whoever asked for the write.
      await rm2(file, { force: true });
      throw error;
    }
  }
  async function readBack() {
    try {
      return JSON.parse(sealing.unseal(await readFile(file)));
    } catch (error) {
      // No file is the ordinary case after an orderly end. Other failures are logged and then
      // treated the same, so the app starts without the copy.
      if (error.code !== 'ENOENT') {
        log(`[desktop] the cookies of the last run cannot be read: ${error}`);
      }
      return null;
    }
  }
  return {
    /** Before the first page: gives the browser's store what a crash took from it. */
    async restore() {
      const kept = await readBack();
      if (!kept) return;
      const keys = new Set(kept.map(keyOf));
      // Cookies that the store has and the copy lacks were removed in the last run without the
      // store having saved it. They are removed again, so that a sign-out is not undone.
      const over = (await jar.lasting()).filter(cookie => !keys.has(keyOf(cookie)));
      // Cookie expiry is counted in seconds, Date.now in milliseconds. Expired cookies are not set
      // again.
      const now = Date.now() / 1e3;
      const valid = kept.filter(({ expirationDate }) => expirationDate === void 0 || expirationDate > now);
      // allSettled lets the rest go on when the browser refuses one cookie; the refusals are
      // counted for the log.
      const steps = await Promise.allSettled([...over.map(jar.remove), ...valid.map(jar.set)]);
      const failed = steps.filter(({ status }) => status === 'rejected').length;
      log(`[desktop] cookies of a run that ended early restored: ${valid.length}, failed: ${failed}`);
    },
    follow() {
      jar.onChanged(cookie => {
        if (cookie.session) return;
        // The first change starts the timer and those of the next 500 ms join it. Because a
        // running timer is not restarted, a steady stream of changes cannot put the write off.
        // Session cookies end with the run and are left out above.
        timer ??= setTimeout(() => void write().catch(() => {}), WRITE_AFTER_MS);
      });
    },
    flush: write,
    /** The browser has ended in order: its own store is complete. */
    async close() {
      if (timer) clearTimeout(timer);
      // A write still under way could create the file again after its removal, so it is waited
      // for.
      await writing.catch(() => {});
      await rm2(file, { force: true });
    },
  };
}
function keyOf({ url, name, domain }) {
  const { hostname, pathname } = new URL(url);
  return [domain ?? hostname, pathname, name].join('\n');
}

// src/platform/chromium/cookies.ts
var CAUSES = {
  explicit: 'explicit',
  overwrite: 'overwrite',
  expired: 'expired',
  evicted: 'evicted',
  expired_overwrite: 'expired-overwrite',
};
function createCookieJar(browser) {
  const changed = createSignal();
  // The details go into the expression as JSON text. Being async, this turns the throw of
  // browser() when no browser runs into a rejection.
  async function call(method, details) {
    return browser().evaluate(`chrome.cookies.${method}(${JSON.stringify(details)})`);
  }
  return {
    onChanged: changed.on,
    follow({ onTold }) {
      onTold(text => {
        const { cookie, cause, removed } = JSON.parse(text);
        // A cause that the table does not know is passed on as 'explicit'.
        changed.emit(withoutStore(cookie), CAUSES[cause] ?? 'explicit', removed);
      });
    },
    async ofUrl(url) {
      return (await call('getAll', { url })).map(withoutStore);
    },
    /** All that outlive the browser's run, as they can be set again. */
    async lasting() {
      const all = await call('getAll', {});
      return all.filter(cookie => !cookie.session).map(detailsOf);
    },
    /** Rejects for a cookie that the browser does not take. An expired one removes what it names. */
    set: details => call('set', details),
    remove: ({ url, name }) => call('remove', { url, name }),
  };
}
function withoutStore({ hostOnly: _, storeId: __, ...cookie }) {
  return cookie;
}
function detailsOf({ hostOnly, session: _, storeId: __, domain, ...cookie }) {
  const scheme = cookie.secure ? 'https' : 'http';
  return {
    ...cookie,
    url: `${scheme}://${domain.replace(/^\./, '')}${cookie.path}`,
    ...(hostOnly ? {} : { domain }),
  };
}

// src/platform/chromium/dialogs.ts
import { spawn as spawn3 } from 'node:child_process';
import { once } from 'node:events';

// src/platform/chromium/dialog-window.ts
var STYLE = `
  :root { color-scheme: light dark; font: 14px/1.45 system-ui, sans-serif; }
  * { box-sizing: border-box; }
  body { margin: 0; background: Canvas; color: CanvasText; overflow: hidden; user-select: none; }
  main { display: flex; flex-direction: column; gap: 12px; padding: 18px; }
  h1 { margin: 0; max-height: 160px; overflow: auto; font-size: 15px; white-space: pre-wrap; overflow-wrap: anywhere; }
  .detail { margin: 0; overflow: auto; max-height: 380px; white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
  .buttons { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; }
  button { font: inherit; padding: 6px 16px; border-radius: 6px; border: 1px solid GrayText; background: ButtonFace; color: ButtonText; }
  button.default { background: AccentColor; color: AccentColorText; border-color: AccentColor; }
  button:focus-visible { outline: 2px solid AccentColor; outline-offset: 2px; }
  .list { flex: none; height: 320px; overflow: auto; border: 1px solid GrayText; border-radius: 6px; }
  .list div { padding: 4px 10px; white-space: nowrap; overflow: hidden; text-overflow: ellipsis; }
  .list .chosen, .menu button:is(:hover, :focus) { background: AccentColor; color: AccentColorText; }
  .row { display: flex; gap: 8px; } .row input { flex: 1; font: inherit; padding: 5px 8px; }
  .menu { gap: 0; padding: 4px; border: 1px solid GrayText; }
  .menu button { display: block; width: 100%; border: 0; padding: 5px 12px; background: none; text-align: left; outline: 0; }
  .menu button:disabled { color: GrayText; } .menu hr { width: 100%; margin: 4px 0; border: 0; border-top: 1px solid GrayText; }
`;
/**
 * Opens a window, runs script in it and resolves to the answer, or to null when the window closes
 * without one. The script is sent as the source text of its function, so it can use its parameters
 * and the page's globals but no variable of this module. Options and answers cross as JSON.
 * respond, when given, answers the script's questions on this side.
 */
async function showDialog(browser, { title, width, script, options, respond, parent, isMenu = false }) {
  const { session, targetId, surface } = await browser.openWindow({
    bounds: { width, height: 200 },
    parent,
    kind: isMenu ? 'menu' : 'dialog',
  });
  return new Promise((resolve2, reject) => {
    const end = browser.onPageClosed(closed => closed === targetId && finish(null));
    // Can run twice, for an answer and for the closing that follows it. The promise keeps its
    // first value, and closing a page that has gone is ignored.
    function finish(value) {
      end();
      resolve2(value);
      browser.connection.send('Target.closeTarget', { targetId }).catch(() => {});
    }
    // Runs when the page has told its real height; until then the window stays hidden at a
    // provisional 200. Without a parent the whole screen takes its place.
    async function show(screen2, { height }) {
      const around = parent?.bounds() ?? { x: 0, y: 0, ...screen2 };
      const pointer = isMenu ? await browser.pointer() : null;
      // Centred across and a third of the free space down. A parent at x 100 with width 800 and a
      // box of 460 give 100 + 170 = 270. A menu takes the pointer's position instead when it is
      // known.
      const x = pointer?.x ?? around.x + (around.width - width) / 2;
      const y = pointer?.y ?? around.y + (around.height - height) / 3;
      // Keeps the window on the screen: with a room of 1920 and a width of 460, x is at most 1460.
      // A window larger than the screen starts at 0.
      const inside = (at, size, room) => Math.max(0, Math.round(Math.min(at, room - size)));
      surface.place({
        x: inside(x, width, screen2.width),
        y: inside(y, height, screen2.height),
        width,
        height,
      });
      surface.show(true);
    }
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const told = JSON.parse(payload);
      if (told[0] === 'answer') finish(told[1]);
      else if (told[0] === 'size') void show(told[1], told[2]);
      else {
        // The id leads the answer back to the right question, as several can be open at once.
        // undefined has no JSON form and is sent as null. The page may have closed meanwhile, so a
        // failed sending is ignored.
        const [, id, question] = told;
        void respond?.(question).then(answer => {
          const expression2 = `dialogAnswers[${id}](${JSON.stringify(answer ?? null)})`;
          return session.send('Runtime.evaluate', { expression: expression2 }).catch(() => {});
        });
      }
    });
    const expression = `(${runDialog})(${JSON.stringify({ title, style: STYLE, isMenu })}, ${script}, ${JSON.stringify(options)})`;
    // The binding is requested before the page is released and the script runs, because the script
    // tells its size through tellApp straight away.
    Promise.all([
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: 'tellApp' }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ])
      .then(() => session.send('Runtime.evaluate', { expression }))
      .then(({ exceptionDetails }) => {
        if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
      })
      .catch(error => {
        finish(null);
        reject(error);
      });
  });
}
/**
 * Runs inside the dialog's page. It puts the title and style in place, hands the script its tools
 * make, answer and ask, and measures the result afterwards, so the script must have built its main
 * element when it returns.
 */
function runDialog({ title, style, isMenu }, script, options) {
  const globals = globalThis;
  const tell = (...told) => globals.tellApp(JSON.stringify(told));
  let lastQuestion = 0;
  globals.dialogAnswers = {};
  const make = (tag, attributes, ...children) => {
    // The attributes are set as properties, and append turns strings into text nodes. Labels and
    // messages from callers are thus shown as they are and do not become markup.
    const element = Object.assign(document.createElement(tag), attributes);
    element.append(...children);
    return element;
  };
  document.title = title;
  document.head.append(make('style', {}, style));
  script(options, {
    make,
    answer: value => tell('answer', value),
    ask: question =>
      new Promise(resolve2 => {
        const id = ++lastQuestion;
        // Registered before the question is told, so the answer finds its resolver.
        globals.dialogAnswers[id] = resolve2;
        tell('ask', id, question);
      }),
  });
  // A menu closes when it loses the focus for more than 200 ms; a focus that is back by then keeps
  // it open.
  const closeWithoutFocus = () => document.hasFocus() || tell('answer', null);
  if (isMenu) addEventListener('blur', () => setTimeout(closeWithoutFocus, 200));
  addEventListener('contextmenu', event => event.preventDefault());
  const { width, height } = document.querySelector('main').getBoundingClientRect();
  // The height is rounded up, so that a fraction of a pixel does not cut off the last line.
  tell(
    'size',
    { width: screen.availWidth, height: screen.availHeight },
    { width, height: Math.ceil(height) },
  );
}

// src/platform/chromium/file-picker.ts
import { readdir, stat as stat2 } from 'node:fs/promises';
import { basename, dirname as dirname3, join as join3, resolve } from 'node:path';

/**
 * Relative paths start from home. With home /h, 'notes.txt' gives the folder /h and the name
 * notes.txt; the path of an existing folder gives that folder and no name. When the parent folder
 * is missing too, the picker starts at home and keeps the name.
 */
async function pickerStart(defaultPath, home) {
  const path2 = resolve(home, defaultPath ?? '.');
  if (await isFolder(path2)) return { folder: path2, name: '' };
  const folder = dirname3(path2);
  return (await isFolder(folder))
    ? { folder, name: basename(path2) }
    : { folder: home, name: basename(path2) };
}
/**
 * Does for the picker's page the file system work that the page cannot do. A check gives 'folder',
 * 'file' or '' for nothing there; a list gives the folder's entries. A folder that cannot be read
 * is reported in error, with no entries, so the dialog stays usable.
 */
async function answerPicker(question, { kind, filters }) {
  const asked = question;
  if ('check' in asked)
    return (await isFolder(asked.check)) ? 'folder' : (await exists(asked.check)) ? 'file' : '';
  const folder = resolve(asked.list);
  const listing = { folder, parent: dirname3(folder), entries: [], error: '' };
  try {
    const found = await readdir(folder, { withFileTypes: true });
    const extensions = (filters ?? []).flatMap(filter => filter.extensions);
    // Without filters, or with '*', each name fits. Names are compared in lower case, so A.PNG
    // fits the extension png.
    const fits = name =>
      extensions.length === 0 ||
      extensions.some(extension => extension === '*' || name.toLowerCase().endsWith(`.${extension}`));
    const visible = found.filter(({ name }) => !name.startsWith('.'));
    const entries = await Promise.all(
      visible.map(async entry => ({
        name: entry.name,
        isFolder:
          entry.isDirectory() || (entry.isSymbolicLink() && (await isFolder(join3(folder, entry.name)))),
      })),
    );
    // Folders are kept whatever the kind and filter, since they are the way to other places; files
    // are left out when a folder is wanted. Folders come first, then names in local order. A link
    // to a folder counts as a folder.
    listing.entries = entries
      .filter(({ name, isFolder: isFolder2 }) => isFolder2 || (kind !== 'folder' && fits(name)))
      .sort(
        (one, other) => Number(other.isFolder) - Number(one.isFolder) || one.name.localeCompare(other.name),
      );
  } catch {
    listing.error = 'This folder cannot be opened.';
  }
  return listing;
}
async function isFolder(path2) {
  return stat2(path2).then(
    found => found.isDirectory(),
    () => false,
  );
}
async function exists(path2) {
  return stat2(path2).then(
    () => true,
    () => false,
  );
}
/**
 * Runs in the dialog's page and answers a list of paths, or null for a cancel. folder is the place
 * shown, chosen the picked rows, and overwrite the path whose replacement was warned about. It
 * knows the disk through ask alone.
 */
function runFilePicker({ kind, folder, name, button, many }, desk) {
  const { make, ask, answer } = desk;
  const place = make('input', { spellcheck: false, ariaLabel: 'Folder' });
  const up = make('button', { onclick: () => open2(parent) }, 'Up');
  const list = make('div', { className: 'list', tabIndex: 0 });
  const fileName = make('input', {
    value: name,
    spellcheck: false,
    ariaLabel: 'File name',
  });
  const confirm = make('button', { className: 'default', onclick: accept }, button);
  const cancel = make('button', { onclick: () => answer(null) }, 'Cancel');
  const note = make('div', {});
  const buttons = make('div', { className: 'buttons' }, cancel, confirm);
  const rows = [make('div', { className: 'row' }, up, place), list];
  if (kind === 'save') rows.push(make('div', { className: 'row' }, fileName));
  document.body.append(make('main', {}, ...rows, note, buttons));
  // Until the first listing has arrived, Up leads to the starting folder itself.
  let parent = folder;
  let chosen = [];
  let overwrite = '';
  async function open2(to) {
    const listing = await ask({ list: to });
    parent = listing.parent;
    folder = listing.folder;
    place.value = folder;
    note.textContent = listing.error;
    // The rows are about to be replaced, so a choice made among the old ones must not survive.
    chosen = [];
    list.replaceChildren(
      ...listing.entries.map(({ name: name2, isFolder: isFolder2 }) => {
        const path2 = pathIn(folder, name2);
        return make(
          'div',
          {
            onclick: event => choose(event, path2, name2, isFolder2),
            ondblclick: () => (isFolder2 ? open2(path2) : accept()),
          },
          isFolder2 ? `${name2}/` : name2,
        );
      }),
    );
  }
  // The page has no path module, so the separator is told from the folder: a backslash in it means
  // Windows. The root '/' already ends in its separator and gives '/a', not '//a'.
  function pathIn(folder2, name2) {
    const separator = folder2.includes('\\') ? '\\' : '/';
    return folder2.endsWith(separator) ? folder2 + name2 : folder2 + separator + name2;
  }
  // When saving, a click on a file takes over its name. Otherwise just rows of the wanted kind can
  // be chosen, and a click replaces the earlier choice unless several are allowed and Ctrl is
  // held.
  function choose({ ctrlKey, currentTarget }, path2, name2, isFolder2) {
    const row = currentTarget;
    if (kind === 'save') {
      if (!isFolder2) fileName.value = name2;
    } else if (isFolder2 === (kind === 'folder')) {
      if (!many || !ctrlKey) {
        for (const other of list.children) other.classList.remove('chosen');
        chosen = [];
      }
      row.classList.add('chosen');
      chosen.push(path2);
    }
  }
  async function accept() {
    if (kind === 'save') {
      if (!fileName.value.trim()) return fileName.focus();
      const path2 = pathIn(folder, fileName.value.trim());
      const there = await ask({ check: path2 });
      // A folder's name typed into the name field opens that folder rather than being saved over.
      if (there === 'folder') return open2(path2);
      // The warning counts for this one path. When the name is changed after it, the new path is
      // warned about in turn before it is answered.
      if (there === 'file' && overwrite !== path2) {
        overwrite = path2;
        note.textContent = 'A file of this name is there. Press the button again to replace it.';
        return;
      }
      // With no row chosen, a folder dialog answers the folder it shows, while a file dialog does
      // nothing until a file is picked.
      answer([path2]);
    } else if (chosen.length > 0) answer(chosen);
    else if (kind === 'folder') answer([folder]);
  }
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') answer(null);
    else if (key === 'Enter' && document.activeElement === place) void open2(place.value);
    else if (key === 'Enter' && document.activeElement === fileName) void accept();
  });
  void open2(folder);
  // With the focus on the button, Return accepts the starting folder at once; when saving, the
  // name can be typed straight away.
  (kind === 'save' ? fileName : confirm).focus();
}

// src/platform/chromium/message-box.ts
function cancelButtonOf({ buttons, cancelId }) {
  // Without a cancelId, a button named cancel, no or close is taken, in whatever case: ['Yes',
  // 'No'] gives 1. With no such name findIndex gives -1, and the first button, 0, is used.
  const named = buttons.findIndex(label => /^(cancel|no|close)$/i.test(label));
  return cancelId ?? Math.max(0, named);
}
function runMessageBox({ message, detail, buttons, defaultId = 0, cancel }, { make, answer }) {
  // A box without buttons could not be answered by a click, so it gets an OK.
  const labels = buttons.length > 0 ? buttons : ['OK'];
  const choices = labels.map((label, index) =>
    make('button', { className: index === defaultId ? 'default' : '', onclick: () => answer(index) }, label),
  );
  const texts = [make('h1', {}, message)];
  if (detail) texts.push(make('p', { className: 'detail', tabIndex: 0 }, detail));
  document.body.append(make('main', {}, ...texts, make('div', { className: 'buttons' }, ...choices)));
  choices[defaultId]?.focus();
  // Return needs no code here, as the browser presses the focused button itself.
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') answer(cancel);
  });
}

// src/platform/chromium/pop-up-menu.ts
var ROLE_LABELS = {
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  selectAll: 'Select all',
  quit: 'Quit',
  close: 'Close',
  minimize: 'Minimize',
  togglefullscreen: 'Full screen',
  reload: 'Reload',
};
/**
 * Flattens the menu, submenus included, into lines that can be sent to the page as JSON. The items
 * with their click functions stay here, and a line's id is the index of its item. An item A and an
 * item B with the submenu C give the ids 0, 1, 2 at depths 0, 0, 1. An item with a submenu is a
 * heading and cannot be picked.
 */
function menuLines(items) {
  const lines = [];
  const behind = [];
  function add(items2, depth) {
    for (const item of items2) {
      // push returns the new length, so one less is the index of the item just added.
      const id = behind.push(item) - 1;
      lines.push({
        id,
        kind: item.type === 'separator' ? 'separator' : 'item',
        label: item.label ?? (item.role ? ROLE_LABELS[item.role] : ''),
        enabled: item.enabled !== false && !item.submenu,
        checked: item.checked === true,
        depth,
      });
      if (item.submenu) add(item.submenu, depth + 1);
    }
  }
  add(items, 0);
  return { lines, items: behind };
}
function runMenu(lines, { make, answer }) {
  const rows = lines.map(({ id, kind, label, enabled, checked, depth }) =>
    kind === 'separator'
      ? make('hr', {})
      : make(
          'button',
          { disabled: !enabled, onclick: () => answer(id), style: `padding-left: ${12 + depth * 16}px` },
          checked ? `\u2713 ${label}` : label,
        ),
  );
  document.body.append(make('main', { className: 'menu' }, ...rows));
  const choices = rows.filter(row => row.matches('button:enabled'));
  choices[0]?.focus();
  addEventListener('keydown', event => {
    const at = choices.indexOf(document.activeElement);
    // Going up is going forward by one less than the number of choices: from 0 of 3, (0 + 2) % 3
    // gives 2, the last. Without choices the function returns before the division by 0.
    const step = { ArrowDown: 1, ArrowUp: choices.length - 1 }[event.key];
    if (event.key === 'Escape') answer(null);
    if (step === void 0 || choices.length === 0) return;
    event.preventDefault();
    choices[(at + step) % choices.length].focus();
  });
}

// src/platform/chromium/zenity.ts
import { spawn as spawn2 } from 'node:child_process';
import { join as join4 } from 'node:path';

var SEPARATOR = '';
/**
 * Has three outcomes: null when zenity is not installed, so that the caller shows its own picker;
 * an empty list when the person cancels; otherwise the chosen paths. Replacing a file is confirmed
 * by zenity itself.
 */
function chooseWithZenity({ kind, folder, name, many }, { title, filters }, env) {
  const args = [
    '--file-selection',
    `--filename=${name ? join4(folder, name) : `${folder}/`}`,
    `--separator=${SEPARATOR}`,
    ...(title ? [`--title=${title}`] : []),
    ...(kind === 'folder' ? ['--directory'] : []),
    ...(kind === 'save' ? ['--save', '--confirm-overwrite'] : []),
    ...(many ? ['--multiple'] : []),
    ...(filters ?? []).map(
      ({ name: name2, extensions }) =>
        `--file-filter=${name2} | ${extensions.map(end => `*.${end}`).join(' ')}`,
    ),
  ];
  return new Promise((resolve2, reject) => {
    const child = spawn2('zenity', args, { env, stdio: ['ignore', 'pipe', 'ignore'] });
    const chunks = [];
    child.stdout.on('data', chunk => chunks.push(chunk));
    child.on('error', error => (error.code === 'ENOENT' ? resolve2(null) : reject(error)));
    // 'close' comes when the output has been read to its end, which 'exit' does not promise. After
    // a failed start the promise is settled already, so this changes nothing.
    child.on('close', () => {
      const chosen = Buffer.concat(chunks).toString().replace(/\n$/, '');
      resolve2(chosen ? chosen.split(SEPARATOR) : []);
    });
  });
}

// src/platform/chromium/dialogs.ts
var BOX_WIDTH = 460;
var PICKER_WIDTH = 620;
var MENU_WIDTH = 240;
/**
 * Offers the dialogs on top of showDialog. browser gives a browser and a done function, because a
 * dialog may have to start one for itself when the app's browser is not there.
 */
function createDialogs({ browser, surfaceOf, home, env, actOnRole, log }) {
  async function show(parent, request) {
    const used = await browser();
    try {
      return await showDialog(used.browser, { ...request, parent: surfaceOf(parent) });
    } finally {
      // In a finally, so that a browser started for this one dialog is also ended when the dialog
      // fails.
      used.done();
    }
  }
  async function choose(parent, kind, dialog) {
    const many = dialog.properties?.includes('multiSelections') ?? false;
    const start = await pickerStart(dialog.defaultPath, home());
    const button = dialog.buttonLabel ?? (kind === 'save' ? 'Save' : 'Open');
    const options = { kind, ...start, button, many };
    const chosen = await chooseWithZenity(options, dialog, env);
    // Here an empty list means that the person cancelled, which callers know as null. Just the
    // null of a missing zenity leads on to the picker below.
    if (chosen) return chosen.length > 0 ? chosen : null;
    return await show(parent, {
      title:
        dialog.title ?? (kind === 'folder' ? 'Choose a folder' : kind === 'file' ? 'Choose a file' : 'Save'),
      width: PICKER_WIDTH,
      script: runFilePicker,
      options,
      respond: question => answerPicker(question, { kind, filters: dialog.filters ?? [] }),
    });
  }
  return {
    async messageBox(parent, box) {
      const cancel = cancelButtonOf(box);
      const options = { ...box, cancel };
      const title = box.title ?? '';
      const answer = await show(parent, { title, width: BOX_WIDTH, script: runMessageBox, options });
      // A closed window answers null and counts as the cancel button, so callers get an index
      // either way.
      return answer ?? cancel;
    },
    // Must work when nothing else does. If no browser can show the box, the sentence goes to the
    // log, the console and a simple message program.
    async errorBox(title, text) {
      const options = { type: 'error', message: title, detail: text, buttons: ['OK'], cancel: 0 };
      try {
        await show(null, { title, width: BOX_WIDTH, script: runMessageBox, options });
      } catch (error) {
        log(`[desktop] ${title}: ${text} (${error})`);
        await showPlainError(title, text, env);
      }
    },
    async open(parent, dialog) {
      const kind = dialog.properties?.includes('openDirectory') ? 'folder' : 'file';
      const chosen = await choose(parent, kind, dialog);
      return { canceled: chosen === null, filePaths: chosen ?? [] };
    },
    async save(parent, dialog) {
      const chosen = await choose(parent, 'save', dialog);
      return { canceled: chosen === null, filePath: chosen?.[0] ?? null };
    },
    async popUpMenu(window2, template) {
      const { lines, items } = menuLines(template);
      const request = { title: 'Menu', width: MENU_WIDTH, script: runMenu, options: lines, isMenu: true };
      // The page answers the id of a line. For a closed menu it is null, which finds no item.
      const picked = items[await show(window2, request)];
      if (!picked) return;
      // An item's own click goes before its role. The window may have closed while the menu was
      // open, so it is tested before the role acts on it.
      if (picked.click) picked.click();
      else if (picked.role && !window2.isDestroyed()) actOnRole(picked.role, window2);
    },
    // These windows have no menu bar; the keys of the usual commands work in every page.
    setApplicationMenu() {},
  };
}
async function showPlainError(title, text, env) {
  console.error(`${title}
${text}`);
  const message = `${title}

${text}`;
  const programs = [
    ['zenity', '--error', '--no-markup', `--text=${message}`],
    ['kdialog', '--error', message],
    ['xmessage', '-center', message],
  ];
  // Tries one program after another until one ends with code 0. A program that is not installed
  // gives an 'error' event, which once turns into a rejection, and the next one is tried.
  // --no-markup makes zenity show the text as it is.
  for (const [program, ...args] of programs) {
    const shown = spawn3(program, args, { env, stdio: 'ignore' });
    if (
      await once(shown, 'close').then(
        ([code]) => code === 0,
        () => false,
      )
    )
      return;
  }
}

// src/platform/chromium/downloads.ts
import { copyFile, mkdir, rename as rename2, rm as rm3 } from 'node:fs/promises';
import { basename as basename2, join as join5 } from 'node:path';

function createDownloads(deps) {
  const { waitingFolder, downloadsFolder, dialogs, pageOfFrame, windowOf, log } = deps;
  const started = createSignal();
  const running = /* @__PURE__ */ new Map();
  // The browser already receives the file into the waiting folder while the person is still asked
  // where to keep it. The two go on side by side; the file is moved once both have ended well.
  async function receive(browser, guid, url, name, source) {
    // Registered before anything is awaited, since a small file can be complete before the dialog
    // is answered. The promise keeps the result until it is asked for.
    const ended = new Promise(resolve2 => running.set(guid, resolve2));
    const waiting = join5(waitingFolder(), guid);
    // The name is suggested by the site, so basename removes folders from it. An empty name
    // becomes 'download'.
    let defaultPath = join5(downloadsFolder(), basename2(name) || 'download');
    // Listeners run synchronously and can change defaultPath before the dialog below reads it.
    started.emit({
      suggestedName: name,
      url,
      source,
      setDefaultPath(path2) {
        defaultPath = path2;
      },
    });
    const window2 = source && windowOf(source);
    try {
      const { filePath } = await dialogs.save(window2, { defaultPath });
      if (!filePath) {
        await browser.connection.send('Browser.cancelDownload', { guid }).catch(() => {});
        return;
      }
      // false means that the browser cancelled the transfer; then there is no complete file to
      // move.
      if (!(await ended)) throw new Error('The transfer broke off.');
      await move(waiting, filePath);
    } catch (error) {
      log(`[desktop] a download failed: ${error}`);
      void dialogs.errorBox(
        'The file could not be saved',
        `${basename2(name)} was not downloaded. Try again.`,
      );
    } finally {
      running.delete(guid);
      // Also needed after success: a move across file systems copies and leaves the original here.
      // When it was renamed, force passes over the missing file.
      await rm3(waiting, { force: true });
    }
  }
  return {
    onStarted: started.on,
    async follow(browser) {
      const { connection } = browser;
      // Removes what an earlier run left unfinished. 448 is octal 700, so the new folder is open
      // to its owner alone.
      await rm3(waitingFolder(), { recursive: true, force: true });
      await mkdir(waitingFolder(), { recursive: true, mode: 448 });
      connection.on('Browser.downloadWillBegin', ({ guid, url, suggestedFilename, frameId }) => {
        void receive(browser, guid, url, suggestedFilename, pageOfFrame(frameId));
      });
      connection.on('Browser.downloadProgress', ({ guid, state }) => {
        // Runs once the state is no longer 'inProgress': 'completed' gives true, 'canceled' false.
        // Downloads that are not known here are ignored.
        if (state !== 'inProgress') running.get(guid)?.(state === 'completed');
      });
      // With allowAndName the browser names the file by its guid, which is the path that receive
      // expects. The listeners are in place before the events are switched on.
      await connection.send('Browser.setDownloadBehavior', {
        behavior: 'allowAndName',
        downloadPath: waitingFolder(),
        eventsEnabled: true,
      });
    },
  };
}
async function move(from, to) {
  try {
    await rename2(from, to);
  } catch (error) {
    // EXDEV means that the two places lie in different file systems, where a rename is impossible.
    // The copy leaves the original behind, and receive removes it.
    if (error.code !== 'EXDEV') throw error;
    await copyFile(from, to);
  }
}

// src/platform/chromium/page-guard.ts
import { connect as connect2 } from 'node:tls';

var CERTIFICATE_MS = 5e3;
var PERMISSIONS = [
  { ask: { permission: 'media', mediaTypes: ['audio'] }, names: ['microphone'] },
  { ask: { permission: 'media', mediaTypes: ['video'] }, names: ['camera'] },
  { ask: { permission: 'notifications', mediaTypes: [] }, names: ['notifications'] },
  { ask: { permission: 'clipboard-read', mediaTypes: [] }, names: ['clipboard-read'] },
  { ask: { permission: 'clipboard-sanitized-write', mediaTypes: [] }, names: ['clipboard-write'] },
  { ask: { permission: 'display-capture', mediaTypes: [] }, names: ['display-capture'] },
  { ask: { permission: 'geolocation', mediaTypes: [] }, names: ['geolocation'] },
  { ask: { permission: 'midi', mediaTypes: [] }, names: ['midi'] },
  { ask: { permission: 'idle-detection', mediaTypes: [] }, names: ['idle-detection'] },
  { ask: { permission: 'storage-access', mediaTypes: [] }, names: ['storage-access'] },
  { ask: { permission: 'window-management', mediaTypes: [] }, names: ['window-management'] },
  { ask: { permission: 'fileSystem', mediaTypes: [] }, names: ['local-fonts'] },
];
function createPageGuard(browser, log) {
  let permissions = null;
  let displayMedia = () => false;
  let acceptCertificate = null;
  // Holds a promise per origin, so documents that load at the same time wait for the same work.
  // Changing a handler clears it, and the next document asks the new one.
  const settled = /* @__PURE__ */ new Map();
  // Settles the permissions of an origin before its document is loaded: the handler is asked for
  // each entry and the browser is told granted or denied, so it has no question left for the
  // person. The navigation continues the paused request after this promise. Addresses other than
  // http and https are passed over.
  function settle(contents, url) {
    const { origin, protocol } = new URL(url);
    if (!/^https?:$/.test(protocol)) return Promise.resolve();
    let done = settled.get(origin);
    if (!done) {
      done = Promise.all(
        PERMISSIONS.flatMap(({ ask, names: names2 }) => names2.map(name => set(name, origin, ask))),
      );
      settled.set(origin, done);
    }
    return done;
    async function set(name, origin2, asked) {
      const ask = { ...asked, requestingUrl: url, securityOrigin: origin2, requestingOrigin: origin2 };
      // Without a handler the answer is denied. Capturing the screen needs a second consent, from
      // the display media handler.
      const granted =
        permissions !== null &&
        permissions.request(contents, ask) &&
        (name !== 'display-capture' || displayMedia({ videoRequested: true, frame: frameAt(url) }));
      try {
        await browser().connection.send('Browser.setPermission', {
          permission: { name },
          setting: granted ? 'granted' : 'denied',
          origin: origin2,
        });
      } catch (error) {
        // A name that this browser does not know must not hold up the page, so the refusal is
        // logged and the others go on.
        log(`[desktop] the browser did not take the answer for "${name}": ${error}`);
      }
    }
  }
  return {
    onDocument: settle,
    async watchCertificates(session, refuse) {
      // Read when a page is set up: without a handler by then, the browser keeps its own way of
      // refusing bad certificates for that page.
      if (!acceptCertificate) return;
      const accept = acceptCertificate;
      session.on('Security.certificateError', async ({ eventId, errorType, requestURL: url }) => {
        // The event does not bring the certificate, so it is fetched over a connection of its own.
        // If that fails, the answer is no.
        const certificatePem = await presentedCertificate(url);
        const accepted = certificatePem !== null && accept({ url, certificatePem });
        // The reason is noted before the browser is told to cancel. The cancelling then makes the
        // load fail, and the navigation reports the certificate's error instead of the general
        // one.
        if (!accepted) refuse(url, errorType);
        const action = accepted ? 'continue' : 'cancel';
        await session.send('Security.handleCertificateError', { eventId, action }).catch(() => {});
      });
      await session.send('Security.enable');
      await session.send('Security.setOverrideCertificateErrors', { override: true });
    },
    setPermissionHandlers(to) {
      permissions = to;
      settled.clear();
    },
    setDisplayMediaHandler(to) {
      displayMedia = to;
      settled.clear();
    },
    setCertificateHandler(to) {
      acceptCertificate = to;
    },
  };
}
function frameAt(url) {
  return { url, detached: false, isDestroyed: () => false };
}
/**
 * Opens a TLS connection just to read the certificate and sends nothing over it.
 * rejectUnauthorized is off because a rejected handshake would hide the very certificate that is
 * wanted. Resolves to null on an error or after five seconds. A url without a port gives '', hence
 * 443.
 */
function presentedCertificate(url) {
  const { hostname, port } = new URL(url);
  return new Promise(resolve2 => {
    const socket = connect2({
      host: hostname,
      port: Number(port) || 443,
      servername: hostname,
      rejectUnauthorized: false,
      timeout: CERTIFICATE_MS,
    });
    const end = pem => {
      socket.destroy();
      resolve2(pem);
    };
    socket.once('secureConnect', () => end(socket.getPeerX509Certificate()?.toString() ?? null));
    socket.once('error', () => end(null));
    // Node announces a socket's timeout but does not close it; end does.
    socket.once('timeout', () => end(null));
  });
}

// src/platform/chromium/session-request.ts
import { parseSetCookie } from 'set-cookie-parser';

var SAME_SITE = {
  strict: 'strict',
  lax: 'lax',
  none: 'no_restriction',
};
function createSessionRequest({ jar, userAgent, log }) {
  // Makes a request from this process as if it came from the browser: the jar's cookies are sent,
  // and those of the response are put back into the jar. The caller's headers can replace the user
  // agent, but not the cookies when the jar has some. Redirects are not followed but told as
  // location.
  return async ({ url, method, headers = {}, body, signal }) => {
    const { href } = new URL(url);
    const cookies = await jar.ofUrl(href);
    const response = await send(href, {
      method,
      headers: {
        'user-agent': userAgent(),
        ...headers,
        ...(cookies.length > 0 && {
          cookie: cookies.map(({ name, value }) => `${name}=${value}`).join('; '),
        }),
      },
      redirect: 'manual',
      ...(body !== void 0 && { body }),
      ...(signal && { signal }),
    });
    // decodeValues is off so that a value goes back to the server exactly as it came, with its
    // percent signs.
    const set = parseSetCookie(response.headers.getSetCookie(), { decodeValues: false });
    // One after another, since a later cookie of the same name has to win. A cookie that the
    // browser refuses is logged and does not fail the request.
    for (const cookie of set) {
      await jar.set(detailsOf2(cookie, href)).catch(error => {
        log(`[desktop] the cookie "${cookie.name}" was not taken: ${error.message.split('\n')[0]}`);
      });
    }
    // Reads the unused body to its end, so that the connection is free again.
    await drain(response);
    const location = response.headers.get('location');
    return { status: response.status, location: location && new URL(location, href).href };
  };
}
/**
 * fetch wraps network failures in a general TypeError. The cause underneath carries the code, such
 * as ECONNREFUSED, so that is what gets thrown.
 */
async function send(url, init) {
  try {
    return await fetch(url, init);
  } catch (error) {
    const { cause } = error;
    throw cause instanceof Error ? cause : error;
  }
}
async function drain({ body }) {
  if (body) for await (const _ of body);
}
function detailsOf2(cookie, url) {
  const {
    name,
    value,
    domain,
    path: path2,
    secure = false,
    httpOnly = false,
    sameSite,
    expires,
    maxAge,
  } = cookie;
  // Max-Age goes before Expires, as the cookie standard has it. 60 gives a minute from now; 0 or
  // less gives a time that has passed, which makes the browser remove the cookie. With neither
  // there is no expirationDate, and the cookie lasts for the session. A path without a leading
  // slash is left to the default.
  const ends = maxAge !== void 0 ? Date.now() + maxAge * 1e3 : expires?.getTime();
  return {
    url,
    name,
    value,
    secure,
    httpOnly,
    sameSite: SAME_SITE[sameSite?.toLowerCase() ?? ''] ?? 'unspecified',
    ...(domain && { domain }),
    ...(path2?.startsWith('/') && { path: path2 }),
    ...(ends !== void 0 && { expirationDate: Math.max(0, ends / 1e3) }),
  };
}

// src/platform/chromium/windows.ts
import { readFileSync } from 'node:fs';

// src/platform/chromium/page-worlds.ts
function runPageWorld(portEvent) {
  if (window !== window.top) return;
  // Taken before the page's own scripts run. A page can replace built-ins and their prototypes
  // later, and the functions below would then hand their messages to the page's versions.
  const { apply } = Reflect;
  const { freeze, setPrototypeOf } = Object;
  const clone = structuredClone;
  const PagePromise = Promise;
  const Message = MessageEvent;
  const { register } = FinalizationRegistry.prototype;
  const { dispatchEvent: dispatchEvent2 } = EventTarget.prototype;
  const readData = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data').get;
  const errors = bare({ Error, TypeError, RangeError });
  // Without a prototype, a lookup by a received name or number finds own members alone, and
  // nothing that a page has added to Object.prototype.
  function bare(members) {
    return setPrototypeOf(members, null);
  }
  function receivePort(event) {
    // The event carries the port to the shell's world. Stopping it here, in a capturing listener
    // registered before the page's scripts, keeps the port from them.
    event.stopImmediatePropagation();
    const port = event.ports[0];
    const callbacks = bare({});
    const promises = bare({});
    const dropped = new FinalizationRegistry(id => say(['released', id]));
    let lastCallback = 0;
    let answer;
    // Dispatches an event on the shared port instead of posting a message. Events are delivered
    // synchronously, so the other world has handled this one when the function returns. The init
    // has a null prototype, so options added to Object.prototype have no effect.
    function say(message) {
      const init = { __proto__: null, data: message };
      apply(dispatchEvent2, port, [new Message('shell', init)]);
    }
    port.addEventListener('page', event2 => {
      const message = apply(readData, event2, []);
      if (message[0] === 'answer') answer = message[1];
      else if (message[0] === 'settled') promises[message[1]]?.(message[2]);
      else if (message[0] === 'released') delete callbacks[message[1]];
      else if (message[0] === 'place') place(message[1], message[2]);
      else {
        const callback = callbacks[message[1]];
        if (callback) apply(callback, void 0, each(message[2], incoming));
      }
    });
    // Defined without writable, so the page can see the value but cannot put another in its place.
    function place(name, value) {
      Object.defineProperty(window, name, { value: incoming(value), enumerable: true });
    }
    // The address is made absolute while the base of this document is known, and then asked for as
    // a window of the app. The page gets null, as from a blocked popup.
    window.open = url => {
      say(['window', new URL(url || 'about:blank', document.baseURI).href]);
      return null;
    };
    // The counterpart of likeness and outgoing in the other world: the first entry names the kind.
    // An error is thrown, so a failed call throws in the page too, with the type kept where it is
    // one of the three known and Error otherwise. A record is rebuilt from the page's own objects
    // and frozen.
    function incoming(value) {
      if (value[0] === 'value') return value[1];
      if (value[0] === 'function') return shellFunction(value[1]);
      if (value[0] === 'error') throw new (errors[value[1]] ?? errors.Error)(value[2]);
      if (value[0] === 'promise') return promiseOf(value[1]);
      const members = Object.entries(value[1]).map(([name, member]) => [name, incoming(member)]);
      return freeze(Object.fromEntries(members));
    }
    function promiseOf(id) {
      return new PagePromise((resolve2, reject) => {
        // Called by the 'settled' message with this id. The entry removes itself, because a
        // promise settles once.
        promises[id] = end => {
          delete promises[id];
          try {
            resolve2(incoming(end));
          } catch (error) {
            reject(error);
          }
        };
      });
    }
    function shellFunction(id) {
      // The call is synchronous: during say the shell's world runs the function and dispatches
      // 'answer', which fills the variable. It is cleared first, so that an earlier answer cannot
      // pass for this one; if it stays empty, nobody answered.
      const call = (...values) => {
        const given = each(values, outgoing);
        answer = void 0;
        say(['call', id, given]);
        if (!answer) throw new errors.Error('The desktop app is not reachable.');
        return incoming(answer);
      };
      // When the page has no more use for the function and it is collected, 'released' tells the
      // shell's world to forget its side.
      apply(register, dropped, [call, id]);
      return freeze(call);
    }
    // Functions stay here under a number, and the other world calls them by it. Objects are
    // cloned, so later changes and accessors of the page do not reach the other side. What cannot
    // be cloned, a symbol for one, arrives as undefined.
    function outgoing(value) {
      if (typeof value === 'function') {
        callbacks[++lastCallback] = value;
        return ['function', lastCallback];
      }
      try {
        return ['value', typeof value === 'object' || typeof value === 'symbol' ? clone(value) : value];
      } catch {
        return ['value', void 0];
      }
    }
    // Builds a list without a prototype, so that the page's changes to Array.prototype play no
    // part. The receiver turns it back with Array.from.
    function each(values, make) {
      const made = bare({ length: values.length });
      for (let index = 0; index < values.length; index++) made[index] = make(values[index]);
      return made;
    }
  }
  addEventListener(portEvent, receivePort, { once: true, capture: true });
}
/**
 * Runs in an isolated world of each document: it shares the DOM with the page but not the globals,
 * so tellApp and pageShell stay out of the page's reach. Like runPageWorld it is sent as source
 * text and may use just its parameters. Input, links and menus are reported from frames too; what
 * follows the test for the top window is for the main document.
 */
function runShellWorld(makeWire, { portEvent, tell, hear }) {
  const globals = globalThis;
  const tellApp = globals[tell];
  // Has the form of a wire message, but goes out at once past the outbox and its limit. The
  // receiver in turn does not count these kinds, and both sides must agree on that.
  const tellNow = (kind, ...values) => tellApp(JSON.stringify([kind, [], values, []]));
  const inputs = {
    mousedown: 'mouseDown',
    keydown: 'keyDown',
    touchstart: 'touchStart',
    pointerdown: 'pointerDown',
  };
  for (const [name, type] of Object.entries(inputs)) {
    // isTrusted is false for events that a script has made, so a page cannot feign the person's
    // input.
    const heard = event => event.isTrusted && tellNow('input', type);
    addEventListener(name, heard, { capture: true, passive: true });
  }
  addEventListener('contextmenu', openContextMenu);
  addEventListener('click', takeWindowLink);
  addEventListener('auxclick', takeWindowLink);
  if (window !== window.top) return;
  let leaving = false;
  const { navigation } = globals;
  // Marks a navigation that started in the page itself. The mark lasts until the current task has
  // ended, long enough for a beforeunload that belongs to it, and tells the app whose leaving it
  // is.
  navigation.addEventListener('navigate', () => {
    leaving = true;
    setTimeout(() => {
      leaving = false;
    });
  });
  addEventListener('beforeunload', holdUnload, { capture: true });
  // Keeps the browser's event from the page and dispatches a copy, from which it learns whether
  // the page wants to stay. The app is told, and the real event is then held in any case, so that
  // the browser opens its dialog and the app can give the answer. The copy comes through this
  // listener as well and is let pass, being untrusted.
  function holdUnload(event) {
    if (!event.isTrusted) return;
    event.stopImmediatePropagation();
    const question = document.createEvent('BeforeUnloadEvent');
    question.initEvent('beforeunload', false, true);
    window.dispatchEvent(question);
    tellNow('unload', question.defaultPrevented || Boolean(question.returnValue), leaving);
    event.preventDefault();
  }
  // Finds links that would open another tab or window and asks the app instead. A plain click on a
  // link with target _blank is taken, and so is a Ctrl click on an ordinary one; a plain click on
  // an ordinary link is left to the browser. The composed path also finds links inside open shadow
  // trees.
  function takeWindowLink(event) {
    if (event.defaultPrevented || event.button === 2) return;
    const link2 = event
      .composedPath()
      .find(node => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement);
    const here = link2 && ['', '_self', '_top', '_parent'].includes(link2.target);
    const asksForTab = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!link2?.href || (here && !asksForTab)) return;
    event.preventDefault();
    tellNow('window', link2.href);
  }
  function openContextMenu(event) {
    // A page that prevents the default shows a menu of its own and is left alone.
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    const path2 = event.composedPath().filter(node => node instanceof Element);
    const field = path2.find(node => node.matches('input, textarea'));
    const editable = field
      ? !field.readOnly && !field.disabled
      : path2.some(node => node instanceof HTMLElement && node.isContentEditable);
    const link2 = path2.find(node => node.matches('a[href]'));
    // selectionStart is null for fields such as checkboxes; the selection of the document is used
    // then.
    const selected =
      field && field.selectionStart !== null
        ? field.value.slice(field.selectionStart, field.selectionEnd ?? void 0)
        : String(getSelection() ?? '');
    tellNow('menu', {
      x: event.clientX,
      y: event.clientY,
      editable,
      misspelledWord: '',
      suggestions: [],
      linkUrl: link2?.href ?? '',
      selectionText: selected,
      canCut: editable && selected !== '',
      canCopy: selected !== '',
      canPaste: editable,
      canSelectAll: true,
    });
  }
  const wire2 = makeWire({
    encode: bytes => bytes.toBase64(),
    decode: text => Uint8Array.fromBase64(text),
  });
  const read = wire2.createReader();
  const waiting = /* @__PURE__ */ new Map();
  const subscribers = /* @__PURE__ */ new Map();
  const MOST_UNREAD = 16 * 1024 * 1024;
  const LEAST_COST2 = 64 * 1024;
  const outbox = [];
  // What the app has not yet reported as read. Telling pauses at 16 MiB and goes on when a 'read'
  // message lowers the number. A text counts for at least 64 KiB, so about 256 small messages can
  // be under way. The app has to count with the same minimum, or the two sums drift apart.
  let unread = 0;
  let lastRequest = 0;
  function send2(message) {
    outbox.push(wire2.write(message));
    pump();
  }
  function pump() {
    while (unread < MOST_UNREAD && outbox.length > 0) {
      // An outbox entry is a generator, so large byte arrays are encoded piece by piece as room
      // appears, not all in advance.
      const { done, value: text } = outbox[0].next();
      if (done) outbox.shift();
      else {
        unread += Math.max(text.length, LEAST_COST2);
        tellApp(text);
      }
    }
  }
  globals[hear] = text => {
    const message = read(text);
    // null means that this was a piece of a byte array and that the message is still to come.
    if (!message) return;
    const { kind, about, values } = message;
    if (kind === 'push') {
      // Copied, since a listener may unsubscribe while it is called.
      for (const listener of [...(subscribers.get(about[0]) ?? [])]) listener(values[0]);
    } else if (kind === 'read') {
      unread -= about[0];
      pump();
    } else {
      const request = waiting.get(about[0]);
      waiting.delete(about[0]);
      if (kind === 'answer') request?.resolve(values[0]);
      else request?.reject(new Error(values[0]));
    }
  };
  // Serves as an event target that both worlds can hold; nothing is posted through its channel.
  // The page's side dispatches 'shell', this side 'page'.
  const port = new MessageChannel().port1;
  const functions = /* @__PURE__ */ new Map();
  const released = new FinalizationRegistry(id => say(['released', id]));
  let lastId = 0;
  const say = message => port.dispatchEvent(new MessageEvent('page', { data: message }));
  port.addEventListener('shell', event => {
    const [kind, about, values] = event.data;
    if (kind === 'window') tellNow('window', about);
    else if (kind === 'released') functions.delete(about);
    else say(['answer', outcomeOf(() => functions.get(about)(...Array.from(values, incoming)))]);
  });
  function outcomeOf(work) {
    try {
      return outgoing(work());
    } catch (error) {
      return errorOf(error);
    }
  }
  function errorOf(error) {
    return error instanceof Error ? ['error', error.name, error.message] : ['error', 'Error', String(error)];
  }
  function outgoing(value) {
    if (typeof value === 'function') {
      functions.set(++lastId, value);
      return ['function', lastId];
    }
    // The page gets an id at once and builds a promise of its own from it; the outcome follows in
    // 'settled'.
    if (value instanceof Promise) {
      const id = ++lastId;
      value.then(
        end => say(['settled', id, ['value', end]]),
        error => say(['settled', id, errorOf(error)]),
      );
      return ['promise', id];
    }
    return ['value', value];
  }
  function incoming(value) {
    if (value[0] !== 'function') return value[1];
    const id = value[1];
    // Calls of a page's callback give nothing back: they are sent, and the result stays in the
    // page.
    const call = (...values) => void say(['call', id, values.map(outgoing)]);
    released.register(call, id);
    return call;
  }
  // Walks through plain objects, so that functions inside them become callable in the page.
  // Arrays, primitives and functions go to outgoing as they are.
  function likeness(value) {
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return outgoing(value);
    return [
      'record',
      Object.fromEntries(Object.entries(value).map(([name, member]) => [name, likeness(member)])),
    ];
  }
  // Hands the port to runPageWorld. It has to happen after the 'shell' listener is set and before
  // the bridge script exposes something, or those messages would find no one.
  dispatchEvent(new MessageEvent(portEvent, { ports: [port] }));
  globals.pageShell = {
    request: (channel, ...values) =>
      new Promise((resolve2, reject) => {
        const id = ++lastRequest;
        send2({ kind: 'request', about: [id, channel], values });
        waiting.set(id, { resolve: resolve2, reject });
      }),
    subscribe(channel, listener) {
      const heard = subscribers.get(channel) ?? /* @__PURE__ */ new Set();
      // A wrapper per subscription, so that the same listener can subscribe twice and each be
      // ended alone.
      const entry = payload => listener(payload);
      subscribers.set(channel, heard.add(entry));
      return () => void heard.delete(entry);
    },
    expose: (name, value) => void say(['place', name, likeness(value)]),
  };
}

// src/platform/chromium/wire.ts
function createWire(base64) {
  // 3 MiB of bytes become exactly 4 MiB of base64, which bounds the length of a single text.
  // createWire is also sent to pages as source text, so it takes its base64 functions as a
  // parameter and uses nothing else from outside.
  const PART_BYTES = 3 * 1024 * 1024;
  // Replaces byte arrays by null and notes their paths: [{ a: bytes }] becomes [{ a: null }] with
  // the path [0, 'a']. A view sends just its own part of the buffer, and the receiver gets a
  // Uint8Array whatever the type was. Objects of other classes are left to JSON.stringify.
  function takeBytes(value, path2, taken) {
    if (typeof value !== 'object' || value === null) return value;
    if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
      const bytes =
        value instanceof ArrayBuffer
          ? new Uint8Array(value)
          : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
      taken.push({ path: path2, bytes });
      return null;
    }
    if (Array.isArray(value)) return value.map((entry, index) => takeBytes(entry, [...path2, index], taken));
    const kind = Object.getPrototypeOf(value);
    if (kind !== Object.prototype && kind !== null) return value;
    return Object.fromEntries(
      Object.entries(value).map(([name, member]) => [name, takeBytes(member, [...path2, name], taken)]),
    );
  }
  function write({ kind, about, values }) {
    const taken = [];
    // Cuts undefined from the end, because JSON would turn it into null and the receiver's default
    // parameters would not apply: ['a', undefined] is sent as ['a'].
    const given = values.findLastIndex(value => value !== void 0) + 1;
    const plain = takeBytes(values.slice(0, given), [], taken);
    const text = JSON.stringify([kind, about, plain, taken.map(({ path: path2 }) => path2)]);
    return texts(
      text,
      taken.map(({ bytes }) => bytes),
    );
  }
  // Sends the bytes first and the message last. '+' marks a part with more to come and '=' the
  // last one; the message starts with '[', so the three cannot be confused. 7 MiB give two parts
  // with '+' and one with '='. An empty array still gives one part, so the count stays right.
  function* texts(text, arrays) {
    for (const bytes of arrays) {
      const parts = Math.max(1, Math.ceil(bytes.length / PART_BYTES));
      for (let part = 0; part < parts; part++) {
        const last = part === parts - 1;
        yield `${last ? '=' : '+'}${base64.encode(bytes.subarray(part * PART_BYTES, (part + 1) * PART_BYTES))}`;
      }
    }
    yield text;
  }
  // Keeps pieces between calls, so each sender needs a reader of its own, and the texts must
  // arrive in the order in which they were written. Returns null until a message is complete.
  function createReader() {
    let parts = [];
    let arrays = [];
    return text => {
      if (text[0] === '+' || text[0] === '=') {
        parts.push(base64.decode(text.slice(1)));
        if (text[0] === '=') {
          arrays.push(parts.length === 1 ? parts[0] : joined(parts));
          parts = [];
        }
        return null;
      }
      const [kind, about, values, places] = JSON.parse(text);
      for (const [index, path2] of places.entries()) putAt(values, path2, arrays[index]);
      arrays = [];
      return { kind, about, values };
    };
  }
  function joined(parts) {
    const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
    let at = 0;
    for (const part of parts) {
      whole.set(part, at);
      at += part.length;
    }
    return whole;
  }
  // Defined rather than assigned: an assignment to a member called __proto__ would change the
  // prototype instead of setting a value.
  function putAt(values, path2, value) {
    let holder = values;
    for (const name of path2.slice(0, -1)) holder = holder[name];
    const member = { value, writable: true, enumerable: true, configurable: true };
    Object.defineProperty(holder, path2.at(-1), member);
  }
  return { write, createReader };
}

// src/platform/chromium/page-link.ts
var SHELL_WORLD = 'desktop-shell';
/**
 * A quarter of what the page may have unread, so the page hears of progress well before it has to
 * stop.
 */
var TELL_READ_AFTER = 4 * 1024 * 1024;
var TELL_READ_MS = 25;
var LEAST_COST = 64 * 1024;
var MOST_IN_FLIGHT = 16 * 1024 * 1024;
var names = { portEvent: 'desktopshellport', tell: 'tellDesktop', hear: 'hearDesktop' };
var wire = createWire({
  encode: bytes => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  decode: text => new Uint8Array(Buffer.from(text, 'base64')),
});
function createPageLink(deps) {
  const { answer, onInput, onContextMenu, onWindowRequest, onUnload, log } = deps;
  // One entry per document and frame, with its own reader, so a half-sent message of an old
  // document cannot mix with those of a new one.
  const worlds = /* @__PURE__ */ new Map();
  const outbox = [];
  let session = null;
  let current = null;
  let sending = false;
  async function attach(to, mainFrame, bridgeScript) {
    session = to;
    to.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name !== SHELL_WORLD) return;
      const world = { uniqueId: context.uniqueId, read: wire.createReader(), unread: 0 };
      worlds.set(context.id, world);
      // Frames can tell things, but pushes and scripts go to the main frame's document alone.
      if (context.auxData?.frameId === mainFrame) current = world;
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
    // The bridge script runs where pageShell exists, which is in the main document, since
    // runShellWorld returns earlier in frames.
    const shellScript = `(${runShellWorld})(${createWire}, ${JSON.stringify(names)});
      if (globalThis.pageShell) { ${bridgeScript}
 }`;
    // runPageWorld is added first, because its listener must be there when the shell's script
    // dispatches the port. The caller releases the held page after these commands have been sent,
    // so the first document has the scripts too.
    await Promise.all([
      to.send('Runtime.enable'),
      to.send('Runtime.addBinding', { name: names.tell, executionContextName: SHELL_WORLD }),
      to.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${runPageWorld})(${JSON.stringify(names.portEvent)})`,
      }),
      to.send('Page.addScriptToEvaluateOnNewDocument', { source: shellScript, worldName: SHELL_WORLD }),
    ]);
  }
  function forgetWorlds() {
    worlds.clear();
    current = null;
  }
  function hear(world, text) {
    const message = world.read(text);
    // These four kinds come through tellNow and are not counted as read. The rest has passed the
    // page's counter and is counted here, parts of messages included.
    if (message?.kind === 'input') return onInput(message.values[0]);
    if (message?.kind === 'menu') return onContextMenu(message.values[0]);
    if (message?.kind === 'window') return onWindowRequest(message.values[0]);
    if (message?.kind === 'unload') {
      const [held, pageStarted] = message.values;
      return onUnload({ held, pageStarted });
    }
    countRead(world, Math.max(text.length, LEAST_COST));
    if (message?.kind === 'request') void respond(world, message);
  }
  function countRead(world, cost) {
    // Starts one timer at the moment the sum passes 4 MiB; what arrives in the next 25 ms is
    // reported with it. Below that nothing is sent, which spares a reply for each small message.
    const waits = world.unread < TELL_READ_AFTER;
    world.unread += cost;
    if (!waits || world.unread < TELL_READ_AFTER) return;
    setTimeout(() => {
      send2(world, { kind: 'read', about: [world.unread], values: [] });
      world.unread = 0;
    }, TELL_READ_MS);
  }
  async function respond(world, { about, values }) {
    const [id, channel] = about;
    try {
      const given = await answer(channel, values);
      send2(world, { kind: 'answer', about: [id], values: [given] });
    } catch (error) {
      log(`[desktop] a page's request on "${channel}" failed: ${error}`);
      // The page gets a general sentence, and the details stay in the log.
      const sentence = 'The desktop app could not answer this request.';
      send2(world, { kind: 'failure', about: [id], values: [sentence] });
    }
  }
  function send2(world, message) {
    outbox.push({ world, texts: wire.write(message) });
    // One pump at a time keeps the texts of a message together and in order, on which the page's
    // reader depends.
    if (!sending) void pump();
  }
  async function pump() {
    sending = true;
    let inFlight = 0;
    while (outbox.length > 0) {
      const { world, texts } = outbox[0];
      const { done, value: text } = texts.next();
      if (done) {
        outbox.shift();
        continue;
      }
      const cost = text.length;
      inFlight += cost;
      // Addressed by the unique id of the document: when that has gone, the call fails and is
      // ignored, rather than reaching the next document. The text is passed as an argument, not
      // built into the source.
      const heard = session
        .send('Runtime.callFunctionOn', {
          functionDeclaration: `function (text) { ${names.hear}(text); }`,
          uniqueContextId: world.uniqueId,
          arguments: [{ value: text }],
        })
        .catch(() => {})
        .finally(() => {
          inFlight -= cost;
        });
      // Several texts may be under way; past 16 MiB the pump waits for the one it has just sent,
      // which bounds the memory held by unread texts.
      if (inFlight > MOST_IN_FLIGHT) await heard;
    }
    sending = false;
  }
  return {
    attach,
    forgetWorlds,
    /** Runs in the present document's shell world; rejects when there is none or the script throws. */
    async evaluate(expression) {
      if (!current) throw new Error('The document has gone.');
      const { exceptionDetails } = await session.send('Runtime.evaluate', {
        expression,
        uniqueContextId: current.uniqueId,
        userGesture: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.text);
    },
    push(channel, values) {
      // Without a document the push is dropped, not kept for the next one.
      if (current) send2(current, { kind: 'push', about: [channel], values });
    },
  };
}

// src/platform/chromium/net-errors.ts
var CODES = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_ACCESS_DENIED: -10,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_NETWORK_CHANGED: -21,
  ERR_BLOCKED_BY_ADMINISTRATOR: -22,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_ABORTED: -103,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_INVALID: -108,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_TUNNEL_CONNECTION_FAILED: -111,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_NAME_RESOLUTION_FAILED: -137,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_CERT_REVOKED: -206,
  ERR_CERT_INVALID: -207,
  ERR_INVALID_URL: -300,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_UNSAFE_PORT: -312,
  ERR_INVALID_RESPONSE: -320,
  ERR_EMPTY_RESPONSE: -324,
  ERR_NETWORK_IO_SUSPENDED: -331,
};
var ABORTED = { code: -3, name: 'ERR_ABORTED' };
/**
 * 'net::ERR_TIMED_OUT' gives the code -7. A name that is not in the table keeps its name and gets
 * -2, the general failure.
 */
function netErrorOf(text) {
  const name = text.replace(/^net::/, '');
  return { code: CODES[name] ?? CODES.ERR_FAILED, name };
}
function loadError({ code, name }, url) {
  return Object.assign(new Error(`${name} (${code}) loading '${url}'`), { errno: code, code: name });
}

// src/platform/chromium/page-navigation.ts
var ERROR_PAGE_MS = 3e3;
function createPageNavigation({ onDocument }) {
  const started = createSignal();
  const navigated = createSignal();
  const willNavigate = createSignal();
  const willRedirect = createSignal();
  const windowRequest = createSignal();
  const finishedLoad = createSignal();
  const stoppedLoading = createSignal();
  const loadFailed = createSignal();
  let session = null;
  let url = '';
  let loading = false;
  let showsError = false;
  // The load that the app itself asked for. loaderId is null until the browser has started it.
  // There is one at most: a new load rejects the earlier one.
  let own = null;
  // The main frame's navigation between its start and the moment its document takes over; null
  // otherwise.
  let underway = null;
  // The willNavigate answer for the address asked last, kept until the navigation starts, so the
  // listeners are not asked twice.
  let asked = null;
  let reportedFailure = '';
  const refusedLoaders = /* @__PURE__ */ new Set();
  function attach(to, mainFrame) {
    session = to;
    const isMain = frameId => frameId === mainFrame;
    to.on('Page.frameRequestedNavigation', ({ frameId, url: url2, disposition }) => {
      // A navigation meant for another tab becomes a window request. In this tab the listeners are
      // asked now, and the start event uses their answer.
      if (disposition !== 'currentTab') windowRequest.emit(url2);
      else if (isMain(frameId)) asked = { url: url2, refused: emitCancellable(willNavigate, { url: url2 }) };
    });
    to.on('Page.windowOpen', ({ url: url2 }) => windowRequest.emit(url2));
    to.on('Page.frameStartedNavigating', ({ frameId, url: url2, loaderId, navigationType }) => {
      const sameDocument = /samedocument/i.test(navigationType);
      if (!isMain(frameId) || sameDocument) {
        if (!sameDocument) started.emit({ url: url2, sameDocument, mainFrame: false });
        return;
      }
      // What the app loads itself is recognised by its address and is not put before the
      // willNavigate listeners.
      const isOwn = own?.loaderId === null && sameUrl(own.url, url2);
      if (isOwn) own.loaderId = loaderId;
      else if (!asked && navigationType === 'differentDocument') {
        asked = { url: url2, refused: emitCancellable(willNavigate, { url: url2 }) };
      }
      const refused = !isOwn && asked?.refused === true && sameUrl(asked.url, url2);
      asked = null;
      underway = { loaderId, url: url2, unloadAsked: false, status: -1, certificateError: null };
      if (refused) {
        // A refused navigation has started already. Its loader is noted, and its request fails
        // when Fetch pauses it; it is not announced as started.
        refusedLoaders.add(loaderId);
        return;
      }
      loading = true;
      started.emit({ url: url2, sameDocument, mainFrame: true });
    });
    // Document requests are held here until it is decided about them. A redirect is put before the
    // willRedirect listeners, and a first request is checked against the refused loaders, from
    // which delete also takes it out. Requests that go on first wait for the permissions of their
    // origin.
    to.on('Fetch.requestPaused', ({ requestId, frameId, networkId, redirectedRequestId, request }) => {
      const target = request.url + (request.urlFragment ?? '');
      const refused =
        isMain(frameId) &&
        (redirectedRequestId
          ? emitCancellable(willRedirect, { url: target })
          : refusedLoaders.delete(networkId ?? ''));
      // Switched on for the main document alone, to learn its status and failure, and off again
      // when it has arrived, so the page's other traffic is not reported.
      if (isMain(frameId) && !refused) void to.send('Network.enable', {}).catch(() => {});
      const answered = refused
        ? to.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        : onDocument(target).then(() => to.send('Fetch.continueRequest', { requestId }));
      answered.catch(() => {});
    });
    to.on('Network.responseReceived', ({ requestId, response }) => {
      if (underway?.loaderId === requestId) underway.status = response.status;
    });
    to.on('Network.loadingFailed', ({ requestId, errorText }) => {
      if (underway?.loaderId !== requestId) return;
      reportFailure(requestId, underway.url, netErrorOf(underway.certificateError ?? errorText));
    });
    to.on('Page.frameNavigated', ({ frame }) => {
      if (!isMain(frame.id)) return;
      void to.send('Network.disable').catch(() => {});
      const status = underway?.loaderId === frame.loaderId ? underway.status : -1;
      underway = null;
      // Another document has come in place of the one the app asked for, so that load ends as
      // aborted.
      if (own && own.loaderId !== frame.loaderId) endOwn(ABORTED);
      // unreachableUrl marks the browser's own error page, which is not reported as navigated or
      // finished.
      showsError = frame.unreachableUrl !== void 0;
      url = frame.url + (frame.urlFragment ?? '');
      // Evaluates nothing of use; the user gesture is what counts. Chromium asks before an unload
      // just when the page has had one, and the app relies on being asked.
      void to.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
      if (!showsError) navigated.emit({ url, status });
    });
    to.on('Page.navigatedWithinDocument', ({ frameId, url: to2 }) => {
      if (!isMain(frameId)) return;
      url = to2;
      started.emit({ url, sameDocument: true, mainFrame: true });
    });
    to.on('Page.loadEventFired', () => {
      // Passes over the load events of an error page, of the old document while the next is on its
      // way, and of the blank page a window starts with.
      if (showsError || underway || url === '') return;
      finishedLoad.emit();
      const load2 = own;
      own = null;
      load2?.resolve();
    });
    to.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (isMain(frameId)) stop();
    });
  }
  function stop() {
    if (!loading) return;
    // When the app's new load has no loader yet, this stop belongs to the previous navigation, and
    // loading stays true.
    loading = own?.loaderId === null;
    underway = null;
    stoppedLoading.emit();
  }
  function reportFailure(loaderId, url2, { code, name }) {
    // The same failure can come from Network.loadingFailed and as the result of Page.navigate. The
    // loader's id keeps it to one report.
    if (reportedFailure === loaderId) return;
    reportedFailure = loaderId;
    loadFailed.emit({ code, description: name, url: url2, mainFrame: true });
  }
  function endOwn(error) {
    const load2 = own;
    own = null;
    load2?.reject(loadError(error, load2.url));
  }
  async function load(target, ready) {
    endOwn(ABORTED);
    const finished = new Promise((resolve2, reject) => {
      own = { url: target, loaderId: null, resolve: resolve2, reject };
    });
    // The caller may not wait for the load, and a rejection would otherwise count as unhandled.
    finished.catch(() => {});
    // Compared with own after each wait: when it differs, another load or an interruption has
    // ended this one, and nothing more may be changed.
    const mine = own;
    loading = true;
    const page = await ready;
    if (own !== mine) return finished;
    const { loaderId, errorText: given } = await page.send('Page.navigate', { url: target }).catch(error => {
      // The browser refused the command itself, which is taken for an address it cannot read.
      // Other errors, such as a lost connection, are passed on.
      if (error.name !== 'DevtoolsRefusal') throw error;
      return { loaderId: '', errorText: 'net::ERR_INVALID_URL' };
    });
    if (own !== mine) return finished;
    const errorText = (given && underway?.certificateError) || given;
    if (errorText) await fail(loaderId ?? '', target, netErrorOf(errorText));
    else if (!loaderId) {
      // No loader and no error means that the document stayed, as with a change of the fragment.
      // No load event will follow, so the load ends here.
      own = null;
      mine.resolve();
      stop();
    }
    return finished;
  }
  async function fail(loaderId, url2, error) {
    const mine = own;
    reportFailure(loaderId, url2, error);
    // The browser still puts its error page in place after a failure. The load rejects when that
    // has stopped loading, or after three seconds, so a caller can start the next one right away.
    // An aborted load shows no error page.
    if (underway && error.name !== ABORTED.name) {
      await new Promise(resolve2 => {
        const timer = setTimeout(done, ERROR_PAGE_MS);
        const unsubscribe = stoppedLoading.on(done);
        function done() {
          clearTimeout(timer);
          unsubscribe();
          resolve2();
        }
      });
    }
    if (own !== mine) return;
    own = null;
    stop();
    mine?.reject(loadError(error, url2));
  }
  return {
    attach,
    load,
    url: () => url,
    isLoading: () => loading,
    /** Until it ends, the browser holds back whatever is said to the old document. */
    isUnderway: () => underway !== null,
    /**
     * Whether an unload that the browser asks about now belongs to a navigation, and whether that one was
     * refused; null when the window itself is closing.
     */
    leaving(pageStarted) {
      // The page's report says that it started the leaving itself, so the answer lies in asked. It
      // is used up when it was a refusal.
      if (pageStarted) {
        const refused = asked?.refused === true;
        if (refused) asked = null;
        return { refused };
      }
      // The first question during a navigation belongs to it. A second one, or one without a
      // navigation, means that the window is closing.
      if (!underway || underway.unloadAsked) return null;
      underway.unloadAsked = true;
      return { refused: refusedLoaders.has(underway.loaderId) };
    },
    refuseCertificate(url2, error) {
      if (underway && sameUrl(underway.url, url2)) underway.certificateError = error;
    },
    /** The page's process has gone, or its window. */
    interrupt() {
      endOwn(ABORTED);
      stop();
    },
    stop: () => void session?.send('Page.stopLoading').catch(() => {}),
    started,
    navigated,
    willNavigate,
    willRedirect,
    windowRequest,
    finishedLoad,
    stoppedLoading,
    loadFailed,
  };
}
function sameUrl(one, other) {
  return one === other || (URL.canParse(one) && new URL(one).href === other);
}

// src/platform/chromium/page-contents.ts
var PING_MS2 = 5e3;
var MISSED_PINGS = 3;
var PAGE_SAYS_MS = 1e3;
var PROCESS_END_MS = 3e3;
var ANSWERS_MS = 2e3;
function createPage(deps) {
  const { id, bridgeScript, opened, log } = deps;
  const navigation = createPageNavigation({ onDocument: url => deps.guard.onDocument(contents, url) });
  const unloadRefused = createSignal();
  const processGone = createSignal();
  const destroyed = createSignal();
  const input = createSignal();
  const contextMenu = createSignal();
  const unresponsive = createSignal();
  const responsive = createSignal();
  let gone = false;
  let crashed = false;
  let hangs = false;
  let dialogOpen = false;
  let sheets = 0;
  // What the page has told about its unload. It arrives separately from the browser's dialog
  // event, in either order, and the second of the two triggers the answer.
  let unloadSaid = null;
  let unloadAsked = false;
  let page = null;
  const link2 = createPageLink({
    answer: (channel, values) => deps.answer(contents, channel, values),
    onInput: type => input.emit({ type }),
    onContextMenu: contextMenu.emit,
    onWindowRequest: navigation.windowRequest.emit,
    onUnload(event) {
      unloadSaid = event;
      if (unloadAsked) answerUnload();
    },
    log,
  });
  // Sets the page up while it is still held at its start. The release is the last command sent, so
  // that listeners, scripts and the pausing of requests are in place for the first document.
  // Commands to the page wait for this promise.
  const ready = opened.then(async ({ session, targetId }) => {
    navigation.attach(session, targetId);
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') dialogOpen = true;
      else if (gone) letGo(true);
      else if (unloadSaid) answerUnload();
      else {
        unloadAsked = true;
        // A page that is busy or broken may not report. After a second the answer is given without
        // it.
        setTimeout(() => unloadAsked && answerUnload(), PAGE_SAYS_MS);
      }
    });
    session.on('Page.javascriptDialogClosed', () => {
      dialogOpen = false;
    });
    await Promise.all([
      session.send('Page.enable', {}),
      session.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] }),
      link2.attach(session, targetId, bridgeScript),
      deps.guard.watchCertificates(session, navigation.refuseCertificate),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
    page = session;
    return session;
  });
  ready.catch(() => {});
  // Decides what the browser does with an unload. Without a report the page counts as wanting to
  // stay. A refusal by the app keeps the page; otherwise a page that wants to stay does so, unless
  // a listener of unloadRefused prevents that. When the window was to close and stays, the windows
  // are told, which also calls off a quit.
  function answerUnload() {
    const { held, pageStarted } = unloadSaid ?? { held: true, pageStarted: false };
    unloadSaid = null;
    unloadAsked = false;
    const leaving = navigation.leaving(pageStarted);
    const refused = leaving ? leaving.refused : !deps.mayClose();
    const kept = !refused && held && !emitCancellable(unloadRefused, {});
    if (kept && !leaving) deps.onCloseRefused();
    letGo(!refused && !kept);
  }
  const letGo = accept => void page?.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
  const watch = watchForHang2();
  function watchForHang2() {
    let missed = 0;
    let waiting = false;
    return setInterval(() => {
      // In these states a silent page is no sign of a hang: a dialog or a navigation holds answers
      // back, and a blank or crashed page has nothing to check.
      if (!page || crashed || dialogOpen || navigation.url() === '' || navigation.isUnderway()) return;
      if (waiting) {
        // The comparison is with exactly 3, so a hang is reported once, about 15 seconds after the
        // open question. The late answer then reports the page as responsive again.
        if (++missed !== MISSED_PINGS) return;
        hangs = true;
        unresponsive.emit();
        return;
      }
      missed = 0;
      waiting = true;
      const answered = () => {
        waiting = false;
        if (!hangs) return;
        hangs = false;
        if (!gone) responsive.emit();
      };
      page.send('Runtime.evaluate', { expression: '0' }).then(answered, answered);
    }, PING_MS2);
  }
  // Gives the session once the page can be navigated. A hanging page would hold up the navigation,
  // so one that does not answer in two seconds has its process ended first; the next load starts a
  // new one.
  async function replaceable() {
    const session = await ready;
    if (crashed || navigation.url() === '' || navigation.isUnderway()) return session;
    const answers = () => session.send('Runtime.evaluate', { expression: '0' });
    try {
      await boundedCall(answers, ANSWERS_MS, 'asking the page whether it runs');
    } catch (error) {
      log(`[desktop] a page that hangs is replaced: ${error}`);
      // Set before the process is ended, so crash() returns early and this planned end is not
      // announced as processGone. The next navigation clears it.
      crashed = true;
      const ended = new Promise(resolve2 => session.on('Inspector.targetCrashed', () => resolve2()));
      session.send('Page.crash').catch(() => {});
      await boundedCall(() => ended, PROCESS_END_MS, 'ending the process of a page').catch(() => {});
    }
    return session;
  }
  async function inShellWorld(expression) {
    await ready;
    await link2.evaluate(expression);
  }
  // Waits for the page to be ready, so commands given right after creation keep their order.
  // Failures are logged, except those of a page that has gone.
  const act = work =>
    void ready.then(work).catch(error => gone || log(`[desktop] the page did not take a command: ${error}`));
  const contents = {
    id,
    url: navigation.url,
    isDestroyed: () => gone,
    isCrashed: () => crashed,
    isLoading: navigation.isLoading,
    load: url => navigation.load(url, replaceable()),
    stop: navigation.stop,
    reload: () => act(async () => (await replaceable()).send('Page.reload', {})),
    send(channel, ...values) {
      if (gone) throw new Error('The page has gone.');
      link2.push(channel, values);
    },
    async insertStyleSheet(css) {
      // The sheet is kept in the shell's world under this name, where removeStyleSheet finds it.
      // It ends with the document, so a new document needs it inserted again.
      const handle = `sheet${++sheets}`;
      await inShellWorld(`{
        const sheet = new CSSStyleSheet();
        sheet.replaceSync(${JSON.stringify(css)});
        document.adoptedStyleSheets.push(sheet);
        globalThis.${handle} = sheet;
      }`);
      return handle;
    },
    removeStyleSheet: handle =>
      inShellWorld(
        `document.adoptedStyleSheets = document.adoptedStyleSheets.filter(sheet => sheet !== globalThis.${handle})`,
      ),
    // Runs in the page's own world, unlike the style sheets, and waits for a promise. The result
    // is copied as JSON.
    async runScript(expression) {
      const session = await ready;
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression,
        awaitPromise: true,
        returnByValue: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    },
    replaceMisspelling: text => act(session => session.send('Input.insertText', { text })),
    // Sends a key event that carries an editing command instead of a key, so the browser does to
    // the focused field what the command names.
    edit: command =>
      act(session => session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })),
    onNavigationStarted: navigation.started.on,
    onNavigated: navigation.navigated.on,
    onWillNavigate: navigation.willNavigate.on,
    onWillRedirect: navigation.willRedirect.on,
    onWindowRequest: navigation.windowRequest.on,
    onUnloadRefused: unloadRefused.on,
    onFinishedLoad: navigation.finishedLoad.on,
    onStoppedLoading: navigation.stoppedLoading.on,
    onLoadFailed: navigation.loadFailed.on,
    onProcessGone: processGone.on,
    onDestroyed: destroyed.on,
    onInput: input.on,
    onContextMenu: contextMenu.on,
  };
  navigation.navigated.on(() => {
    crashed = false;
  });
  return {
    contents,
    ready,
    onUnresponsive: unresponsive.on,
    onResponsive: responsive.on,
    /** The page's own scripts neither see the text nor can change it. */
    copy: text =>
      inShellWorld(`{
        const fill = event => {
          event.clipboardData.setData('text/plain', ${JSON.stringify(text)});
          event.preventDefault();
          event.stopImmediatePropagation();
        };
        addEventListener('copy', fill, { capture: true, once: true });
        document.execCommand('copy');
      }`),
    /** Asks the page first; it may keep its document. */
    close: () => act(session => session.send('Page.close')),
    crash(status, code) {
      if (gone || crashed) return;
      // Set first, so that a second report does nothing. The link forgets its documents and an
      // open load is rejected before listeners hear of it, which lets them start a new load.
      crashed = true;
      link2.forgetWorlds();
      navigation.interrupt();
      processGone.emit({ reason: GONE_REASONS[status] ?? 'crashed', exitCode: code });
    },
    destroy() {
      if (gone) return;
      // From here on send throws and failed commands are no longer logged. The watch must be
      // cleared, or its timer would run on for a page that has gone.
      gone = true;
      clearInterval(watch);
      link2.forgetWorlds();
      navigation.interrupt();
      destroyed.emit();
    },
  };
}
var GONE_REASONS = {
  'normal termination': 'clean-exit',
  'abnormal termination': 'abnormal-exit',
  'was killed': 'killed',
  killed: 'killed',
  crashed: 'crashed',
  'out of memory': 'oom',
  oom: 'oom',
  'failed to launch': 'launch-failed',
  'integrity failure': 'integrity-failure',
};

// src/platform/chromium/windows.ts
function createWindows({ browser, guard, log }) {
  const open2 = /* @__PURE__ */ new Map();
  const handlers = /* @__PURE__ */ new Map();
  const created = createSignal();
  const focused = createSignal();
  const allClosed = createSignal();
  const closeRefused = createSignal();
  let lastId = 0;
  // A page's target id is also the id of its main frame, so the same lookup serves for downloads,
  // which name a frame.
  const ofTarget = targetId => [...open2.values()].find(entry => entry.targetId === targetId);
  function answer(sender, channel, values) {
    const handler = handlers.get(channel);
    // The throw reaches the page as a general failure and the log with the channel.
    if (!handler) throw new Error('nobody handles it');
    return handler({ sender, senderFrame: mainFrameOf(sender) }, ...values);
  }
  // Returns the window at once, while the browser is still opening it. Commands given meanwhile
  // wait for the surface and are then carried out in their order.
  function create(options) {
    const { width, height } = options;
    const id = ++lastId;
    const bridgeScript = readFileSync(options.bridgeScript, 'utf8');
    const opened = browser().openWindow({ bounds: { width, height } });
    const close = createSignal();
    const closed = createSignal();
    let visible = false;
    let ended = false;
    // Says that the close listeners have already agreed, so the question that the page's unload
    // brings is not put to them again.
    let closing = false;
    const page = createPage({
      id,
      bridgeScript,
      opened,
      guard,
      answer,
      mayClose() {
        // A close through the title bar does not pass close(), so the listeners are asked here.
        // The mark is used up either way, so that a later close asks afresh.
        const may = closing || !emitCancellable(close, {});
        closing = false;
        if (!may) closeRefused.emit();
        return may;
      },
      onCloseRefused: closeRefused.emit,
      log,
    });
    // The one place where a window ends, whether it was closed, destroyed or lost. It is taken
    // from the map before the events, so listeners no longer find it, and allClosed follows the
    // last one. A second call does nothing.
    function end() {
      if (ended) return;
      ended = true;
      visible = false;
      open2.delete(id);
      page.destroy();
      closed.emit();
      if (open2.size === 0) allClosed.emit();
    }
    opened.then(
      ({ targetId, surface }) => {
        // The window was destroyed before it existed on the screen; its target is known just now
        // and is closed.
        if (ended) return closeTarget(targetId);
        entry.targetId = targetId;
        entry.surface = surface;
        surface.onFocused(() => focused.emit(window2));
      },
      error => {
        log(`[desktop] a window could not be opened: ${error}`);
        // A window that never opened goes the way of a crashed one: 'launch-failed' is told first,
        // then the window is closed.
        page.crash('failed to launch', 0);
        end();
      },
    );
    // Acts at once when the surface is there, and otherwise after the opening, unless the window
    // has ended by then. A failed opening has been dealt with above and is ignored here.
    function act(work) {
      assertOpen();
      if (entry.surface) work(entry.surface);
      else void opened.then(({ surface }) => ended || work(surface)).catch(() => {});
    }
    function assertOpen() {
      if (ended) throw new Error('The window was destroyed.');
    }
    function read(value) {
      return () => {
        assertOpen();
        return value();
      };
    }
    function show(activate) {
      act(surface => surface.show(activate));
      visible = true;
    }
    // Stands in for the bounds until the surface can tell them.
    let wanted = { x: 0, y: 0, width, height };
    const window2 = {
      id,
      contents: page.contents,
      show: () => show(true),
      showInactive: () => show(false),
      hide() {
        act(surface => surface.hide());
        visible = false;
      },
      // Without the test, focusing a hidden window could bring it up.
      focus: () => act(surface => visible && surface.activate()),
      restore: () => act(surface => surface.restore()),
      close() {
        assertOpen();
        // The listeners are asked first and the page after them; a refusal by either is told
        // through closeRefused. The window ends when the browser reports its page as closed.
        if (emitCancellable(close, {})) return closeRefused.emit();
        closing = true;
        page.close();
      },
      destroy() {
        // Without questions to the listeners or the page. The window ends at once and does not
        // wait for the browser.
        assertOpen();
        if (entry.targetId) closeTarget(entry.targetId);
        end();
      },
      isVisible: read(() => visible),
      isMinimized: read(() => entry.surface?.isMinimized() ?? false),
      isFocused: read(() => entry.surface?.isFocused() ?? false),
      isDestroyed: () => ended,
      bounds: read(() => entry.surface?.bounds() ?? wanted),
      setBounds(bounds) {
        wanted = bounds;
        act(surface => surface.place(bounds));
      },
      setTitleBarOverlay() {
        assertOpen();
        throw new Error('The title bars of this desktop draw themselves.');
      },
      onClose: close.on,
      onClosed: closed.on,
      onUnresponsive: page.onUnresponsive,
      onResponsive: page.onResponsive,
      onSessionEnd: () => () => {},
    };
    const entry = { window: window2, page, targetId: null, surface: null, end };
    // Registered before created is emitted, so that its listeners can already look the window up.
    open2.set(id, entry);
    created.emit(window2);
    return window2;
  }
  function closeTarget(targetId) {
    void browser()
      .connection.send('Target.closeTarget', { targetId })
      .catch(() => {});
  }
  const windows = {
    create,
    all: () => [...open2.values()].map(({ window: window2 }) => window2),
    onCreated: created.on,
    onFocused: focused.on,
    contents: id => open2.get(id)?.page.contents ?? null,
    windowOf: contents => open2.get(contents.id)?.window ?? null,
  };
  const requests = {
    handle(channel, handler) {
      if (handlers.has(channel)) throw new Error(`A handler for "${channel}" is registered already.`);
      handlers.set(channel, handler);
    },
  };
  return {
    windows,
    requests,
    onAllClosed: allClosed.on,
    /** A window or its page kept itself open. */
    onCloseRefused: closeRefused.on,
    /** The page whose main frame this is, or null. */
    pageOfFrame: frameId => ofTarget(frameId)?.page.contents ?? null,
    surfaceOf: window2 => (window2 && open2.get(window2.id)?.surface) ?? void 0,
    /** Any page will do: the browser holds the clipboard's text from then on. */
    writeClipboard(text) {
      const entries = [...open2.values()];
      // Copying needs a page. The focused window's page is preferred, otherwise the oldest one is
      // used.
      const entry = entries.find(({ surface }) => surface?.isFocused()) ?? entries[0];
      if (!entry) return log('[desktop] nothing was copied: no window is open');
      entry.page.copy(text).catch(error => log(`[desktop] nothing was copied: ${error}`));
    },
    /** To be called once for each browser that runs. */
    follow({ onPageClosed, onPageCrashed }) {
      onPageClosed(targetId => ofTarget(targetId)?.end());
      onPageCrashed(({ targetId, status, code }) => ofTarget(targetId)?.page.crash(status, code));
    },
    endAll() {
      // Copied, as each end takes its window out of the map.
      for (const { end } of [...open2.values()]) end();
    },
  };
}
/**
 * Getters, so that a handler which keeps the frame sees its present address and state, not those
 * of the request.
 */
function mainFrameOf(contents) {
  return {
    get url() {
      return contents.url();
    },
    get detached() {
      return contents.isDestroyed();
    },
    isDestroyed: () => contents.isDestroyed(),
  };
}

// src/platform/chromium/create-shell.ts
function createShell(options) {
  const {
    appName,
    platform,
    env,
    asRoot,
    extensionFolder,
    program,
    path: path2,
    sealing,
    endProcess,
    log,
  } = options;
  const shellLost = createSignal();
  // Read when the browser starts, so disableHardwareAcceleration has an effect just before that.
  let hardwareAcceleration = true;
  let browser = null;
  let lost = false;
  let starting = null;
  // The parts below are built before a browser exists. They get this function instead of a
  // browser, and using one too early or after a loss throws.
  const runningBrowser = () => {
    if (!browser || lost) throw new Error('The browser that shows the windows does not run.');
    return browser;
  };
  const guard = createPageGuard(runningBrowser, log);
  const windows = createWindows({ browser: runningBrowser, guard, log });
  const jar = createCookieJar(runningBrowser);
  const dialogs = createDialogs({
    browser: browserForDialogs,
    surfaceOf: windows.surfaceOf,
    home: () => path2('home'),
    env,
    actOnRole,
    log,
  });
  const downloads = createDownloads({
    waitingFolder: () => join6(path2('userData'), 'downloads'),
    downloadsFolder: () => path2('downloads'),
    dialogs,
    pageOfFrame: windows.pageOfFrame,
    windowOf: windows.windows.windowOf,
    log,
  });
  let journal = null;
  const life = createAppLife({
    windows: windows.windows,
    // After a loss the windows are ended by the shell itself. That must not look like a person
    // closing the last one, which might make the app quit; onShellLost is told instead.
    onAllWindowsClosed: listener => windows.onAllClosed(() => lost || listener()),
    onCloseRefused: windows.onCloseRefused,
    async closeBrowser() {
      if (!browser || lost) return;
      // The journal is removed when the browser ended by itself. After it had to be killed, the
      // copy stays for the next start.
      if (await browser.close()) await journal?.close();
    },
    dropBrowser: () => browser?.drop(),
    endProcess,
  });
  function start(profileFolder) {
    const deps = {
      appName,
      platform,
      env,
      asRoot,
      profileFolder,
      extensionFolder,
      hardwareAcceleration,
      log,
      ...(program !== void 0 && { program }),
    };
    return startBrowser(deps);
  }
  // The order is part of the contract: the cookies are restored before the first page can load,
  // and the journal starts to follow after that, so the restoring does not trigger a write.
  async function open2() {
    browser = await start(join6(path2('userData'), 'browser'));
    browser.onLost(sentence => {
      // Set before the listeners hear of it, so that a dialog they open starts a browser of its
      // own, and the windows' end below is not taken for the last one closing.
      lost = true;
      shellLost.emit(sentence);
      windows.endAll();
    });
    windows.follow(browser);
    jar.follow(browser);
    journal = createCookieJournal({ file: join6(path2('userData'), 'cookies.sealed'), jar, sealing, log });
    await journal.restore();
    journal.follow();
    await downloads.follow(browser);
  }
  // Waits for a start that is under way and uses the app's browser when it runs. Otherwise one is
  // started with a temporary profile just for the dialog; done closes it in the background and
  // then removes the folder.
  async function browserForDialogs() {
    if (starting) await starting.catch(() => {});
    if (browser && !lost) return { browser, done() {} };
    const folder = await mkdtemp(join6(tmpdir(), 'larkpin-box-'));
    const own = await start(folder);
    return {
      browser: own,
      done: () => void own.close().then(() => rm4(folder, { recursive: true, force: true, maxRetries: 5 })),
    };
  }
  function actOnRole(role, window2) {
    const { contents } = window2;
    if (role === 'quit') life.quit();
    else if (role === 'close') window2.close();
    else if (role === 'reload') contents.reload();
    else if (role === 'minimize') window2.hide();
    else if (role !== 'togglefullscreen') contents.edit(role);
  }
  const session = {
    cookiesFor: jar.ofUrl,
    onCookieChanged: jar.onChanged,
    async flushCookies() {
      if (!journal) throw new Error('The browser does not run yet.');
      await journal.flush();
    },
    request: createSessionRequest({ jar, userAgent: () => runningBrowser().userAgent, log }),
    fetch: (...request) => fetch(...request),
    setPermissionHandlers: guard.setPermissionHandlers,
    setDisplayMediaHandler: guard.setDisplayMediaHandler,
    setCertificateHandler: guard.setCertificateHandler,
    onDownload: downloads.onStarted,
    // The browser tells nobody but the person which words it takes for misspelled, so none is ever offered.
    addWordToDictionary() {},
  };
  return {
    ...life,
    // The start happens once: later calls get the same promise, a failed one included.
    whenReady: () => (starting ??= open2()),
    onShellLost: shellLost.on,
    disableHardwareAcceleration() {
      hardwareAcceleration = false;
    },
    windows: windows.windows,
    requests: windows.requests,
    session,
    dialogs,
    writeClipboard: windows.writeClipboard,
  };
}

// test/platform/shell-under-test.ts
var BRIDGE = `pageShell.expose('desk', {
  ask: (channel, ...values) => pageShell.request(channel, ...values),
  listen(channel, listener) {
    if (typeof listener !== 'function') throw new TypeError('listen(channel, listener) requires a function');
    return pageShell.subscribe(channel, payload => listener(payload));
  },
  parts: { fixed: true },
});`;
/**
 * Starts a shell on a folder of its own and replaces what would touch the surroundings: the user's
 * folders lie inside that folder, log lines and exit codes are collected in lists, and ending the
 * process is just noted.
 */
async function startTestShell({ folder = newFolder(), sealing = openSealing, env = process.env } = {}) {
  const bridgeScript = join7(folder, 'bridge.js');
  writeFileSync(bridgeScript, BRIDGE);
  const lines = [];
  const exits = [];
  const shell2 = createShell({
    appName: 'Larkpin',
    platform: 'linux',
    env,
    asRoot: process.getuid?.() === 0,
    extensionFolder: fileURLToPath(new URL('../../src/platform/chromium/extension', import.meta.url)),
    path: which => (which === 'userData' ? folder : join7(folder, which)),
    sealing,
    endProcess: code => void exits.push(code),
    log: line => void lines.push(line),
  });
  await shell2.whenReady().catch(error => {
    // No shell is returned after a failed start, so nobody could call end; the folder is removed
    // here.
    rmSync(folder, { recursive: true, force: true });
    throw error;
  });
  const browser = browserOf(folder);
  return {
    ...shell2,
    folder,
    lines,
    exits,
    open: () => shell2.windows.create({ width: 800, height: 600, bridgeScript }),
    killBrowser: () => process.kill(browser, 'SIGKILL'),
    async end() {
      // exit is skipped when the shell has already ended its process. The folder goes after the
      // browser, which would otherwise still write into it.
      if (exits.length === 0) shell2.exit(0);
      await until(() => !isRunning(browser));
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}
var newFolder = () => mkdtempSync(join7(tmpdir2(), 'larkpin-shell-'));
/**
 * Keeps the text readable, so the tests need no keychain.
 */
var openSealing = {
  available: () => true,
  backend: () => 'test',
  seal: text => Buffer.from(text),
  unseal: bytes => Buffer.from(bytes).toString(),
};
async function until(condition) {
  while (!(await condition())) await new Promise(resolve2 => setTimeout(resolve2, 20));
}
/**
 * On Linux Chromium's lock in the profile is a link whose target is the host name and the process
 * number: 'host-1234' gives 1234. The last part is taken because a host name can contain hyphens.
 */
function browserOf(folder) {
  return Number(
    readlinkSync(join7(folder, 'browser', 'SingletonLock'))
      .split('-')
      .at(-1),
  );
}
function isRunning(pid) {
  try {
    // A process that has ended but was not yet collected by its parent still has this file, with
    // the state Z, and counts as ended. The name in parentheses is matched greedily, since it can
    // contain parentheses itself. A missing file means that the process has gone.
    return !/^\d+ \(.*\) Z/.test(readFileSync2(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}

// <stdin>
var shell = await startTestShell({ folder: '/tmp/larkpin-killed-Iqld4D' });
// The page asks to stay whenever it would be unloaded. The line below is printed once this load
// has finished, so whoever reads the output knows that the page is there.
await shell.open().contents.load('data:text/html,<script>onbeforeunload = () => "stay"</script>');
console.log('open');
