/** One message between a page and the app: a kind, a few names, and plain data that may hold byte arrays. */
export interface WireMessage {
  kind: string;
  /** What the message is about: numbers of requests, a channel. */
  about: (string | number)[];
  values: unknown[];
}

export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

export type Wire = ReturnType<typeof createWire>;

/**
 * Turns messages into texts and back. Byte arrays go ahead of their message in parts, so that no single text
 * holds up everything behind it. The same function runs here and, as text, in pages: it uses nothing from
 * outside itself.
 */
export function createWire(base64: Base64) {
  const PART_BYTES = 768 * 1024;
  type Path = (string | number)[];

  /** A copy of the data without its byte arrays, which are collected with their places. */
  function takeBytes(value: unknown, path: Path, taken: { path: Path; bytes: Uint8Array }[]): unknown {
    if (typeof value !== 'object' || value === null) return value;
    if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
      const bytes =
        value instanceof ArrayBuffer
          ? new Uint8Array(value)
          : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
      taken.push({ path, bytes });
      return null;
    }
    if (Array.isArray(value)) return value.map((entry, index) => takeBytes(entry, [...path, index], taken));
    const kind = Object.getPrototypeOf(value);
    if (kind !== Object.prototype && kind !== null) return value;
    return Object.fromEntries(
      Object.entries(value).map(([name, member]) => [name, takeBytes(member, [...path, name], taken)]),
    );
  }

  /** Throws at once for what is no plain data. Byte arrays are read as their parts are taken. */
  function write({ kind, about, values }: WireMessage): Generator<string> {
    const taken: { path: Path; bytes: Uint8Array }[] = [];
    const given = values.slice(0, values.findLastIndex(value => value !== undefined) + 1);
    const plain = takeBytes(given, [], taken);
    // A value left out between others is no null: its place comes after those of the arrays, and stays without one.
    const leftOut = given.flatMap((value, index) => (value === undefined ? [[index]] : []));
    const text = JSON.stringify([kind, about, plain, [...taken.map(({ path }) => path), ...leftOut]]);
    return texts(
      text,
      taken.map(({ bytes }) => bytes),
    );
  }

  function* texts(text: string, arrays: Uint8Array[]): Generator<string> {
    for (const bytes of arrays) {
      const parts = Math.max(1, Math.ceil(bytes.length / PART_BYTES));
      for (let part = 0; part < parts; part++) {
        const last = part === parts - 1;
        yield `${last ? '=' : '+'}${base64.encode(bytes.subarray(part * PART_BYTES, (part + 1) * PART_BYTES))}`;
      }
    }
    yield text;
  }

  /** Gives a message with its last text, null before. */
  function createReader(): (text: string) => WireMessage | null {
    let parts: Uint8Array[] = [];
    let arrays: Uint8Array[] = [];
    return text => {
      if (text[0] === '+' || text[0] === '=') {
        parts.push(base64.decode(text.slice(1)));
        if (text[0] === '=') {
          arrays.push(parts.length === 1 ? parts[0]! : joined(parts));
          parts = [];
        }
        return null;
      }
      const [kind, about, values, places] = JSON.parse(text);
      for (const [index, path] of (places as Path[]).entries()) putAt(values, path, arrays[index]);
      arrays = [];
      return { kind, about, values };
    };
  }

  function joined(parts: Uint8Array[]): Uint8Array {
    const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
    let at = 0;
    for (const part of parts) {
      whole.set(part, at);
      at += part.length;
    }
    return whole;
  }

  function putAt(values: object, path: Path, value: unknown) {
    let holder = values as Record<string | number, object>;
    for (const name of path.slice(0, -1)) holder = holder[name] as Record<string | number, object>;
    const member = { value, writable: true, enumerable: true, configurable: true };
    Object.defineProperty(holder, path.at(-1)!, member);
  }

  return { write, createReader };
}
