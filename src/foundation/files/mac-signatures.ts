import { dirname } from 'node:path';
import { type RunProgram, runAsync } from '../processes/run-program.ts';
import { sha256File } from './pinned-files.ts';

const CODESIGN = '/usr/bin/codesign';
const CODESIGN_TIMEOUT_MS = 10_000;
const SIGNING_TEAM = /^designated => .*certificate leaf\[subject\.OU\] = "?([A-Z0-9]{10})(?![A-Z0-9])"?/m;

export interface MacSignatures {
  /** The ten characters that identify who signed the app; null when it is not signed. */
  team: string | null;
  /** The digest that each file had while its signature was found good. */
  signed: ReadonlyMap<string, string>;
}

/** What a file's signature has to meet to be the team's. */
export function macTeamRequirement(team: string): string {
  return `anchor apple generic and certificate leaf[subject.OU] = "${team}"`;
}

/** Which of the app's own native files carry the signature of the team that signed the app. */
export async function readMacFileSignatures(
  resourcesFolder: string,
  files: readonly string[],
  run: RunProgram = runAsync,
  hash: (file: string) => string = sha256File,
): Promise<MacSignatures> {
  const codesign = (...args: string[]) => run(CODESIGN, args, { timeout: CODESIGN_TIMEOUT_MS });
  const bundle = dirname(dirname(resourcesFolder));
  const { status, stdout, stderr } = await codesign('-d', '-r-', bundle);
  const team = (status === 0 && SIGNING_TEAM.exec(`${stdout}\n${stderr}`)?.[1]) || null;
  const signed = new Map<string, string>();
  if (team === null) return { team, signed };

  for (const file of files) {
    const before = digestOf(file, hash);
    const verified = await codesign('--verify', '--strict', '-R', `=${macTeamRequirement(team)}`, file);
    if (before !== null && verified.status === 0 && digestOf(file, hash) === before) signed.set(file, before);
  }
  return { team, signed };
}

/** Tests whether a file still is what it was when its signature was found good. */
export function signedNow({ signed }: MacSignatures, hash: (file: string) => string = sha256File) {
  return (file: string): boolean => signed.has(file) && digestOf(file, hash) === signed.get(file);
}

function digestOf(file: string, hash: (file: string) => string): string | null {
  try {
    return hash(file);
  } catch {
    return null;
  }
}
