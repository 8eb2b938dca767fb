import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorCode, failureClass } from '../text/failures.ts';
import { writeFileAtomicallySync } from './atomic-write-sync.ts';

export interface JsonFileStoreDeps {
  /** Absolute path of the file. */
  file: string;
  /** What it holds, in the plural, for messages: "device settings". */
  label: string;
  log(line: string): void;
}

export type JsonRecord = Record<string, unknown>;

/** One JSON object in one file of the app's own. Nothing is kept in memory: each operation reads the file. */
export function createJsonFileStore({ file, label, log }: JsonFileStoreDeps) {
  /** The current object, empty when there is no file yet. */
  function readOrThrow(): JsonRecord {
    let text: string;
    try {
      text = readFileSync(file, 'utf8');
    } catch (failure) {
      if (errorCode(failure) === 'ENOENT') return {};
      throw failure;
    }
    const value: unknown = JSON.parse(text);
    if (typeof value === 'object' && value !== null) return value as JsonRecord;
    throw new Error(`${label} are not an object`);
  }

  /** The current object, empty on any failure. */
  function read(): JsonRecord {
    try {
      return readOrThrow();
    } catch {
      return {};
    }
  }

  /** Replaces the object by what `change` makes of it; false, with a line in the log, when it was not saved. */
  function update(change: (current: JsonRecord) => object): boolean {
    try {
      const current = readForChange();
      mkdirSync(dirname(file), { recursive: true });
      writeFileAtomicallySync(file, `${JSON.stringify(change(current))}\n`, 0o600);
      return true;
    } catch (failure) {
      log(`${label} were not saved: ${errorCode(failure) ?? failureClass(failure)}`);
      return false;
    }
  }

  /** A damaged file starts afresh; one that exists but cannot be read now is never written over. */
  function readForChange(): JsonRecord {
    try {
      return readOrThrow();
    } catch (failure) {
      const code = errorCode(failure);
      if (code !== undefined && code !== 'EISDIR' && code !== 'ENOTDIR') throw failure;
      return {};
    }
  }

  return { readOrThrow, read, update };
}

export type JsonFileStore = ReturnType<typeof createJsonFileStore>;
