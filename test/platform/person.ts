import x11, { type XClient } from 'x11';

/** What a person does at the screen: real keys, and a look at the colours. */

const KEYS = {
  Escape: 9,
  Tab: 23,
  w: 25,
  r: 27,
  o: 32,
  Return: 36,
  k: 45,
  F12: 96,
  Up: 111,
  Down: 116,
} as const;
const PRESS = 2;
const RELEASE = 3;
const PRESS_BUTTON = 4;
const RELEASE_BUTTON = 5;
const MOVE = 6;
const BUTTONS = { left: 1, right: 3 };
const CLIENT_MESSAGE = 33;
const WHOLE_PIXELS = 2;

/** Presses keys in the window with this title, once it has the keyboard. */
export async function pressIn(title: string, ...keys: (keyof typeof KEYS)[]): Promise<void> {
  await withScreen(async (client, root) => {
    await focusedWindow(client, title);
    const fakeInput = await fakeInputOf(client);
    for (const key of keys) {
      fakeInput(PRESS, KEYS[key], 0, root, 0, 0);
      fakeInput(RELEASE, KEYS[key], 0, root, 0, 0);
    }
    await settled(client);
  });
}

/** Clicks there on the screen. */
export async function clickAt(x: number, y: number, button: 'left' | 'right'): Promise<void> {
  await withScreen(async (client, root) => {
    const fakeInput = await fakeInputOf(client);
    fakeInput(MOVE, 0, 0, root, x, y);
    for (const type of [PRESS_BUTTON, RELEASE_BUTTON]) fakeInput(type, BUTTONS[button], 0, root, 0, 0);
    await settled(client);
  });
}

/** Presses the close control in the title bar of the window with this title. */
export async function closeByControl(title: string): Promise<void> {
  await withScreen(async client => {
    const window = await focusedWindow(client, title);
    const message = Buffer.alloc(32);
    message.writeUInt8(CLIENT_MESSAGE, 0);
    message.writeUInt8(32, 1);
    message.writeUInt32LE(window, 4);
    message.writeUInt32LE(await atom(client, 'WM_PROTOCOLS'), 8);
    message.writeUInt32LE(await atom(client, 'WM_DELETE_WINDOW'), 12);
    client.SendEvent(window, false, 0, message);
    await settled(client);
  });
}

/**
 * Waits until a window of this title has had the keyboard for as long as a person needs at least: by then the
 * browser has handed it on to the page, and a window that closes is gone.
 */
async function focusedWindow(client: XClient, title: string): Promise<number> {
  const name = await atom(client, '_NET_WM_NAME');
  let seen = 0;
  for (let last = 0; ; await new Promise(resolve => setTimeout(resolve, 20))) {
    const { focus } = await settled(client);
    const found = await new Promise<string>(resolve =>
      client.GetProperty(0, focus, name, 0, 0, 100, (error, property) =>
        resolve(error ? '' : property.data.toString()),
      ),
    );
    seen = found === title && focus === last ? seen + 1 : 0;
    if (seen > 8) return focus;
    last = focus;
  }
}

function atom(client: XClient, name: string): Promise<number> {
  return new Promise(resolve => client.InternAtom(false, name, (_, atom) => resolve(atom)));
}

/** Everything asked of the screen before this has been done. */
function settled(client: XClient): Promise<{ focus: number }> {
  return new Promise(resolve => client.GetInputFocus((_, focus) => resolve(focus)));
}

type FakeInput = (type: number, detail: number, time: number, root: number, x: number, y: number) => void;

function fakeInputOf(client: XClient): Promise<FakeInput> {
  return new Promise((resolve, reject) =>
    client.require('xtest', (error, extension) =>
      error ? reject(error) : resolve((extension as { FakeInput: FakeInput }).FakeInput),
    ),
  );
}

/** What the screen shows at a point, as "rrggbb". */
export const screenColor = (x: number, y: number): Promise<string> =>
  withScreen((client, root) => colorAt(client, root, x, y));

export function colorAt(client: XClient, root: number, x: number, y: number): Promise<string> {
  return new Promise((resolve, reject) =>
    client.GetImage(WHOLE_PIXELS, root, x, y, 1, 1, 0xffffff, (error, image) =>
      error ? reject(error) : resolve(image.data.readUIntLE(0, 3).toString(16).padStart(6, '0')),
    ),
  );
}

export async function withScreen<T>(work: (client: XClient, root: number) => Promise<T>): Promise<T> {
  const { client, screen } = await new Promise<{ client: XClient; screen: { root: number }[] }>(
    (resolve, reject) => {
      x11.createClient({}, (error, display) => (error ? reject(error) : resolve(display)));
    },
  );
  client.on('error', () => {});
  try {
    return await work(client, screen[0]!.root);
  } finally {
    client.terminate();
  }
}
