/*
 * Gives the page its two import calls, detect and run, over the transport it is handed. Both take
 * unknown arguments, rebuild them by the contract, send the rebuilt copies on their channel and
 * coerce what comes back. Arguments that cannot be rebuilt are answered with IMPORT_UNAVAILABLE
 * and nothing is sent.
 */
import { parseAccessToken } from '../files/contract.ts';
import { type PageTransport, requestOrNothing } from '../transport.ts';
import { coerceImportDetection, coerceImportReport } from './answers.ts';
import {
  AGENT_IMPORT_CHANNELS,
  IMPORT_UNAVAILABLE,
  type ImportDetection,
  type ImportReport,
  type ImportScope,
  rebuildImportIds,
  rebuildImportScope,
  rebuildImportSource,
} from './contract.ts';

/** `agentImport` of the page's object. */
export function createAgentImportGroup(transport: PageTransport) {
  return {
    async detect(rawSource: unknown, rawScope: unknown, accessToken?: unknown): Promise<ImportDetection> {
      const source = rebuildImportSource(rawSource);
      const scope = rebuildImportScope(rawScope);
      if (!source || !scope) return IMPORT_UNAVAILABLE;
      const token = tokenFor(scope, accessToken);
      const { detect } = AGENT_IMPORT_CHANNELS;
      return coerceImportDetection(await requestOrNothing(transport, detect, source, scope, token));
    },

    async run(
      rawSource: unknown,
      rawScope: unknown,
      rawIds: unknown,
      accessToken?: unknown,
    ): Promise<ImportReport> {
      const source = rebuildImportSource(rawSource);
      const scope = rebuildImportScope(rawScope);
      const ids = rebuildImportIds(rawIds);
      // An empty ids list passes, since an empty array is truthy; only a null from the rebuild
      // stops the request.
      if (!source || !scope || !ids) return IMPORT_UNAVAILABLE;
      const token = tokenFor(scope, accessToken);
      const { run } = AGENT_IMPORT_CHANNELS;
      return coerceImportReport(await requestOrNothing(transport, run, source, scope, ids, token));
    },
  };
}

/** Only a person's import reaches their memory, so a folder's never carries their sign-in. */
function tokenFor(scope: ImportScope, accessToken: unknown): string | null {
  // A malformed token becomes null and does not stop a person's request.
  return scope.kind === 'person' ? parseAccessToken(accessToken) : null;
}
