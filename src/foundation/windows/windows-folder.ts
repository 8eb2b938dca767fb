import { win32 } from 'node:path';
import { reachesAnotherComputer } from '../paths/path-keys.ts';

let known: string | null | undefined;

/**
 * The Windows folder, from where the system's own ntdll.dll was loaded: the search path and the environment's
 * SystemRoot can be changed by others. Null off Windows.
 */
export function windowsFolder(): string | null {
  if (known === undefined) known = process.platform === 'win32' ? loadedWindowsFolder(ownReport) : null;
  return known;
}

/** The Windows folder that a diagnostic report of a process names, or null. */
export function loadedWindowsFolder(report: () => unknown): string | null {
  const ntdll = sharedObjectsOf(report).find(
    (path): path is string => typeof path === 'string' && win32.basename(path).toLowerCase() === 'ntdll.dll',
  );
  if (ntdll === undefined || !win32.isAbsolute(ntdll) || reachesAnotherComputer(ntdll)) return null;
  const system32 = win32.dirname(ntdll);
  if (win32.basename(system32).toLowerCase() !== 'system32') return null;
  const folder = win32.dirname(system32);
  return folder === win32.parse(folder).root ? null : folder;
}

/** The full path of a program under System32, or null without a Windows folder. */
export function system32Program(name: string, folder = windowsFolder()): string | null {
  return folder === null ? null : win32.join(folder, 'System32', name);
}

export function requiredSystem32Program(name: string, folder = windowsFolder()): string {
  const program = system32Program(name, folder);
  if (program !== null) return program;
  throw new Error(`Windows' own folder is not known, so ${win32.basename(name)} was not started.`);
}

/** A copy of the environment that names the true Windows folder, for the processes the app starts. */
export function withWindowsFolderEnv(env: NodeJS.ProcessEnv, folder = windowsFolder()): NodeJS.ProcessEnv {
  if (folder === null) return { ...env };
  const others = Object.entries(env).filter(([name]) => !/^(systemroot|windir)$/i.test(name));
  return { ...Object.fromEntries(others), SystemRoot: folder, windir: folder };
}

function sharedObjectsOf(report: () => unknown): unknown[] {
  try {
    const value = report();
    const objects = value instanceof Object && 'sharedObjects' in value ? value.sharedObjects : null;
    return Array.isArray(objects) ? objects : [];
  } catch {
    return [];
  }
}

function ownReport(): unknown {
  const report: NodeJS.ProcessReport & { excludeNetwork?: boolean } = process.report;
  const { excludeNetwork = false } = report;
  // Otherwise the report looks up the names of open connections, which can hold the app for seconds.
  report.excludeNetwork = true;
  try {
    return report.getReport();
  } finally {
    report.excludeNetwork = excludeNetwork;
  }
}
