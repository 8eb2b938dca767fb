import x11, { type XClient } from 'x11';

/** What a person does at the screen: real keys, and a look at the colours. */

const KEYS = { Escape: 9, Tab: 23, Return: 36, Up: 111, Down: 116 } as const;
const PRESS = 2;
const RELEASE = 3;
const WHOLE_PIXELS = 2;

/** Presses keys in the window with this title, once it has the keyboard. */
export async function pressIn(title: string, ...keys: (keyof typeof KEYS)[]): Promise<void> {
  await withScreen(async (client, root) => {
    const name = await new Promise<number>(resolve =>
      client.InternAtom(false, '_NET_WM_NAME', (_, atom) => resolve(atom)),
    );
    const focusedTitle = () =>
      new Promise<string>(resolve =>
        client.GetInputFocus((_, { focus }) =>
          client.GetProperty(0, focus, name, 0, 0, 100, (error, found) =>
            resolve(error ? '' : found.data.toString()),
          ),
        ),
      );
    while ((await focusedTitle()) !== title) await new Promise(resolve => setTimeout(resolve, 20));
    const { FakeInput } = await new Promise<{ FakeInput: FakeInput }>((resolve, reject) =>
      client.require('xtest', (error, extension) =>
        error ? reject(error) : resolve(extension as { FakeInput: FakeInput }),
      ),
    );
    for (const key of keys) {
      FakeInput(PRESS, KEYS[key], 0, root, 0, 0);
      FakeInput(RELEASE, KEYS[key], 0, root, 0, 0);
    }
    await new Promise(resolve => client.GetInputFocus(resolve));
  });
}
type FakeInput = (type: number, key: number, time: number, root: number, x: number, y: number) => void;

/** What the screen shows at a point, as "rrggbb". */
export function screenColor(x: number, y: number): Promise<string> {
  return withScreen(
    (client, root) =>
      new Promise((resolve, reject) =>
        client.GetImage(WHOLE_PIXELS, root, x, y, 1, 1, 0xffffff, (error, image) =>
          error ? reject(error) : resolve(image.data.readUIntLE(0, 3).toString(16).padStart(6, '0')),
        ),
      ),
  );
}

async function withScreen<T>(work: (client: XClient, root: number) => Promise<T>): Promise<T> {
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
