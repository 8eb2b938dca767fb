/*
 * Writes messages to texts, feeds these to a fresh reader and compares what comes out with what
 * went in. Node's Buffer supplies the base64 functions. The cases cover large, empty and offset
 * byte arrays, values left out, and a member with the name of the prototype.
 */
import { expect, test } from 'vitest';
import { createWire, type WireMessage } from './wire.ts';

const wire = createWire({
  encode: bytes => Buffer.from(bytes).toString('base64'),
  decode: text => new Uint8Array(Buffer.from(text, 'base64')),
});

function sent(message: WireMessage): { read: WireMessage | null; texts: string[] } {
  // A reader of its own for each message, since a reader keeps the parts it has received until the
  // message's last text.
  const read = wire.createReader();
  const texts = [...wire.write(message)];
  return { read: texts.map(read).at(-1)!, texts };
}

test('plain data and byte arrays of every size arrive as they were', () => {
  // At 786,432 bytes a part this takes nine texts, the last one short. The pattern repeats every
  // 251 bytes, which does not divide the part size, so parts in the wrong order would not compare
  // equal.
  const big = new Uint8Array(7_000_001).map((_, index) => index % 251);
  const values = [
    'half of a pair: \ud800',
    null,
    { files: [{ name: 'a', bytes: big }, { bytes: new Uint8Array(0) }], __proto__: null },
    new Uint8Array([1, 2, 3]).subarray(1),
  ];

  const { read, texts } = sent({ kind: 'request', about: [7, 'files'], values });

  expect(read?.about).toEqual([7, 'files']);
  expect(read?.values[0]).toBe('half of a pair: \ud800');
  const { files } = read!.values[2] as { files: { bytes: Uint8Array }[] };
  expect(Buffer.compare(files[0]!.bytes, big)).toBe(0);
  expect(files[1]!.bytes).toHaveLength(0);
  expect(read?.values[3]).toEqual(new Uint8Array([2, 3]));
  // A full part becomes 1,048,576 characters and its mark. The big array in a single text would
  // take more than nine million.
  expect(Math.max(...texts.map(text => text.length))).toBeLessThan(5_000_000);
});

test.each([
  [['a', undefined, undefined], ['a']],
  [
    ['a', null],
    ['a', null],
  ],
  [
    ['a', undefined, new Uint8Array([1]), null],
    ['a', undefined, new Uint8Array([1]), null],
  ],
])('what is left out stays left out, null does not: %j', (values, arrived) => {
  expect(sent({ kind: 'request', about: [], values }).read?.values).toStrictEqual(arrived);
});

test('a record’s member names cannot reach beyond the record', () => {
  // JSON.parse makes this name an own member, where an object literal would set the prototype. As
  // a byte array it then gets a path that ends in that name, which the reader has to write to.
  const values = [JSON.parse('{"__proto__": {"polluted": true}}')];
  Object.defineProperty(values[0], '__proto__', { value: new Uint8Array([1]), enumerable: true });

  sent({ kind: 'request', about: [], values });

  expect(Object.hasOwn(Object.prototype, 'polluted')).toBe(false);
  expect(({} as { polluted?: boolean }).polluted).toBeUndefined();
});
