import { spawn } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { findBrowser } from '../../src/platform/chromium/browser-programs.ts';
import { processesNaming, until } from './processes.ts';
import { openScreen, type Screen } from './screen.ts';

const MAIN_SCRIPT = resolve('dist/main.mjs');

export type PersonsComputer = Awaited<ReturnType<typeof createPersonsComputer>>;
export type RunningApp = ReturnType<PersonsComputer['start']>;

/**
 * A home folder of its own, in which the built app is started as people start it. The browser on its path is the
 * installed one with one more door to look in by, and the desktop's folder dialog picks what the test names.
 */
export async function createPersonsComputer() {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-story-')));
  const programs = join(home, 'programs');
  const picked = join(programs, 'picked');
  const browser = await findBrowser('linux', process.env);
  const temp = join(home, 'temp');
  mkdirSync(programs);
  mkdirSync(temp);
  program('chromium', `exec '${browser}' --remote-debugging-port=0 "$@"`);
  program('zenity', `exec cat '${picked}'`);

  function program(name: string, script: string): void {
    const path = join(programs, name);
    writeFileSync(path, `#!/bin/sh\n${script}\n`);
    chmodSync(path, 0o755);
  }

  function start(services: Record<string, string>) {
    const child = spawn(process.execPath, [MAIN_SCRIPT], {
      env: {
        PATH: `${programs}:${process.env.PATH}`,
        DISPLAY: process.env.DISPLAY,
        LANG: 'en_US.UTF-8',
        HOME: home,
        TMPDIR: temp,
        LARKPIN_LOCAL_SERVICES: '1',
        ...services,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    let log = '';
    for (const output of [child.stdout, child.stderr]) output.on('data', text => (log += text));
    const ended = new Promise<number | NodeJS.Signals | null>(resolve =>
      child.once('exit', (code, signal) => resolve(code ?? signal)),
    );
    let screen: Promise<Screen> | null = null;
    return {
      pid: child.pid!,
      /** The exit code, or the signal that ended it. */
      ended,
      log: () => log,
      screen: () => (screen ??= openScreen(join(home, '.config', '@corvanta', 'desktop-dev', 'browser'))),
      kill: (signal: NodeJS.Signals) => void child.kill(signal),
      quit() {
        child.kill('SIGTERM');
        return ended;
      },
    };
  }

  function killAll(commands: RegExp): void {
    for (const { pid, command } of processesNaming(home)) if (commands.test(command)) kill(pid);
  }
  const allEnded = () => until('the end of all processes', () => processesNaming(home).length === 0);

  return {
    home,
    start,
    /** A folder of the person with these files in it. */
    folder(name: string, files: Record<string, string>): string {
      const folder = join(home, name);
      mkdirSync(folder, { recursive: true });
      for (const [file, text] of Object.entries(files)) writeFileSync(join(folder, file), text);
      return folder;
    },
    /** The folder that the next dialog ends with. */
    pickNext: (folder: string) => writeFileSync(picked, `${folder}\n`),
    temporaryFiles: () => readdirSync(temp),
    /** Everything that runs for this person: the app, its helpers, shells and browsers. */
    processes: () => processesNaming(home),
    killPages: () => killAll(/--type=renderer(?!.*--extension-process)/),
    killBrowser: () => killAll(/--remote-debugging-pipe/),
    allEnded,
    async end(): Promise<void> {
      killAll(/./);
      await allEnded();
      rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It ended meanwhile.
  }
}
