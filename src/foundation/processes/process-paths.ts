/*
 * Looks up the programs behind a set of pids with a single PowerShell run and returns them by pid.
 * The pids travel in an environment variable, so the script's text stays the same for every call.
 * Entries of the reply without a numeric pid and a path are skipped, so a pid may be absent from
 * the map.
 */
import { isRecord } from '../text/value-guards.ts';
import { powerShellJson, powerShellJsonScript } from '../windows/powershell-json.ts';
import type { AsyncRun } from './process-steps.ts';
import { runAsync } from './run-program.ts';

const TIMEOUT_MS = 15_000;

export interface ProcessProgram {
  /** The program's full path. */
  path: string;
  /** What the program's file says it is ("Notepad"). */
  description?: string;
}

/** The programs that run under these pids on Windows; processes without a readable path are left out. */
export async function processPaths(
  pids: readonly number[],
  run: AsyncRun = runAsync,
): Promise<Map<number, ProcessProgram>> {
  // Given 7, 7, 0 and -3, only a single 7 is asked for.
  const asked = [...new Set(pids.filter(pid => Number.isInteger(pid) && pid > 0))];
  const programs = new Map<number, ProcessProgram>();
  if (asked.length === 0) return programs;
  const { found } = await powerShellJson(run, SCRIPT, "reading the open apps' programs", {
    timeout: TIMEOUT_MS,
    idempotent: true,
    env: { ...process.env, LARKPIN_PIDS: asked.join(',') },
  });
  for (const entry of Array.isArray(found) ? found : []) {
    if (!isRecord(entry)) continue;
    const { pid, path, description } = entry;
    if (typeof pid !== 'number' || typeof path !== 'string' || path === '') continue;
    // An empty description is left out, so the field is either absent or has text.
    programs.set(pid, typeof description === 'string' && description ? { path, description } : { path });
  }
  return programs;
}

/**
 * The outer @( ) keeps `found` a list in the JSON even for one process or none.
 */
const SCRIPT =
  powerShellJsonScript(`$ids = @($env:LARKPIN_PIDS -split ',' | Where-Object { $_ } | ForEach-Object { [int]$_ })
$found = @(foreach ($process in @(Get-Process -Id $ids -ErrorAction SilentlyContinue)) {
  $path = $null
  $description = $null
  try { $path = $process.Path; $description = $process.Description } catch { }
  if ($path) { [pscustomobject]@{ pid = $process.Id; path = $path; description = $description } }
})
ConvertTo-Json -Compress -Depth 3 ([pscustomobject]@{ found = $found })`);
