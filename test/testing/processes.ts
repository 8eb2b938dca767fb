import { readdirSync, readFileSync, readlinkSync } from 'node:fs';

export interface FoundProcess {
  pid: number;
  command: string;
}

/** The living processes that name this text in their command line or environment. */
export function processesNaming(text: string): FoundProcess[] {
  return readdirSync('/proc')
    .filter(name => /^\d+$/.test(name) && Number(name) !== process.pid)
    .flatMap(name => {
      const command = read(name, 'cmdline');
      const isOurs = command.includes(text) || read(name, 'environ').includes(text);
      return isOurs ? [{ pid: Number(name), command: command.replaceAll('\0', ' ').trim() }] : [];
    });
}

/** Resident memory in MiB. */
export function memoryOf(pid: number): number {
  return Number(/^VmRSS:\s+(\d+)/m.exec(read(pid, 'status'))?.[1] ?? 0) / 1024;
}

export function openFilesOf(pid: number): string[] {
  try {
    return readdirSync(`/proc/${pid}/fd`).flatMap(fd => {
      try {
        return [readlinkSync(`/proc/${pid}/fd/${fd}`)];
      } catch {
        return [];
      }
    });
  } catch {
    return [];
  }
}

/** Far above what anything here takes, so that only what never comes meets it. */
const PATIENCE_MS = 20_000;

export async function until(what: string, condition: () => unknown): Promise<void> {
  for (const start = performance.now(); !(await condition()); ) {
    if (performance.now() - start > PATIENCE_MS) throw new Error(`Waited in vain for ${what}.`);
    await new Promise(resolve => setTimeout(resolve, 30));
  }
}

/** Empty for a process that has ended, also when nobody has asked for its end yet. */
function read(pid: number | string, what: string): string {
  try {
    return readFileSync(`/proc/${pid}/${what}`, 'latin1');
  } catch {
    return '';
  }
}
