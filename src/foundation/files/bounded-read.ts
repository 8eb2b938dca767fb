import { isUtf8 } from 'node:buffer';
import { type BigIntStats, constants } from 'node:fs';
import { type FileHandle, lstat, open } from 'node:fs/promises';
import { isAbsence, READ_NONBLOCKING, sameFile } from '../paths/file-probes.ts';
import { errorCode } from '../text/failures.ts';
import { codePointIndex, codePointLength } from '../text/text.ts';

/**
 * Reads of files whose size and kind the app does not control. Each gives the status of the very file it opened, so
 * that the caller can check afterwards that the path still names it.
 */

const READ_CHUNK = 65_536;
const LARGE_CHUNK = 1_048_576;

export class ReadFailure extends Error {
  override readonly name = 'ReadFailure';
  readonly code: 'ENOTFILE' | 'EFBIG' | 'EILSEQ';
  /** With "EILSEQ": the same bytes, the malformed ones replaced. */
  readonly text?: string;

  constructor(code: ReadFailure['code'], message: string, text?: string) {
    super(message);
    this.code = code;
    if (text !== undefined) this.text = text;
  }
}

export interface BoundedReadOptions {
  /** The last name must not be a link, and the file opened must be the one that was looked at. */
  noFollow?: boolean;
}

export interface BoundedTextOptions extends BoundedReadOptions {
  /** Malformed bytes fail instead of being replaced. */
  strictUtf8?: boolean;
}

/** The whole file when it is a regular one within the cap; it fails otherwise and never gives a part. */
export async function readBoundedBytes(
  path: string,
  maxBytes: number,
  { noFollow = false }: BoundedReadOptions = {},
): Promise<{ bytes: Buffer; opened: BigIntStats }> {
  const looked = noFollow ? await lstat(path, { bigint: true }) : null;
  if (looked && !looked.isFile()) throw notFile(path);
  const flags = noFollow ? READ_NONBLOCKING | (constants.O_NOFOLLOW ?? 0) : READ_NONBLOCKING;

  return withOpened(path, flags, async (handle, opened) => {
    if (!opened.isFile() || (looked && !sameFile(opened, looked))) throw notFile(path);
    if (opened.size > maxBytes) throw tooLarge(path, maxBytes);
    const pieces: Buffer[] = [];
    let read = 0;
    for (;;) {
      // One byte beyond the cap tells that the file has grown past it.
      const buffer = Buffer.alloc(Math.min(READ_CHUNK, maxBytes + 1 - read));
      const { bytesRead } = await handle.read(buffer, 0, buffer.length, read);
      if (bytesRead === 0) return { bytes: joined(pieces), opened };
      read += bytesRead;
      if (read > maxBytes) throw tooLarge(path, maxBytes);
      pieces.push(buffer.subarray(0, bytesRead));
    }
  });
}

/** The whole file as text. A byte-order mark stays as its first character. */
export async function readBoundedFile(
  path: string,
  maxBytes: number,
  { noFollow = false, strictUtf8 = false }: BoundedTextOptions = {},
): Promise<{ text: string; opened: BigIntStats }> {
  const { bytes, opened } = await readBoundedBytes(path, maxBytes, { noFollow });
  const text = bytes.toString('utf8');
  if (strictUtf8 && !isUtf8(bytes)) throw new ReadFailure('EILSEQ', `${path} is not UTF-8 text`, text);
  return { text, opened };
}

/** The text of a file that anybody may have put there, or null. */
export async function readUntrustedFile(path: string, maxBytes: number): Promise<string | null> {
  try {
    return (await readBoundedFile(path, maxBytes, { noFollow: true })).text;
  } catch {
    return null;
  }
}

/** What to say after the file's name; null when there is no such file. */
export function boundedReadFailure(failure: unknown, maxBytes: number): string | null {
  if (isAbsence(failure)) return null;
  const code = errorCode(failure);
  if (code === 'ENOTFILE') return 'is not a file';
  if (code === 'EFBIG') return `is larger than ${maxBytes} bytes`;
  if (code === 'EILSEQ') return 'is not UTF-8 text';
  return code === undefined ? 'could not be read' : `could not be read (${code})`;
}

/** At most `count` bytes from `offset`. The caller has seen before that the path is a regular file. */
export async function readRange(
  path: string,
  offset: number,
  count: number,
): Promise<{ data: Buffer; opened: BigIntStats }> {
  return withOpened(path, READ_NONBLOCKING, async (handle, opened) => {
    const pieces: Buffer[] = [];
    // The status may say 0 for a file that has content, and the file may have grown since.
    let expected = Math.max(0, Number(opened.size) - offset);
    let read = 0;
    while (read < count) {
      const buffer = Buffer.alloc(Math.min(expected || LARGE_CHUNK, count - read));
      const { bytesRead } = await handle.read(buffer, 0, buffer.length, offset + read);
      if (bytesRead === 0) break;
      pieces.push(buffer.subarray(0, bytesRead));
      read += bytesRead;
      expected = LARGE_CHUNK;
    }
    return { data: joined(pieces), opened };
  });
}

/** At most `maxChars` code points from the start, with "\n" line ends, and whether the file holds more. */
export async function readTextPrefix(
  path: string,
  maxChars: number,
  chunkBytes = LARGE_CHUNK,
): Promise<{ text: string; truncated: boolean; opened: BigIntStats }> {
  return withOpened(path, READ_NONBLOCKING, async (handle, opened) => {
    const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
    const buffer = Buffer.alloc(chunkBytes);
    let position = 0;
    let text = '';
    let room = maxChars;
    let heldReturn = '';
    for (;;) {
      const { bytesRead } = await handle.read(buffer, 0, chunkBytes, position);
      const atEnd = bytesRead === 0;
      position += bytesRead;
      let piece = heldReturn + decoder.decode(buffer.subarray(0, bytesRead), { stream: !atEnd });
      // A line end may be cut by the end of the chunk.
      heldReturn = !atEnd && piece.endsWith('\r') ? '\r' : '';
      piece = piece.slice(0, piece.length - heldReturn.length).replace(/\r\n?/g, '\n');

      const end = piece.length > room ? codePointIndex(piece, room) : piece.length;
      if (end < piece.length) return { text: text + piece.slice(0, end), truncated: true, opened };
      text += piece;
      if (atEnd) return { text, truncated: false, opened };
      room -= codePointLength(piece);
    }
  });
}

async function withOpened<T>(
  path: string,
  flags: number,
  read: (handle: FileHandle, opened: BigIntStats) => Promise<T>,
): Promise<T> {
  const handle = await open(path, flags);
  try {
    return await read(handle, await handle.stat({ bigint: true }));
  } finally {
    await handle.close().catch(() => {});
  }
}

/** Most files fit one piece, which needs no copy. */
function joined(pieces: Buffer[]): Buffer {
  return pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces);
}

function notFile(path: string): ReadFailure {
  return new ReadFailure('ENOTFILE', `${path} is not a file`);
}

function tooLarge(path: string, maxBytes: number): ReadFailure {
  return new ReadFailure('EFBIG', `${path} is larger than ${maxBytes} bytes`);
}
