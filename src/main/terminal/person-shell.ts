import { statSync } from 'node:fs';
import { userInfo } from 'node:os';
import { posix } from 'node:path';
import { windowsPowerShell } from '../../foundation/windows/powershell-script.ts';
import { personEnvironment } from '../../policy/person/person-environment.ts';

export interface PersonShell {
  file: string;
  /** As the person is shown it. */
  name: string;
  args: readonly string[];
}

export interface PersonShellFacts {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  isFile?: (path: string) => boolean;
  /** The login shell in the system's record of the account. May throw. */
  accountShell?: () => string | null;
  powerShell?: () => string;
}

/** The shell that the person's own terminal would start. Throws on Windows when its folder is not known. */
export function personShell({
  platform = process.platform,
  env = process.env,
  isFile = isExistingFile,
  accountShell = () => userInfo().shell,
  powerShell = windowsPowerShell,
}: PersonShellFacts = {}): PersonShell {
  if (platform === 'win32') return { file: powerShell(), name: 'PowerShell', args: ['-NoLogo'] };
  const usable = (file: string | null | undefined) =>
    file && posix.isAbsolute(file) && isFile(file) ? file : null;
  const file =
    usable(env.SHELL) ?? usable(orNull(accountShell)) ?? (platform === 'darwin' ? '/bin/zsh' : '/bin/bash');
  return { file, name: posix.basename(file), args: ['-l'] };
}

/** The environment of a shell in a terminal of the app. */
export function shellEnv(env: NodeJS.ProcessEnv): Record<string, string> {
  return { ...personEnvironment(env), TERM: 'xterm-256color', COLORTERM: 'truecolor' };
}

/** False also for one that this account may not look at. */
function isExistingFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

function orNull(read: () => string | null): string | null {
  try {
    return read();
  } catch {
    return null;
  }
}
