/**
 * Judges, from the text of a path alone, whether it names a secret or one of git's own files. Every name is
 * compared in its canonical form: the one name under which Windows and macOS would find the same file.
 */
export type Access = 'read' | 'write';

/** A path through one of these folders, or the folder itself. `{never}` is "never read" or "never written". */
const SENSITIVE_DIRS = [
  ['/.ssh', 'SSH key and config files are {never}.'],
  ['/.gnupg', 'GPG key material is {never}.'],
  ['/.azure', 'Azure CLI sign-in files are {never}.'],
] as const;

/** A path that ends like this. */
const SENSITIVE_SUFFIXES = [
  ['/.aws/credentials', 'AWS credential files are {never}.'],
  ['/.git/config', 'Git config files are {never}, because they can hold remote credentials.'],
  ['/.docker/config.json', 'Docker config files are {never}, because they can hold registry credentials.'],
  ['/.kube/config', 'Kubernetes config files are {never}, because they can hold cluster credentials.'],
] as const;

const CREDENTIAL_FILES = ['.git-credentials', '.netrc', '.npmrc', '.pgpass', '.pypirc', '.envrc'];
const SENSITIVE_EXTENSIONS = new Set(['.jks', '.kdbx', '.key', '.keystore', '.p12', '.pem', '.pfx', '.ppk']);
/** What may follow ".env." in a file that only shows which variables there are. */
const SAFE_ENV_SUFFIXES = new Set(['dist', 'example', 'sample', 'template']);

const SSH_KEY_ALGORITHMS = ['rsa', 'dsa', 'ecdsa', 'ed25519', 'xmss'];
const SSH_KEY_NAMES = SSH_KEY_ALGORITHMS.flatMap(name => [`id_${name}`, `id_${name}_sk`]);
const SSH_KEY = new RegExp(`^id_(?:${SSH_KEY_ALGORITHMS.join('|')})(?:_sk)?(?:\\..+)?$`, 's');

/**
 * What a sandboxed command is denied under every shared folder. ".git/hooks" is here so that it is denied
 * before it exists; ".git" is not, because its placeholder would stand where git looks for a repository.
 */
export const SECRET_PATH_NAMES: readonly string[] = [
  ...[...SENSITIVE_DIRS, ...SENSITIVE_SUFFIXES].map(([path]) => path.slice(1)),
  '.git/hooks',
  '.env',
  ...CREDENTIAL_FILES,
  ...SSH_KEY_NAMES,
];

/** One sentence that says why a path is not read or written, or null when its names allow it. */
export function sensitiveFileBlockReason(
  path: string | null | undefined,
  access: Access = 'read',
): string | null {
  const written = slashedPath(path);
  const canonical = withCanonicalNames(written);
  const reason = blockReason(canonical, access);
  if (reason !== null || canonical === written) return reason;
  // A written name can be secret although the file it stands for is not: "id_rsa.pub." is no public key's name.
  return blockReason(written, access);
}

function blockReason(path: string, access: Access): string | null {
  const never = access === 'write' ? 'never written' : 'never read';
  const name = path.slice(path.lastIndexOf('/') + 1);
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.')) : '';

  for (const [folder, sentence] of SENSITIVE_DIRS) {
    if (path.includes(`${folder}/`) || path.endsWith(folder)) return sentence.replace('{never}', never);
  }
  for (const [suffix, sentence] of SENSITIVE_SUFFIXES) {
    if (path.endsWith(suffix)) return sentence.replace('{never}', never);
  }
  if (access === 'write' && runsThroughGit(path)) {
    return `Git's own files are ${never}, because git runs their hooks and reads their settings outside any sandbox.`;
  }
  if (name === '') return null;
  if (name === '.env') return `.env files are ${never}, because they commonly contain secrets.`;
  if (name.startsWith('.env.') && !SAFE_ENV_SUFFIXES.has(name.slice('.env.'.length))) {
    return `${name} is ${never}, because it appears to contain environment secrets.`;
  }
  if (SSH_KEY.test(name) && !name.endsWith('.pub')) return `SSH private key files are ${never}.`;
  if (SENSITIVE_EXTENSIONS.has(extension)) return `${extension} key and certificate files are ${never}.`;
  if (CREDENTIAL_FILES.includes(name)) {
    return `${name} is ${never}, because it can include sign-in credentials.`;
  }
  return null;
}

// ── Git's own names ─────────────────────────────────────────────────────────────────────────────────────

/** The path runs through a ".git", under whatever name the file system would accept for it. */
export function isGitControlPath(path: string | null | undefined): boolean {
  return runsThroughGit(canonicalPath(path));
}

function runsThroughGit(canonical: string): boolean {
  return canonical.includes('/.git/') || canonical.endsWith('/.git');
}

export function isGitName(name: string): boolean {
  return gitNameKey(name) === '.git';
}

/** Git takes a folder for a repository of its own when these are in it, whatever the folder is called. */
export function hasGitDirectoryShape(present: (name: string) => boolean): boolean {
  return present('HEAD') && (present('commondir') || (present('objects') && present('refs')));
}

export function hasGitDirectoryShapeIn(names: Iterable<string>): boolean {
  const keys = new Set(Array.from(names, gitNameKey));
  return hasGitDirectoryShape(name => keys.has(gitNameKey(name)));
}

// ── Canonical names ─────────────────────────────────────────────────────────────────────────────────────

/** Rooted at "/", with forward slashes and in lower case, otherwise as written. */
export function slashedPath(path: string | null | undefined): string {
  return `/${(path ?? '').replace(/\\/g, '/').toLowerCase().replace(/^\/+/, '')}`;
}

export function canonicalPath(path: string | null | undefined): string {
  return withCanonicalNames(slashedPath(path));
}

function withCanonicalNames(slashed: string): string {
  return MAY_STAND_FOR_ANOTHER.test(slashed) ? slashed.split('/').map(canonicalSegment).join('/') : slashed;
}

export function gitNameKey(name: string): string {
  return canonicalSegment(name.toLowerCase());
}

/** HFS+ compares names without these. */
const HFS_IGNORABLE = /[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g;

/** APFS compares names case-folded, which turns these into plain letters; lower-casing leaves them alone. */
const FOLDED_LETTERS: Readonly<Record<string, string>> = {
  ſ: 's',
  ß: 'ss',
  ﬀ: 'ff',
  ﬁ: 'fi',
  ﬂ: 'fl',
  ﬃ: 'ffi',
  ﬄ: 'ffl',
  ﬅ: 'st',
  ﬆ: 'st',
};
const FOLDED_LETTER = new RegExp(`[${Object.keys(FOLDED_LETTERS).join('')}]`, 'g');

/** Most paths and names are canonical as they stand: one look spares them the steps below. */
const MAY_STAND_FOR_ANOTHER = new RegExp(`[:~]|[. ](?:/|$)|${HFS_IGNORABLE.source}|${FOLDED_LETTER.source}`);

/** The canonical form of one name already in lower case: for comparing, never for opening a file. */
export function canonicalSegment(name: string): string {
  if (name === '.' || name === '..' || !MAY_STAND_FOR_ANOTHER.test(name)) return name;
  const compared = name
    .replace(HFS_IGNORABLE, '')
    .replace(FOLDED_LETTER, letter => FOLDED_LETTERS[letter] ?? letter);
  const [withoutStream = ''] = compared.split(':', 1);
  const plain = withoutTrailingDotsAndBlanks(withoutStream);
  return longNameOf(plain) ?? plain;
}

function withoutTrailingDotsAndBlanks(name: string): string {
  let end = name.length;
  while (end > 0 && (name[end - 1] === '.' || name[end - 1] === ' ')) end--;
  return name.slice(0, end);
}

// ── Windows short names ─────────────────────────────────────────────────────────────────────────────────

/** "git~1" is ".git", "config~1.jso" is "config.json": the secret name that a Windows short name stands for. */
function longNameOf(name: string): string | undefined {
  const [, stem, extension = ''] = /^([^~.]*)~\d+(\.[^.]*)?$/.exec(name) ?? [];
  return stem === undefined ? undefined : SHORT_ALIASES.get(stem + extension);
}

/** From a short name without its "~1" to the long name; the first of two names with one short form holds. */
const SHORT_ALIASES = shortAliases();

function shortAliases(): ReadonlyMap<string, string> {
  const paths = [
    ...[...SENSITIVE_DIRS, ...SENSITIVE_SUFFIXES].map(([path]) => path),
    '/.git',
    '/.env',
    ...CREDENTIAL_FILES,
    ...SSH_KEY_NAMES,
  ];
  const aliases = new Map<string, string>();
  for (const name of paths.flatMap(path => path.split('/')).filter(Boolean)) {
    const short = shortFormOf(name);
    if (short !== null && !aliases.has(short)) aliases.set(short, name);
  }
  return aliases;
}

/** Null for a name that fits into eight and three characters: Windows gives it no short name. */
function shortFormOf(name: string): string | null {
  const bare = name.replace(/^\.+/, '');
  const dot = bare.lastIndexOf('.');
  const stem = inShortName(dot < 0 ? bare : bare.slice(0, dot));
  const extension = dot < 0 ? '' : bare.slice(dot + 1);
  if (!name.startsWith('.') && stem.length <= 8 && extension.length <= 3) return null;
  return stem.slice(0, 6) + (extension ? `.${inShortName(extension).slice(0, 3)}` : '');
}

function inShortName(text: string): string {
  return text.replace(/[^a-z0-9_$~!#%&'(){}^@`-]/g, '');
}
