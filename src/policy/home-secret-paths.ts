import { SECRET_PATH_NAMES, sensitiveFileBlockReason } from './secret-names.ts';

/**
 * Where the secrets of a home folder lie: sign-ins, keys, histories and browser profiles. Folders that the person
 * moved by a variable, or reaches through a link, count in every place. Sandboxes keep all of them unreadable.
 */
export const READ_DENIED_NAMES: readonly string[] = SECRET_PATH_NAMES.filter(
  name => sensitiveFileBlockReason(name, 'read') !== null,
);

export const CHROMIUM_PROFILE_DIRS = {
  darwin: ['Library/Application Support/Google/Chrome', 'Library/Application Support/Microsoft Edge'],
  linux: ['.config/google-chrome', '.config/microsoft-edge', '.config/chromium'],
  win32: ['AppData/Local/Google/Chrome/User Data', 'AppData/Local/Microsoft/Edge/User Data'],
} as const;

/** Relative to the home folder, with "/" between names. */
export const HOME_SECRET_PATH_NAMES: readonly string[] = [
  ...READ_DENIED_NAMES,
  '.config/git/credentials',

  // Sign-ins of cloud and developer tools.
  '.aws',
  '.config/gh',
  '.config/gcloud',
  '.config/hub',
  '.config/op',

  // Password stores and keyrings.
  '.local/share/keyrings',
  '.password-store',
  'Library/Keychains',

  // Sign-ins and conversations of coding agents, this app among them.
  '.verudo',
  '.verudo.json',
  '.codex',
  '.larkpin',

  // Histories hold whatever the person typed.
  '.bash_history',
  '.zsh_history',
  '.local/share/fish/fish_history',
  '.python_history',

  // Browser profiles: cookies, saved passwords, signed-in pages.
  ...CHROMIUM_PROFILE_DIRS.darwin,
  ...CHROMIUM_PROFILE_DIRS.linux,
  '.mozilla',
  '.config/BraveSoftware',
  'Library/Cookies',
  'Library/Safari',
  'Library/Application Support/Chromium',
  'Library/Application Support/BraveSoftware',
  'Library/Application Support/Firefox',

  // Windows.
  ...CHROMIUM_PROFILE_DIRS.win32,
  'AppData/Local/Chromium/User Data',
  'AppData/Local/BraveSoftware/Brave-Browser/User Data',
  'AppData/Roaming/Mozilla/Firefox/Profiles',
  'AppData/Roaming/gcloud',
  'AppData/Roaming/GitHub CLI',
  'AppData/Roaming/Microsoft/Credentials',
  'AppData/Local/Microsoft/Credentials',
  'AppData/Roaming/Microsoft/Protect',
  'AppData/Roaming/Microsoft/Vault',
  'AppData/Local/Microsoft/Vault',
  'AppData/Roaming/Microsoft/Windows/PowerShell/PSReadLine',

  '.kube',
];

/** Secret names at any depth of a home folder; not git's config, which git reads in every repository. */
export const SECRET_NAME_GLOBS: readonly string[] = [
  ...READ_DENIED_NAMES.filter(name => name !== '.git/config'),
  '*.kdbx',
  '*.ppk',
].map(name => `**/${name}`);

/** A folder below the home that applications keep their files in, and the variable that can move it. */
export interface Base {
  prefix: readonly string[];
  variable: string | null;
  windows: boolean;
}

export const BASES: readonly Base[] = [
  { prefix: [], variable: null, windows: false },
  { prefix: ['.config'], variable: 'XDG_CONFIG_HOME', windows: false },
  { prefix: ['.local', 'share'], variable: 'XDG_DATA_HOME', windows: false },
  { prefix: ['AppData'], variable: null, windows: true },
  { prefix: ['AppData', 'Local'], variable: 'LOCALAPPDATA', windows: true },
  { prefix: ['AppData', 'Roaming'], variable: 'APPDATA', windows: true },
  { prefix: ['AppData', 'LocalLow'], variable: null, windows: true },
];

export interface ProtectedBase {
  prefix: readonly string[];
  /** Every absolute form of the folder: below the home, where the variable moved it, and their real paths. */
  spellings: readonly string[];
  /** Only the forms that come from the variable. */
  redirected: readonly string[];
}

/** How the caller's system handles paths. */
export interface PathLookup {
  join(...names: string[]): string;
  dirname(path: string): string;
  within(folder: string, path: string): boolean;
  /** Null when the path is not to be looked up, or leads nowhere. */
  real?(path: string): Promise<string | null> | string | null;
}

export type Environment = Readonly<Record<string, string | undefined>>;

export function homeSecretPathNames(platform: NodeJS.Platform): readonly string[] {
  if (platform === 'win32') return HOME_SECRET_PATH_NAMES;
  const windowsOnly = new Set(BASES.filter(base => base.windows).map(base => base.prefix[0]));
  return HOME_SECRET_PATH_NAMES.filter(name => !windowsOnly.has(name.split('/', 1)[0]));
}

/** The absolute folder that the base's variable names, or null. */
export function variableFolder(base: Base, environment: Environment, home: string): string | null {
  const value = base.variable === null ? undefined : environment[base.variable];
  if (!value) return null;
  if (/^(?:\\\\|\/\/|[a-z]:[\\/])/i.test(value)) return value;
  if (!/^[\\/]/.test(value)) return null;
  const [drive] = /^[a-z]:/i.exec(home) ?? [];
  if (base.windows && drive !== undefined) return drive + value;
  return value.startsWith('/') ? value : null;
}

export async function protectedBases(
  environment: Environment,
  home: string,
  lookup: PathLookup,
): Promise<ProtectedBase[]> {
  async function formsOf(folder: string | null): Promise<string[]> {
    if (folder === null) return [];
    const real = (await lookup.real?.(folder)) ?? folder;
    return [...new Set([folder, real])];
  }
  return Promise.all(
    BASES.map(async base => {
      const [inProfile, redirected] = await Promise.all([
        formsOf(lookup.join(home, ...base.prefix)),
        formsOf(variableFolder(base, environment, home)),
      ]);
      return { prefix: base.prefix, spellings: [...new Set([...inProfile, ...redirected])], redirected };
    }),
  );
}

/** Every absolute place of an entry of the home folder; with `redirectedOnly`, those where a variable moved it. */
export function basePlaces(
  entry: string,
  bases: readonly ProtectedBase[],
  lookup: PathLookup,
  redirectedOnly = false,
): string[] {
  const names = entry.split('/');
  const holds = ({ prefix }: ProtectedBase) =>
    prefix.length < names.length && prefix.every((name, index) => name === names[index]);
  const [base] = bases.filter(holds).sort((a, b) => b.prefix.length - a.prefix.length);
  if (!base) return [];
  const forms = redirectedOnly ? base.redirected : base.spellings;
  const rest = names.slice(base.prefix.length);
  return [...new Set(forms.map(form => lookup.join(form, ...rest)))];
}

/** The folder is one of the bases or lies above one: opening it would open every application's files. */
export function holdsProtectedBase(
  folder: string,
  bases: readonly ProtectedBase[],
  { within }: PathLookup,
): boolean {
  return bases.some(base => base.spellings.some(form => within(folder, form)));
}

/** The folder lies directly in a base: it is all that one application keeps there. */
export function isAppTopFolder(
  folder: string,
  bases: readonly ProtectedBase[],
  { dirname, within }: PathLookup,
): boolean {
  const holder = dirname(folder);
  return bases.some(base => base.spellings.some(form => within(form, holder) && within(holder, form)));
}
