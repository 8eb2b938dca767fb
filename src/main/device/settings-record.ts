import { createJsonFileStore, type JsonRecord } from '../../foundation/files/json-file-store.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';

export interface SettingsRecordDeps {
  file: string;
  log(line: string): void;
}

/** The object in the device settings file. Each read and each change takes it from the disk. */
export function createSettingsRecord({ file, log }: SettingsRecordDeps) {
  const store = createJsonFileStore({ file, label: 'device settings', log });

  function readOrThrow(): JsonRecord {
    const stored = store.readOrThrow();
    if (!isRecord(stored)) throw new Error('device settings are a list');
    return stored;
  }

  /** Puts what `change` makes of the stored fields over them; answers whether it was saved. */
  function save(change: (stored: JsonRecord) => JsonRecord): boolean {
    return store.update(current => {
      // Approvals of commands outside the sandbox were kept here once; none may come back to life.
      const { outsideApprovals: _, ...stored } = isRecord(current) ? current : {};
      return { ...stored, ...change(stored) };
    });
  }

  return {
    readOrThrow,
    read(): JsonRecord {
      try {
        return readOrThrow();
      } catch {
        return {};
      }
    },
    save,
  };
}

export type SettingsRecord = ReturnType<typeof createSettingsRecord>;
