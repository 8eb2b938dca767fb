import { gitNameKey } from './secret-names.ts';

/** Files from which a package manager, editor or shell takes what it runs. */
export const VERUDO_CODE_PROTECTED_FILES: readonly string[] = [
  '.gitconfig',
  '.gitmodules',
  '.bashrc',
  '.bash_profile',
  '.bash_login',
  '.bash_aliases',
  '.bash_logout',
  '.zshrc',
  '.zprofile',
  '.zshenv',
  '.zlogin',
  '.zlogout',
  '.profile',
  '.envrc',
  '.npmrc',
  '.yarnrc',
  '.yarnrc.yml',
  '.pnp.cjs',
  '.pnp.loader.mjs',
  '.pnpmfile.cjs',
  'bunfig.toml',
  '.bunfig.toml',
  '.bazelrc',
  '.bazelversion',
  '.bazeliskrc',
  '.pre-commit-config.yaml',
  'lefthook.yml',
  'lefthook.yaml',
  '.lefthook.yml',
  '.lefthook.yaml',
  'gradle-wrapper.properties',
  'maven-wrapper.properties',
  '.devcontainer.json',
  '.ripgreprc',
  'pyrightconfig.json',
  '.mcp.json',
  '.verudo.json',
];

/** Folders of which every file can do the same. */
export const VERUDO_CODE_PROTECTED_DIRS: readonly string[] = [
  '.git',
  '.config/git',
  '.vscode',
  '.idea',
  '.husky',
  '.cargo',
  '.devcontainer',
  '.yarn',
  '.mvn',
  '.verudo',
  '.larkpin',
];

const fileKeys = new Set(VERUDO_CODE_PROTECTED_FILES.map(gitNameKey));
const folderKeys = VERUDO_CODE_PROTECTED_DIRS.map(folder => `/${keysOf(folder).join('/')}/`);

/** The path ends in a protected file, or runs through or names a protected folder. */
export function isVerudoCodeProtectedPath(path: string): boolean {
  const keys = keysOf(path);
  if (fileKeys.has(keys.at(-1) ?? '')) return true;
  const way = `/${keys.join('/')}/`;
  return folderKeys.some(folder => way.includes(folder));
}

function keysOf(path: string): string[] {
  return path
    .split(/[/\\]/)
    .filter(name => name !== '' && name !== '.')
    .map(gitNameKey);
}
