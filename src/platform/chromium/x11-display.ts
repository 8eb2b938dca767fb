/*
 * Connects to an X display and wraps the calls that the app's windows need, turning callbacks into
 * promises and atom names into numbers. The atoms are fetched right after connecting, since every
 * property is named by its number. Events arrive on the one client and are handed on by window id
 * to the listener registered for that window. Opening can reject, but afterwards a failed query
 * gives an empty result or null instead.
 */
import x11, { type XClient, type XEvent } from 'x11';
import { boundedCall } from '../../foundation/async/bounded-call.ts';

const CONNECT_MS = 5_000;
/**
 * As the type in a property request, zero accepts whatever type the property has.
 */
const ANY_TYPE = 0;
const REPLACE = 0;
/**
 * In units of four bytes, so one read brings at most 4096 bytes, and the rest of a longer property
 * is not read.
 */
const MOST_WORDS = 1024;
const CLIENT_MESSAGE = 33;

/**
 * Only these names can be used with the functions below, so a new one has to be added here first.
 */
const ATOMS = [
  '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_SUPPORTING_WM_CHECK',
  '_NET_WM_ICON',
  '_NET_WM_NAME',
  '_NET_WM_STATE',
  '_NET_WM_STATE_HIDDEN',
  '_NET_WM_STATE_MODAL',
  '_NET_WM_WINDOW_TYPE',
  '_NET_WM_WINDOW_TYPE_DIALOG',
  'WM_TRANSIENT_FOR',
  'ATOM',
  'CARDINAL',
  'WINDOW',
] as const;
type AtomName = (typeof ATOMS)[number];

export type X11Display = Awaited<ReturnType<typeof openX11Display>>;

/** The screen and its windows, as far as the app looks after its own. Rejects when it cannot be reached. */
export async function openX11Display(name: string) {
  const { client, root } = await boundedCall(() => connect(name), CONNECT_MS, 'reaching the X display');
  const atoms = await internAtoms(client);
  const heard = new Map<number, (event: XEvent) => void>();
  const { StructureNotify, PropertyChange, FocusChange, SubstructureNotify, SubstructureRedirect } =
    x11.eventMask as Record<string, number>;
  // Requests about a window that has gone meanwhile are no concern of anybody's.
  client.on('error', () => {});
  client.on('event', event => {
    heard.get(event.wid)?.(event);
    // Forgotten only after the listener has heard of it. The number may later belong to another
    // window.
    if (event.name === 'DestroyNotify') heard.delete(event.wid);
  });

  // An error gives an empty buffer, so a window that has gone reads like one without the property.
  const property = (window: number, name: AtomName): Promise<Buffer> =>
    new Promise(resolve =>
      client.GetProperty(0, window, atoms[name], ANY_TYPE, 0, MOST_WORDS, (error, found) =>
        resolve(error ? Buffer.alloc(0) : found.data),
      ),
    );

  return {
    client,
    root,
    atoms,
    property,
    /** Without a window manager nobody answers requests to activate a window. */
    managed: (await property(root, '_NET_SUPPORTING_WM_CHECK')).length > 0,
    // Each value takes 32 bits, and the list replaces what the property held before.
    setProperty: (window: number, name: AtomName, type: AtomName, values: number[]) =>
      client.ChangeProperty(REPLACE, window, atoms[name], atoms[type], 32, values),
    // A window has one listener, and a second call replaces the first. It is registered before the
    // events are asked for, so that none goes unheard.
    follow(window: number, listener: (event: XEvent) => void) {
      heard.set(window, listener);
      client.ChangeWindowAttributes(window, {
        eventMask: StructureNotify! | PropertyChange! | FocusChange!,
      });
    },
    tellWindowManager(window: number, type: AtomName, ...values: number[]) {
      const message = clientMessage(window, atoms[type], values);
      // Goes to the root, with the masks a window manager listens for there. The window concerned
      // is named in the message itself.
      client.SendEvent(root, false, SubstructureNotify! | SubstructureRedirect!, message);
    },
    // Asks for the place relative to the root, because a window inside a manager's frame has a
    // position relative to that frame.
    placeOf: (window: number) =>
      new Promise<{ x: number; y: number } | null>(resolve =>
        client.TranslateCoordinates(window, root, 0, 0, (error, place) =>
          resolve(error ? null : { x: place.destX, y: place.destY }),
        ),
      ),
    pointer: () =>
      new Promise<{ x: number; y: number } | null>(resolve =>
        client.QueryPointer(root, (error, pointer) =>
          resolve(error ? null : { x: pointer.rootX, y: pointer.rootY }),
        ),
      ),
    /** The window with this in its title. A window manager's frames put windows two levels below the root. */
    async windowTitled(part: string, parent = root, levels = 2): Promise<number | null> {
      const children = await new Promise<number[]>(resolve =>
        client.QueryTree(parent, (error, tree) => resolve(error ? [] : tree.children)),
      );
      const titles = await Promise.all(children.map(child => property(child, '_NET_WM_NAME')));
      // The titles are buffers, so this looks for the UTF-8 bytes of the part anywhere in them.
      const at = titles.findIndex(title => title.includes(part));
      if (at !== -1) return children[at]!;
      if (levels === 1) return null;
      // A whole level is searched before the next. From the root with 2 levels, its children come
      // first, then theirs with 1 level, where the search stops. It relies on being called as a
      // method of the display object.
      const below = await Promise.all(children.map(child => this.windowTitled(part, child, levels - 1)));
      return below.find(found => found !== null) ?? null;
    },
  };
}

function connect(display: string): Promise<{ client: XClient; root: number }> {
  return new Promise((resolve, reject) => {
    const connecting = x11.createClient({ display }, (error, found) => {
      if (error) reject(error);
      else resolve({ client: found.client, root: found.screen[0]!.root });
    });
    // An error can also come as an event. Once the promise has settled, a later reject changes
    // nothing.
    connecting.on('error', reject);
  });
}

async function internAtoms(client: XClient): Promise<Record<AtomName, number>> {
  // The requests go out together, and a single failure rejects the whole opening.
  const numbers = ATOMS.map(
    name =>
      new Promise<[string, number]>((resolve, reject) =>
        client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve([name, atom]))),
      ),
  );
  return Object.fromEntries(await Promise.all(numbers)) as Record<AtomName, number>;
}

/**
 * The code is at byte 0, the size of the values in bits at 1, the window at 4, the type at 8 and
 * the values from 12 on. Five values fit: a sixth would start at byte 32, past the end, and throw.
 * Those not given stay zero.
 */
function clientMessage(window: number, type: number, values: number[]): Buffer {
  const message = Buffer.alloc(32);
  message.writeUInt8(CLIENT_MESSAGE, 0);
  message.writeUInt8(32, 1);
  for (const [index, value] of [window, type, ...values].entries()) {
    message.writeUInt32LE(value, 4 + index * 4);
  }
  return message;
}
