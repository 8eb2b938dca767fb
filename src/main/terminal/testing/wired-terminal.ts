import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { vi } from 'vitest';
import { createFilesWindows } from '../../folders/files-windows.ts';
import { type TerminalWiringDeps, wireTerminal } from '../../wiring/wire-terminal.ts';

/** The grant of the conversation "s1" for the person's folder. */
export const GRANT = 'ab'.repeat(16);

/** A folder that is shared, and at the same time the home of a person whose shell is an ordinary one. */
export function createPersonFolder() {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'larkpin-terminal-')));
  vi.stubEnv('HOME', folder);
  vi.stubEnv('SHELL', '/bin/bash');
  writeFileSync(path.join(folder, '.bash_profile'), "PS1='ready> '\nbind 'set enable-bracketed-paste off'\n");

  return {
    folder,
    /** Processes that work in the folder, as the shell and everything it started do. */
    processes: () =>
      readdirSync('/proc')
        .filter(name => /^\d+$/.test(name) && workingFolder(name) === folder)
        .map(pid => readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim()),
    remove() {
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    },
  };
}

/** The app's terminals for pages that share the folder. Everything may run, and no device carries out commands. */
export function wireTestTerminal(
  folder: string,
  deps: Pick<TerminalWiringDeps, 'senders' | 'quit'> & Partial<TerminalWiringDeps>,
) {
  const files = {
    writingIn: () => false,
    principalOf: () => '1:2:3',
    sessionGrants: () => new Map([['s1', [{ id: GRANT, root: folder, name: 'shared', grantedAt: 1 }]]]),
  };
  const windows = createFilesWindows({
    files: { documentChanged() {}, dropOwner: async () => {} },
    questions: { withdrawAll() {}, pageGone() {} },
    binding: { forget() {} },
    dropPickerHint() {},
    dropTerminals: owner => terminals.dropOwner(owner),
    onDropped() {},
  });
  const terminals = wireTerminal({
    platform: {
      app: {
        platform: 'linux',
        arch: process.arch,
        packaged: false,
        resourcesPath: '/opt/larkpin/resources',
      },
    },
    folders: { files, windows },
    device: { runLocal: async () => ({ ok: false }) },
    policy: { current: () => ({}) },
    settings: { commands: () => 'on' },
    bypass: { on: () => false, left: () => false, set: () => false },
    ...deps,
  });
  return terminals;
}

function workingFolder(pid: string): string | null {
  try {
    return readlinkSync(`/proc/${pid}/cwd`);
  } catch {
    return null;
  }
}
