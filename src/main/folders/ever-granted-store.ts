import { createJsonFileStore, type JsonRecord } from '../../foundation/files/json-file-store.ts';
import { objectOf, readable } from './conversation-folder-store.ts';
import type { EverGrantedRoots } from './files-host-contract.ts';

const MAX_EVER_GRANTED = 5000;

export type EverGrantedStore = ReturnType<typeof createEverGrantedStore>;

/**
 * Remembers every folder ever shared with a conversation on this computer. What the assistant's commands wrote
 * there stays after the grant, so nothing in these folders is ever run as the person unasked.
 */
export function createEverGrantedStore(deps: { file: string; log(line: string): void }) {
  const store = createJsonFileStore({ ...deps, label: 'folders granted before' });

  return {
    /** Oldest first; null when that cannot be told. */
    roots(): string[] | null {
      const record = readable(store);
      return record && rootsOf(record);
    },

    /** Moves the folders to the end of the list. Answers whether that was saved. */
    add(...roots: string[]): boolean {
      return store.update(current => {
        const added = new Set(roots);
        const others = rootsOf(current).filter(root => !added.has(root));
        return { ...objectOf(current), roots: [...others, ...added].slice(-MAX_EVER_GRANTED) };
      });
    },
  };
}

/**
 * The folders of both lists, as far as they can be told; the store gets what only the earlier one had. One damaged file
 * does not make the app forget the folders that the other one names.
 */
export function everGrantedWith(store: EverGrantedStore, earlier: string[] | null): EverGrantedRoots {
  const everGranted = store.roots();
  const known = new Set(everGranted);
  const added = earlier?.filter(root => !known.has(root)) ?? [];
  const told = everGranted !== null && earlier !== null;
  const complete = told && (added.length === 0 || store.add(...added));
  return { roots: [...known, ...added], complete };
}

function rootsOf({ roots }: JsonRecord): string[] {
  if (!Array.isArray(roots)) return [];
  return roots.filter((root): root is string => typeof root === 'string' && root !== '');
}
