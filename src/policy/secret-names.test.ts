/*
 * Pins down which paths count as secret, as git's own or as able to change what tools run, and the
 * exact sentence given for a refusal. Many cases spell one name in several ways, such as short
 * names, other letter case, trailing dots, stream suffixes and hidden or look-alike letters,
 * because a file system may open the same file for all of them. Near misses stand beside them to
 * keep the rules from spreading to ordinary files.
 */
import { describe, expect, test } from 'vitest';
import { isVerudoCodeProtectedPath } from './protected-names.ts';
import {
  type Access,
  canonicalPath,
  canonicalSegment,
  hasGitDirectoryShapeIn,
  isGitControlPath,
  isGitName,
  SECRET_PATH_NAMES,
  sensitiveFileBlockReason,
} from './secret-names.ts';

/**
 * These sentences are for reading. Write cases swap the first "read" for "written", so that word
 * must not occur earlier in a sentence.
 */
const ssh = 'SSH key and config files are never read.';
const sshKey = 'SSH private key files are never read.';
const gitConfig = 'Git config files are never read, because they can hold remote credentials.';
const aws = 'AWS credential files are never read.';
const docker = 'Docker config files are never read, because they can hold registry credentials.';
const gitControl =
  "Git's own files are never written, because git runs their hooks and reads their settings outside any sandbox.";
/**
 * The name is shown in its lower-case form: `.ENV.Local` is reported as `.env.local`.
 */
const holdsSecrets = (name: string) =>
  `${name} is never read, because it appears to contain environment secrets.`;

describe('secret names', () => {
  // Names match as whole path parts, so `x.ssh` is not `.ssh`. The kind of access matters too: a
  // hook may be read but not written, whereas `.git/config` is refused for both, and with the
  // config reason rather than the general one for git's files. A missing or empty path gives no
  // reason.
  test.each<[path: string | undefined, access: Access, reason: string | null]>([
    ['C:\\Users\\Ann\\.SSH\\known_hosts', 'read', ssh],
    ['/home/ann/.ssh/', 'read', ssh],
    ['/home/ann/x.ssh/notes', 'read', null],
    ['.gnupg', 'write', 'GPG key material is never written.'],
    ['/home/ann/.azure/x', 'read', 'Azure CLI sign-in files are never read.'],
    [
      '.kube/config',
      'read',
      'Kubernetes config files are never read, because they can hold cluster credentials.',
    ],
    ['docs\\GIT~1\\config', 'read', gitConfig],
    ['.docker/config~1.jso', 'read', docker],
    ['.aws/CREDEN~1', 'read', aws],
    ['.env', 'read', '.env files are never read, because they commonly contain secrets.'],
    ['notes/.env.example', 'read', null],
    ['.ENV.Local', 'read', holdsSecrets('.env.local')],
    ['.env.example.bak', 'read', holdsSecrets('.env.example.bak')],
    ['keys/id_ed25519.pub', 'read', null],
    ['keys/id_ed25519', 'read', sshKey],
    ['id_ed25519.old', 'read', sshKey],
    ['id_rsa.pub.', 'read', sshKey],
    ['id_ed2~1', 'read', sshKey],
    ['certs/server.PEM', 'read', '.pem key and certificate files are never read.'],
    ['.envrc', 'read', '.envrc is never read, because it can include sign-in credentials.'],
    ['repo/.git/hooks/pre-commit', 'read', null],
    ['repo/.git/hooks/pre-commit', 'write', gitControl],
    ['repo/.git/config', 'write', gitConfig.replace('read', 'written')],
    ['/home/ann/project/', 'read', null],
    ['', 'read', null],
    [undefined, 'write', null],
  ])('%s to be %s: %s', (path, access, reason) => {
    expect(sensitiveFileBlockReason(path, access)).toBe(reason);
  });

  // Joined into one text, so a change in order fails as well as a changed name.
  test('the names denied under every shared folder', () => {
    expect(SECRET_PATH_NAMES.join(' ')).toBe(
      '.ssh .gnupg .azure .aws/credentials .git/config .docker/config.json .kube/config .git/hooks .env ' +
        '.git-credentials .netrc .npmrc .pgpass .pypirc .envrc id_rsa id_rsa_sk id_dsa id_dsa_sk ' +
        'id_ecdsa id_ecdsa_sk id_ed25519 id_ed25519_sk id_xmss id_xmss_sk',
    );
  });
});

// A short name keeps up to six characters, a tilde with a number, and three letters of extension.
// `.git-credentials` thus becomes `git-cr~1`, and `config.json` becomes `config~1.jso`. `id_rsa`
// already fits the short form, so `id_rsa~1` stands for the longer `id_rsa_sk`.
test('every Windows short name of a secret reads as its long name', () => {
  const long = {
    'ssh~1': '.ssh',
    'gnupg~1': '.gnupg',
    'azure~12': '.azure',
    'aws~1': '.aws',
    'creden~1': 'credentials',
    'git~1': '.git',
    'docker~1': '.docker',
    'config~1.jso': 'config.json',
    'kube~1': '.kube',
    'env~1': '.env',
    'git-cr~1': '.git-credentials',
    'netrc~1': '.netrc',
    'npmrc~1': '.npmrc',
    'pgpass~1': '.pgpass',
    'pypirc~1': '.pypirc',
    'envrc~1': '.envrc',
    'id_rsa~1': 'id_rsa_sk',
    'id_dsa~1': 'id_dsa_sk',
    'id_ecd~1': 'id_ecdsa_sk',
    'id_ed2~1': 'id_ed25519',
    'id_xms~1': 'id_xmss_sk',
  };
  // Unchanged because a part does not fit: no number after the tilde, something after the number,
  // an extension that is absent, extra or too long, or a tilde in the extension.
  const others = ['config~1', 'git~', 'git~1x', 'git~1.jso', 'xgit~1', 'config~1.json', 'config.jso~1'];
  expect(Object.fromEntries(Object.keys(long).map(name => [name, canonicalSegment(name)]))).toEqual(long);
  expect(others.map(canonicalSegment)).toEqual(others);
});

/** Each is opened as ".git" by NTFS, HFS+ or APFS. */
const otherNamesOfGit = ['.GIT', '.git.', '.git ', '.git . .', '.git:x', '.git::$INDEX_ALLOCATION', 'GIT~1'];
/**
 * HFS+ ignores these invisible characters when it compares names, so each spelling reaches the
 * same folder.
 */
const hiddenInGit = ['\u200c', '\u200f', '\u202e', '\u206a', '\ufeff'].map(hidden => `.g${hidden}it`);

// Three checks must agree on every spelling, with backslashes in one path and slashes in another.
test.each([...otherNamesOfGit, ...hiddenInGit])('%j is git’s own folder', name => {
  expect(isGitName(name)).toBe(true);
  expect(isGitControlPath(`repo\\${name}\\hooks`)).toBe(true);
  expect(isVerudoCodeProtectedPath(`repo/${name}/hooks/x`)).toBe(true);
});

test.each(['.gitignore', '.github', 'git', '.g\u200bit', '..git'])('%j is not', name => {
  expect(isGitName(name)).toBe(false);
  expect(isGitControlPath(`repo/${name}`)).toBe(false);
});

// The long s folds to `s`, `ß` to `ss`, the Kelvin sign to `k`, and ligatures to their separate
// letters. `.ßH` therefore becomes `.ssh`.
test('letters that a case-folding file system takes for plain ones are judged as those', () => {
  expect(canonicalPath('/.ſſh/.ßH/.\u212aube/conﬁg/.baﬆ/ﬄ')).toBe('/.ssh/.ssh/.kube/config/.bast/ffl');
  expect(sensitiveFileBlockReason('.ſsh/authorized_keys', 'write')).toBe(ssh.replace('read', 'written'));
  expect(isVerudoCodeProtectedPath('.vſcode/settings.json')).toBe(true);
});

// `HEAD` is needed together with either `commondir` or both `objects` and `refs`, in any letter
// case.
test.each([
  ['HEAD objects refs', true],
  ['head OBJECTS Refs', true],
  ['HEAD commondir', true],
  ['HEAD refs', false],
  ['objects refs', false],
])('a folder with %s is a git directory: %s', (names, shape) => {
  expect(hasGitDirectoryShapeIn(names.split(' '))).toBe(shape);
});

// A protected folder matches anywhere on the way, a protected file just as the last part, so
// `.verudo.json/x` is free. In `a\.config\.\git` the lone dot is dropped, giving
// `/a/.config/git/`, which contains `/.config/git/`. The slashes on both sides keep `x.vscode`
// from matching `.vscode`.
test.each([
  ['src/.VSCode/settings.json', true],
  ['.vscode', true],
  ['a/.config/git/ignore', true],
  ['a\\.config\\.\\git', true],
  ['lefthook.yml', true],
  ['.larkpin/settings.json', true],
  ['x/.mcp.json:stream', true],
  ['GIT~1/hooks/x', true],
  ['a/config/git', false],
  ['.config/x/git', false],
  ['.verudo.json/x', false],
  ['docs/lefthook.yml.txt', false],
  ['x.vscode/y', false],
  ['', false],
])('%j can change what tools run: %s', (path, isProtected) => {
  expect(isVerudoCodeProtectedPath(path)).toBe(isProtected);
});
