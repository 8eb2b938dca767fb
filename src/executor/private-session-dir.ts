import { join } from 'node:path';
import { ownPrivateDir } from '../foundation/files/own-private-dir.ts';
import { strictRealpath } from '../foundation/paths/local-real-path.ts';
import { sessionKey } from '../foundation/text/session-key.ts';
import { refuse } from './contract/envelope.ts';

/**
 * The real path of a conversation's own folder below a shared temporary root. Refuses with the caller's sentence
 * when either folder is another account's, or a link.
 */
export function privateSessionDir(temporaryRoot: string, sessionId: string, sentence: string): string {
  const folder = join(temporaryRoot, sessionKey(sessionId));
  const real = ownPrivateDir(temporaryRoot) && ownPrivateDir(folder) ? strictRealpath(folder) : null;
  return real ?? refuse(sentence, { code: 'sandbox_unavailable', sandboxed: false });
}
