import { MAX_SETTINGS_ENV_VARIABLES, SETTINGS_ENV_NAME } from '../bridge/folder-trust/contract.ts';
import { parsedUrl } from '../foundation/http/parsed-url.ts';
import { isRecord } from '../foundation/text/value-guards.ts';
import { environmentReader, OWN_VARIABLE } from '../policy/person/person-environment.ts';
import { envScript, SETTINGS_ENV } from './env-script.ts';
import type { SettingsSource } from './settings-files.ts';

const MAX_ENV_VALUE_CHARS = 8_192;
export const MAX_ENV_TOTAL_CHARS = 8_192;
export const MAX_ENV_SCRIPT_CHARS = 16_384;

/** The variables that settings set for every command, by name. */
export type EnvSet = Readonly<Record<string, string>>;

// ── One file ────────────────────────────────────────────────────────────────────────────────────────────

/** The variables of a file's `env`, or none of them and a sentence that says why. */
export function parseSettingsEnv(section: unknown, file: string): { env: EnvSet; error?: string } {
  if (section === undefined) return { env: {} };
  const refused = (why: string) => ({
    env: {},
    error: `${why} in ${file}, so none of its "env" variables apply.`,
  });
  if (!isRecord(section)) return refused('"env" is not an object');
  const names = Object.keys(section);
  if (names.length > MAX_SETTINGS_ENV_VARIABLES) {
    return refused(`"env" sets more than ${MAX_SETTINGS_ENV_VARIABLES} variables`);
  }
  if (!names.every(name => SETTINGS_ENV_NAME.test(name))) {
    return refused('"env" names a variable Dovra cannot set');
  }
  if (!isEnvSet(section)) {
    const name = names.find(key => !isEnvValue(section[key]));
    return refused(`"env" gives "${name}" a value that is not text Dovra can set`);
  }
  if (totalChars(section) > MAX_ENV_TOTAL_CHARS) {
    return refused(`"env" sets more than ${MAX_ENV_TOTAL_CHARS} characters`);
  }
  return { env: section };
}

const isEnvSet = (section: Record<string, unknown>): section is Record<string, string> =>
  Object.values(section).every(isEnvValue);

const isEnvValue = (value: unknown) =>
  typeof value === 'string' && value.length <= MAX_ENV_VALUE_CHARS && !value.includes('\0');

const totalChars = (env: EnvSet) =>
  Object.entries(env).reduce((total, [name, value]) => total + name.length + value.length, 0);

// ── Several files ───────────────────────────────────────────────────────────────────────────────────────

/** One set in which later ones win. On Windows two names that differ in letter case are one variable. */
export function layeredEnv(sets: readonly EnvSet[], platform: NodeJS.Platform): EnvSet {
  const byKey = new Map<string, [name: string, value: string]>();
  for (const [name, value] of sets.flatMap(Object.entries<string>)) {
    byKey.set(platform === 'win32' ? name.toUpperCase() : name, [name, value]);
  }
  return Object.fromEntries(byKey.values());
}

/** The variables of the person's file or of a folder's files together. */
export function combinedEnv(
  reads: readonly { env?: EnvSet; envError?: string }[],
  files: readonly string[],
  platform: NodeJS.Platform = process.platform,
): { env?: EnvSet; envError?: string } {
  const sets = reads.map(read => read.env ?? {});
  const env = layeredEnv(sets, platform);
  const excess = excessOf(env);
  const errors = reads.flatMap(read => read.envError ?? []);
  if (excess) errors.push(`${files.join(' and ')} set more than ${excess} together, so none apply.`);
  return {
    ...(!excess && Object.keys(env).length > 0 && { env }),
    ...(errors.length > 0 && { envError: errors.join(' ') }),
  };
}

function excessOf(env: EnvSet): string | null {
  if (Object.keys(env).length > MAX_SETTINGS_ENV_VARIABLES)
    return `${MAX_SETTINGS_ENV_VARIABLES} "env" variables`;
  return totalChars(env) > MAX_ENV_TOTAL_CHARS ? `${MAX_ENV_TOTAL_CHARS} characters of "env"` : null;
}

/** The variables that a command gets from the person's settings and, where it is trusted, its folder's. */
export function mergedSettingsEnv(
  sets: readonly { source: SettingsSource; env: EnvSet }[],
  platform: NodeJS.Platform,
): { env: EnvSet; refused: string[]; error?: string } {
  const refused = new Set<string>();
  const allowed = sets.map(({ source, env }) => {
    const entries = Object.entries(env).filter(([name]) => {
      const settable = isSettableEnvName(name, source);
      if (!settable) refused.add(name);
      return settable;
    });
    return Object.fromEntries(entries);
  });
  const env = layeredEnv(allowed, platform);
  if (envScript(env, SETTINGS_ENV).length <= MAX_ENV_SCRIPT_CHARS) return { env, refused: [...refused] };
  return {
    env: {},
    refused: [...refused],
    error:
      'Your settings\' and this folder\'s "env" variables together take more than ' +
      `${MAX_ENV_SCRIPT_CHARS} characters as a command sets them, so none apply.`,
  };
}

export function refusedEnvNotice(names: readonly string[]): string {
  const them = names.length === 1 ? 'it is' : 'they are';
  return `Your settings set ${names.join(', ')}, which Dovra keeps as it sets them for every command, so ${them} not changed.`;
}

// ── Who may set what ────────────────────────────────────────────────────────────────────────────────────

/** Variables that bash keeps itself, and those that the app sets for every command. */
const NEVER_SET = new Set(
  (
    'UID EUID PPID BASH BASHPID BASH_VERSINFO GROUPS RANDOM SECONDS LINENO HISTCMD BASH_COMMAND BASH_SUBSHELL ' +
    'BASH_LINENO BASH_SOURCE BASH_ARGC BASH_ARGV BASH_ARGV0 BASH_REMATCH BASH_EXECUTION_STRING PIPESTATUS ' +
    'EPOCHSECONDS EPOCHREALTIME SRANDOM PWD OLDPWD VERUDO_PROJECT_DIR'
  ).split(' '),
);
/** Bash reads these when it starts, before any command of a script. */
const READ_AT_START = /^(?:SHELLOPTS$|BASHOPTS$|BASH_FUNC_)/;
/** They lead programs to the person's own files, which a folder has no say in. */
const PERSON_ONLY =
  /^(?:(?:HOME|TMPDIR|TMP|TEMP|USERPROFILE|SYSTEMROOT|WINDIR|COMSPEC|PROGRAMDATA|LOCALAPPDATA|PATHEXT|PSMODULEPATH)$|XDG_|PROGRAMFILES|PROGRAMW6432)/;

export function isSettableEnvName(name: string, source: SettingsSource): boolean {
  const upper = name.toUpperCase();
  if (NEVER_SET.has(upper) || OWN_VARIABLE.test(name) || READ_AT_START.test(upper)) return false;
  return source === 'person' || !PERSON_ONLY.test(upper);
}

// ── Proxies ─────────────────────────────────────────────────────────────────────────────────────────────

const PROXY = /^(?:HTTP|HTTPS|ALL|NO)_PROXY$/i;

/** The set without its proxies: a sandboxed command keeps talking to the sandbox's own. */
export const sandboxedSettingsEnv = (env: EnvSet): EnvSet =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !PROXY.test(name)));

/** The proxies behind the sandbox's own. */
export interface ParentProxy {
  http?: string;
  https?: string;
  noProxy?: string;
}

export function sandboxParentProxy(env: EnvSet): ParentProxy | undefined {
  const read = environmentReader(env, { caseInsensitive: true });
  const proxyIn = (name: string) => usableProxy(read(name) ?? read('ALL_PROXY'));
  const http = proxyIn('HTTP_PROXY');
  const https = proxyIn('HTTPS_PROXY');
  const noProxy = read('NO_PROXY');
  if (!http && !https && !noProxy) return undefined;
  return { ...(http && { http }), ...(https && { https }), ...(noProxy && { noProxy }) };
}

function usableProxy(value: string | undefined): string | undefined {
  if (!value) return undefined;
  const url = parsedUrl(/^[a-z][a-z0-9+.-]*:\/\//i.test(value) ? value : `http://${value}`);
  return url && /^https?:$/.test(url.protocol) && url.hostname !== '' ? value : undefined;
}
