import type { FilesHost, SessionGrantRef } from './files-host-contract.ts';

/** What a window's page names by a conversation and a grant of it. */
export function windowGrant(
  files: Pick<FilesHost, 'sessionGrants'>,
  owner: number,
  { sessionId, grantId }: { sessionId: string; grantId: string },
): SessionGrantRef | null {
  const grants = files.sessionGrants(owner).get(sessionId) ?? [];
  return grants.find(({ id }) => id === grantId) ?? null;
}
