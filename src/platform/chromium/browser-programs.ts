/*
 * Builds the paths where a browser may be installed on the given platform and tries them one at a
 * time, so the order of that list decides which browser is used.
 */
import { access, constants } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import type { PlatformName } from '../contract.ts';

const ON_PATH = [
  'chromium',
  'google-chrome',
  'google-chrome-stable',
  'chromium-browser',
  'microsoft-edge',
  'microsoft-edge-stable',
];
const MACOS = [
  'Google Chrome.app/Contents/MacOS/Google Chrome',
  'Chromium.app/Contents/MacOS/Chromium',
  'Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
];
const WINDOWS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

/** The first installed browser that can show the app's windows, or null. */
export async function findBrowser(platform: PlatformName, env: NodeJS.ProcessEnv): Promise<string | null> {
  for (const program of candidates(platform, env)) {
    if (await isRunnable(program)) return program;
  }
  return null;
}

function candidates(platform: PlatformName, env: NodeJS.ProcessEnv): string[] {
  // Names come before folders: with PATH `/usr/bin:/usr/local/bin`, both chromium paths are tried
  // before `/usr/bin/google-chrome`. Unset variables and empty PATH entries are dropped, since
  // `join` throws on undefined and makes a relative path from an empty string.
  const under = (folders: (string | undefined)[], names: string[]) =>
    names.flatMap(name => folders.filter(Boolean).map(folder => join(folder!, name)));
  if (platform === 'darwin') return under(['/Applications', join(env.HOME ?? '', 'Applications')], MACOS);
  if (platform === 'win32') {
    return under([env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA], WINDOWS);
  }
  return under((env.PATH ?? '').split(delimiter), ON_PATH);
}

async function isRunnable(program: string): Promise<boolean> {
  try {
    // On Windows, X_OK checks no more than that the file exists.
    await access(program, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
