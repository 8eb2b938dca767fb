/*
 * Keeps separate copies as records in memory and plain folders on disk, with no git behind them.
 * The functions in `copies` and the test's controls work on the same `records`, so what a test
 * sets there shows in the next call. recordAt and recordsOf hand out clones, whereas create,
 * reusable and copyAt give the live record.
 */
import { mkdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { isWithin } from '../../../foundation/paths/path-keys.ts';
import type { CopyRecord, CopyState, SeparateCopies } from '../separate-copies.ts';

/** Separate copies as bare folders below `home`; a test says which folders are repositories and what a copy holds. */
export function createRecordedCopies(home: string) {
  const area = path.join(home, 'Larkpin/worktrees');
  const records: CopyRecord[] = [];
  const controls = {
    area,
    records,
    repositories: new Set<string>(),
    states: new Map<string, CopyState>(),
    /** Copies that cannot be looked at now. */
    unknown: new Set<string>(),
    merged: [] as string[],
    saves: true,
    /** Runs while a copy is made. */
    making: async () => {},
    // Used by create() and open to tests that need a copy in place beforehand. With no records
    // yet, an origin ending in `app` gets the folder `app-1`.
    make(origin: string, principal: string, sessionId: string): CopyRecord {
      const root = path.join(area, `${path.basename(origin)}-${records.length + 1}`);
      mkdirSync(root, { recursive: true });
      const record = { principal, sessionId, root, origin, branch: 'larkpin/work', base: 'main' };
      records.push(record);
      return record;
    },
  };

  // Finds the copy for its root and for folders inside it, but only among this person's records.
  const at = (principal: string, folder: string) =>
    records.find(record => record.principal === principal && isWithin(record.root, folder)) ?? null;
  // The conversation that made the copy has it until the record is marked ended; heirs have it
  // regardless of that mark.
  const has = ({ sessionId, ended, heirs = [] }: CopyRecord, session: string) =>
    (sessionId === session && !ended) || heirs.includes(session);
  // No record gives null; a record whose copy cannot be looked at gives 'unknown'.
  const recognised = (record: CopyRecord | undefined) =>
    record && controls.unknown.has(record.root) ? 'unknown' : (record ?? null);
  const end = (record: CopyRecord) => {
    // Looked up by person and root, because the caller may hold a clone, which indexOf would not
    // find. The record must still be listed.
    records.splice(records.indexOf(at(record.principal, record.root)!), 1);
    rmSync(record.root, { recursive: true });
  };
  const snapshot = (record: CopyRecord | null) => structuredClone(record);

  const copies: SeparateCopies = {
    copiesFolder: async () => area,
    // Only the exact folder counts as a repository, not one inside it.
    topLevel: async folder => (controls.repositories.has(folder) ? folder : null),
    async create(origin, principal, sessionId) {
      // Awaited before the record exists, so a test can end the conversation or change the window
      // while the copy is being made.
      await controls.making();
      return { ok: true, record: controls.make(origin, principal, sessionId) };
    },
    // A copy is unchanged unless the test gave it another state.
    state: async ({ root }) => controls.states.get(root) ?? { kind: 'known', changes: 0, commits: 0 },
    async remove(record) {
      end(record);
      return { ok: true };
    },
    // Only notes the root in `merged` and removes the copy; no content is carried over to the
    // origin.
    async merge(record) {
      controls.merged.push(record.root);
      end(record);
      return { ok: true };
    },
    // The pick may be the origin or the copy itself, but has to match one of them exactly.
    reusable: async (principal, sessionId, picked) =>
      recognised(
        records.find(
          record =>
            record.principal === principal &&
            has(record, sessionId) &&
            [record.origin, record.root].includes(picked),
        ),
      ),
    // Unlike recordAt, takes the root only and not a folder inside it.
    copyAt: async (principal, folder) =>
      recognised(records.find(record => record.principal === principal && record.root === folder)),
    recordAt: (principal, folder) => snapshot(at(principal, folder)),
    // With null for the conversation, lists the copies that someone still has: those not ended,
    // and ended ones with at least one heir.
    recordsOf: (principal, sessionId) =>
      records
        .filter(record => record.principal === principal)
        .filter(record =>
          sessionId === null ? !record.ended || record.heirs?.length : has(record, sessionId),
        )
        .map(record => structuredClone(record)),
    inherit(principal, folder, sessionId) {
      const record = at(principal, folder);
      // Nothing to record outside a copy, or for a conversation that already has it; both succeed
      // even while `saves` is false.
      if (!record || has(record, sessionId)) return true;
      if (controls.saves) record.heirs = [...(record.heirs ?? []), sessionId];
      return controls.saves;
    },
    entryOf(principal, sessionId, copyFolder) {
      const record = at(principal, copyFolder);
      const entry = record?.entries?.find(found => found.sessionId === sessionId);
      return record && entry ? { ...entry, record } : null;
    },
    recordEntry(principal, copyFolder, sessionId, from, copyGrants) {
      const record = at(principal, copyFolder);
      if (!record) return false;
      // Keeps one entry for each conversation: a new one replaces the old.
      const others = (record.entries ?? []).filter(entry => entry.sessionId !== sessionId);
      // The grants are copied, so later changes to the caller's list do not reach the record.
      record.entries = [...others, { sessionId, from, copyGrants: [...copyGrants] }];
      return true;
    },
    forgetEntry(principal, copyFolder, sessionId) {
      const record = at(principal, copyFolder);
      if (record) record.entries = (record.entries ?? []).filter(entry => entry.sessionId !== sessionId);
      return true;
    },
    // Gives up a conversation's hold on the copy, while the record and the folder stay. With
    // `saves` off it fails and changes nothing.
    release(principal, folder, sessionId) {
      const record = at(principal, folder);
      if (!record) return true;
      if (!controls.saves) return false;
      if (record.sessionId === sessionId) record.ended = true;
      record.heirs = (record.heirs ?? []).filter(heir => heir !== sessionId);
      return true;
    },
  };
  // Returns the controls object itself, so setting `saves` or `making` on the result changes what
  // the functions above read.
  return Object.assign(controls, { copies });
}
