import { createHash } from 'node:crypto';

/** The lower-case hex SHA-256 of a conversation's session id: the key of what is kept per conversation. */
export function sessionKey(sessionId: string): string {
  return createHash('sha256').update(sessionId, 'utf8').digest('hex');
}
