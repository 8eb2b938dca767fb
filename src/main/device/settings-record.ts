import { createJsonFileStore, type JsonRecord } from '../../foundation/files/json-file-store.ts';
import { errorCode } from '../../foundation/text/failures.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';

export interface SettingsRecordDeps {
  file: string;
  log(line: string): void;
}

/**
 * The object in the device settings file. Each read and each change takes it from the disk. A file that is there and
 * tells nothing may have held the person's "off" for commands: it counts as one, also in what takes its place.
 */
export function createSettingsRecord({ file, log }: SettingsRecordDeps) {
  const store = createJsonFileStore({ file, label: 'device settings', log });

  function readOrThrow(): JsonRecord {
    const stored = store.readOrThrow();
    if (!isRecord(stored)) throw new Error('device settings are a list');
    return stored;
  }

  function read(): JsonRecord {
    try {
      return readOrThrow();
    } catch (failure) {
      return errorCode(failure) === 'ENOTDIR' ? {} : { commands: false };
    }
  }

  /** Puts what `change` makes of the stored fields over them; answers whether it was saved. */
  function save(change: (stored: JsonRecord) => JsonRecord): boolean {
    const { commands } = read();
    return store.update(current => {
      // Approvals of commands outside the sandbox were kept here once; none may come back to life.
      const { outsideApprovals: _, ...stored } = isRecord(current) ? current : {};
      return { ...stored, commands, ...change(stored) };
    });
  }

  return { readOrThrow, read, save };
}

export type SettingsRecord = ReturnType<typeof createSettingsRecord>;
