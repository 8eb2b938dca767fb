import path from 'node:path';
import { folderMountNames } from '../../bridge/files/workspace-paths.ts';
import type { LinkedGit } from '../../executor/contract/messages.ts';
import { pathKey } from '../../foundation/paths/path-keys.ts';

/** One folder shared with one conversation in one window. Never changed: a folder that moves gets a new one. */
export interface FolderGrant {
  readonly id: string;
  readonly ownerId: number;
  /** Whoever is signed in to the window: their grants end with their sign-in. */
  readonly principal: string;
  readonly sessionId: string;
  /** Its own real path. */
  readonly root: string;
  readonly name: string;
  /** Orders the folders of a conversation; the lowest is its primary one. */
  readonly epoch: number;
  readonly filesOnly: boolean;
  readonly linkedGit?: LinkedGit | undefined;
}

export interface NewGrant extends Omit<FolderGrant, 'id' | 'name' | 'epoch'> {
  /** The mount name that it should have again. */
  wishedName?: string | undefined;
  /** The place of the grant that it replaces. */
  epoch?: number;
}

/** The grants of all windows, in the order they were stored. */
export function createFolderGrantRecords(randomId: () => string) {
  const grants = new Map<string, FolderGrant>();
  const revoked = new Set<string>();
  /** Per window and conversation, each mount name and the key of the folder that it was given to. */
  const mountNames = new Map<string, Map<string, string>>();
  let lastEpoch = 0;

  function add({ wishedName, epoch = ++lastEpoch, ...fields }: NewGrant): FolderGrant {
    const grant = { ...fields, epoch, id: randomId(), name: mountName(fields, wishedName) };
    grants.set(grant.id, grant);
    return grant;
  }

  /** A name once given never stands for another folder: the conversation may still speak of the first. */
  function mountName(
    { ownerId, sessionId, root }: Pick<FolderGrant, 'ownerId' | 'sessionId' | 'root'>,
    wish: string | undefined,
  ): string {
    const conversation = JSON.stringify([ownerId, sessionId]);
    const given = mountNames.get(conversation) ?? new Map<string, string>();
    mountNames.set(conversation, given);
    const folder = pathKey(root);
    const taken = [...given].filter(([, holder]) => holder !== folder).map(([name]) => name);
    const name =
      wish !== undefined && isMountName(wish) && !taken.includes(wish)
        ? wish
        : folderMountNames([...taken, baseName(root)]).at(-1)!;
    given.set(name, folder);
    return name;
  }

  function ofConversation(principal: string, sessionId: string): FolderGrant[] {
    return [...grants.values()].filter(
      grant => grant.principal === principal && grant.sessionId === sessionId,
    );
  }

  return {
    add,
    get: (id: string) => grants.get(id),
    holds: (grant: FolderGrant) => grants.get(grant.id) === grant,
    all: () => [...grants.values()],
    ofWindow: (owner: number) => [...grants.values()].filter(grant => grant.ownerId === owner),
    ofPrincipal: (principal: string) => [...grants.values()].filter(grant => grant.principal === principal),
    /** In every window of the person. */
    ofConversation,
    /** The grant of the conversation's first folder. */
    primaryOf: (principal: string, sessionId: string) =>
      ofConversation(principal, sessionId).sort(byEpoch)[0],

    /** Whoever names one of these later is told that it was revoked, not that it never was. */
    remove(gone: Iterable<FolderGrant>): void {
      for (const { id } of gone) {
        grants.delete(id);
        revoked.add(id);
      }
    },
    wasRevoked: (id: string) => revoked.has(id),
  };
}

export type FolderGrantRecords = ReturnType<typeof createFolderGrantRecords>;

export const byEpoch = (a: FolderGrant, b: FolderGrant) => a.epoch - b.epoch;

function isMountName(name: string): boolean {
  return name !== '.' && name !== '..' && baseName(name) === name;
}

function baseName(folder: string): string {
  return path.basename(folder).replace(/[\\:]/g, '_') || 'folder';
}
