/*
 * Decides from the Windows registry whether more than one person uses the computer.
 * readSharedComputer gathers two registry listings and the sandbox account's identifier, and
 * sharedFromRegistry judges them without any input or output of its own. An edition for many
 * sessions or a server settles it at once; otherwise the accounts are grouped and their homes
 * compared with this person's.
 */
import { win32 } from 'node:path';
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { isSamePathOn } from '../../foundation/paths/path-keys.ts';
import type { RunProgram } from '../../foundation/processes/run-program.ts';
import { environmentReader } from '../../policy/person/person-environment.ts';
import { parseRegQuery, regStringValuesByKey, regValue } from '../../policy/registry-listing.ts';

const CURRENT_VERSION_KEY = 'HKLM\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion';
const PROFILE_LIST_KEY = `${CURRENT_VERSION_KEY}\\ProfileList`;
const READ_MS = 30_000;
/** How often the answer is read again. */
export const SHARED_REFRESH_MS = 5 * 60_000;

/**
 * Four numbers must follow one of the two prefixes, so service accounts such as S-1-5-18 do not
 * match.
 */
const ACCOUNT = /^S-1-(?:5-21|12-1)-(?<numbers>\d{1,10}(?:-\d{1,10}){3})$/;
/**
 * The largest unsigned 32-bit number. Ten digits alone would let through values up to 9999999999.
 */
const MAX_ACCOUNT_NUMBER = 4_294_967_295;

export interface SharedComputerDeps {
  run: RunProgram;
  /** `reg.exe` in Windows' own folder. */
  reg: string;
  home: string;
  /** The account that confined commands run as, once it is set up. */
  sandboxSid(): Promise<string | null>;
  env: NodeJS.ProcessEnv;
}

/** Whether other people use this Windows computer. Every doubt counts as yes. */
export async function readSharedComputer(deps: SharedComputerDeps): Promise<boolean> {
  const { run, reg, home, sandboxSid, env } = deps;
  const query = (...args: string[]) => run(reg, ['query', ...args], { timeout: READ_MS, windowsHide: true });
  try {
    // The three run side by side, each with its own limit, so a slow one does not add to the
    // others.
    const [version, profiles, sandbox] = await Promise.all([
      query(CURRENT_VERSION_KEY),
      query(PROFILE_LIST_KEY, '/s', '/v', 'ProfileImagePath'),
      boundedCall(sandboxSid, READ_MS, "the sandbox account's identifier"),
    ]);
    // Without its identifier the sandbox account could not be told from a second person.
    if (version.status !== 0 || profiles.status !== 0 || !sandbox) return true;
    return sharedFromRegistry(version.stdout, profiles.stdout, home, sandbox, env);
  } catch {
    return true;
  }
}

export function sharedFromRegistry(
  currentVersion: string,
  profileList: string,
  home: string,
  sandboxSid: string,
  env: NodeJS.ProcessEnv,
): boolean {
  const version = parseRegQuery(currentVersion);
  const text = (name: string) => String(regValue(version, name) ?? '').toLowerCase();
  // Both values are lowered first, so 'ServerRdsh' matches, and 'Server Core' is caught by its
  // beginning.
  if (text('EditionID') === 'serverrdsh' || text('InstallationType').startsWith('server')) return true;

  const read = environmentReader(env, { caseInsensitive: true });
  // One account may have several profile keys, so paths are gathered by account; counting keys
  // would take a left-over one for a person.
  const homesOf = new Map<string, string[]>();
  for (const { key, value } of regStringValuesByKey(profileList, 'ProfileImagePath')) {
    // 'S-1-5-21-1-2-3-1001.bak' and the key without the ending become the same account.
    const account = (key.split('\\').at(-1) ?? '').replace(/\.bak$/i, '').toUpperCase();
    if (!isAccount(account) || account === sandboxSid.toUpperCase()) continue;
    // With SystemDrive set to C:, '%SYSTEMDRIVE%\Users\Ada' becomes 'C:\Users\Ada'. An unknown
    // variable stays as written.
    const path = value.replace(/%([^%]+)%/g, (reference, name: string) => read(name) ?? reference);
    homesOf.set(account, [...(homesOf.get(account) ?? []), path]);
  }
  const isSamePath = isSamePathOn(win32);
  // An account counts once if at least one of its paths is this home, so an old path beside the
  // right one does no harm.
  const atHome = [...homesOf.values()].filter(paths => paths.some(path => isSamePath(path, home))).length;
  // Two accounts with one at home give 1 !== 2, a second person. Two that share the home give 2
  // and 2, which only the second test catches.
  return atHome !== homesOf.size || atHome > 1;
}

function isAccount(sid: string): boolean {
  const numbers = ACCOUNT.exec(sid)?.groups?.numbers?.split('-') ?? [];
  // The round trip through Number rejects leading zeros: '007' comes back as '7'. When the pattern
  // did not match, the list is empty and its length fails.
  return (
    numbers.length === 4 && numbers.every(n => String(Number(n)) === n && Number(n) <= MAX_ACCOUNT_NUMBER)
  );
}
