import { join } from 'node:path';
import { withWindowsFolderEnv } from '../../foundation/windows/windows-folder.ts';
import type { HelperProcess, HelperProcessOptions, Platform } from '../../platform/contract.ts';

/** Starts one of the app's own scripts as a process of its own, with this process's environment. May throw. */
export function forkHelper(
  { app, helpers }: Pick<Platform, 'app' | 'helpers'>,
  script: string,
  options: Omit<HelperProcessOptions, 'script' | 'env'>,
): HelperProcess {
  const env = Object.entries(withWindowsFolderEnv(process.env)).filter(
    (entry): entry is [string, string] => entry[1] !== undefined,
  );
  return helpers.fork({
    ...options,
    script: join(app.mainScriptFolder, script),
    env: Object.fromEntries(env),
  });
}
