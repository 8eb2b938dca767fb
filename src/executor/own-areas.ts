import { createHash } from 'node:crypto';
import { join, relative } from 'node:path';
import { ownPrivateDir } from '../foundation/files/own-private-dir.ts';
import { strictRealpath } from '../foundation/paths/local-real-path.ts';
import { isSamePath } from '../foundation/paths/path-keys.ts';
import { sessionKey } from '../foundation/text/session-key.ts';
import { refuse } from './contract/envelope.ts';
import type { Places } from './operation.ts';

/** The folders that the app keeps for a conversation, as sentences name them. */
export const OWN_AREA_NAMES = { skills: 'skills folder', checkpoints: 'checkpoints folder' } as const;
export type OwnArea = keyof typeof OWN_AREA_NAMES;

export const CHECKPOINTS_DIR = 'larkpin-checkpoints';
const SKILLS_DIR = 'larkpin-skills';

export function isOwnArea(area: unknown): area is OwnArea {
  return typeof area === 'string' && Object.hasOwn(OWN_AREA_NAMES, area);
}

/** The area's folder and those above it that are the app's own, outermost first. */
export function ownAreaLevels(
  places: Pick<Places, 'userData' | 'sessionsDir' | 'checkpointOwner'>,
  sessionId: string,
  area: OwnArea,
  root: string,
): string[] {
  const [top, ...names] =
    area === 'skills'
      ? [places.sessionsDir, sessionKey(sessionId), SKILLS_DIR]
      : [join(places.userData, CHECKPOINTS_DIR), places.checkpointOwner, checkpointAreaKey(sessionId, root)];
  const levels = [top];
  for (const name of names) levels.push(join(levels.at(-1)!, name));
  return levels;
}

/** Names the folder with one person's checkpoints. */
export function checkpointOwnerKey(customerId: number, userId: number): string {
  return sha256(`${customerId}:${userId}`);
}

/** Names the folder with a conversation's checkpoints of one shared folder. */
export function checkpointAreaKey(sessionId: string, root: string): string {
  return sha256(`${sessionId}\0${root}`);
}

/** The real path of an area, made first where it is missing. Refuses when another account or a link has its place. */
export function ownArea(levels: string[], area: OwnArea): string {
  const real = levels.every(level => ownPrivateDir(level)) ? realAreaOf(levels) : null;
  const sentence = `The conversation's ${OWN_AREA_NAMES[area]} is not where this app keeps it, so nothing was changed.`;
  return real ?? refuse(sentence, { code: 'outside_grant' });
}

/** The real path of the last level, or null when a level below the first is a link or any is missing. */
export function realAreaOf(levels: readonly string[]): string | null {
  const [top, last] = [levels[0]!, levels.at(-1)!];
  const [realTop, realLast] = [strictRealpath(top), strictRealpath(last)];
  if (realTop === null || realLast === null) return null;
  return isSamePath(realLast, join(realTop, relative(top, last))) ? realLast : null;
}

function sha256(text: string): string {
  return createHash('sha256').update(text, 'utf8').digest('hex');
}
