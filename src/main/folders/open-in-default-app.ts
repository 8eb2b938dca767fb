import { stat } from 'node:fs/promises';
import { type FilesRefusal, refusal } from '../../bridge/files/contract.ts';
import { isOpenableInDefaultApp } from '../../bridge/files/requests.ts';
import { folderPathOf } from '../../bridge/files/workspace-paths.ts';
import { addedFolderPath, inFolderByName, type PlacedPath } from '../../policy/folder-names-in-paths.ts';
import { resolveInGrant } from '../../policy/path-verdict.ts';
import type { FolderFlows } from './folder-flows-contract.ts';

export interface OpenInDefaultAppDeps {
  /** A conversation's folders as the assistant's own calls reach them; none for a folder that is for files only. */
  device: {
    /** Of the folder with this mount name, or of the primary one. */
    folderRoot(owner: number, sessionId: string, folder: string | null): string | null;
    /** Mount names, the primary folder's first. */
    folderNames(owner: number, sessionId: string): readonly string[];
  };
  /** "" when the system's default app took the file, else the system's own words. */
  openPath(path: string): Promise<string>;
}

/** Opens an Office document of a conversation's folder in the app that the person uses for it. */
export function createOpenInDefaultApp({
  device,
  openPath,
}: OpenInDefaultAppDeps): Pick<FolderFlows, 'openInDefaultApp'> {
  return {
    async openInDefaultApp(owner, { sessionId, path: workspacePath }, senderLive) {
      if (!isOpenableInDefaultApp(workspacePath)) return NOT_OPENABLE;
      const { folder, path } = folderPathOf(workspacePath);
      const root = device.folderRoot(owner, sessionId, folder);
      if (root === null) return NO_FOLDER;

      let placed: PlacedPath = { at: path };
      if (folder === null) {
        try {
          placed = await inFolderByName(path, device.folderNames(owner, sessionId), root);
        } catch {
          return NOT_LOOKED_AT;
        }
      }
      if ('added' in placed) return refusal('NOT_FOUND', addedFolderPath(placed.added, placed.inside));
      const verdict = await resolveInGrant(root, placed.at);
      if (!verdict.ok) return verdict;
      // A link may lead from a document's name to anything.
      if (!isOpenableInDefaultApp(verdict.absolute)) return NOT_OPENABLE;
      if (!(await isFile(verdict.absolute))) return NOT_THERE;
      if (!senderLive() || device.folderRoot(owner, sessionId, folder) !== root) return NOT_SHARED;

      const failure = await openPath(verdict.absolute).catch(textOf);
      return failure === ''
        ? { ok: true }
        : refusal('TOOL_ERROR', `The file could not be opened: ${failure}`);
    },
  };
}

const NOT_OPENABLE = refusal(
  'INVALID_ARGUMENTS',
  'Only a Word, PowerPoint or Excel file (.docx, .pptx, .xlsx) opens here. Nothing was opened.',
);
const NO_FOLDER = refusal(
  'NO_GRANT',
  'This file is not in a folder on this computer that the conversation works in.',
);
const NOT_LOOKED_AT = refusal('TOOL_ERROR', 'That folder could not be looked at. Nothing was opened.');
const NOT_THERE = refusal(
  'NOT_FOUND',
  'That file is not in the folder on this computer any more. Nothing was opened.',
);
const NOT_SHARED: FilesRefusal = refusal(
  'REVOKED',
  'That folder is no longer shared with this conversation. Nothing was opened.',
);

/** Never "", which would read as success. */
function textOf(error: unknown): string {
  return (error instanceof Error && error.message) || String(error);
}

function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    status => status.isFile(),
    () => false,
  );
}
