import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ManagedSettingsReport } from '../../policy/managed-settings-report.ts';
import { createChangeTurns } from '../change-turns.ts';
import type { CommandsAnswer, GrantRecord, Settlement, WriteHold } from '../contract/messages.ts';
import type { WriteDiagnostics } from '../files/write-diagnostics.ts';
import { createFolderAccess } from '../grants.ts';
import type { OpContext, OperationServices } from '../operation.ts';

/** What a person shares with the conversation, and what the main process says; a test changes it as it goes. */
export interface TestMain {
  /** By mount name, the first folder first. An entry taken out is no longer shared. */
  shared: Map<string, Partial<GrantRecord> & { root: string }>;
  /** Whether changes get their hold on a folder. */
  holdsGiven: boolean;
  commands: CommandsAnswer;
  report: ManagedSettingsReport | null;
  /** Holds asked for and not ended yet. */
  held: WriteHold[];
  /** Every question, in order: "grant lib", "settle", "hold". */
  asked: string[];
  /** How often a call turned out to be decided under other managed settings. */
  staleReports: number;
}

export interface TestServices extends OperationServices {
  writeDiagnostics: WriteDiagnostics;
  main: TestMain;
  /** A fresh call's context. */
  call(signal?: AbortSignal): OpContext;
  remove(): void;
}

/**
 * The services that operations work with: real folder access and real turns, over a main process that a test scripts.
 * `folders` are created in a temporary place, each a real folder: `services.main.shared.get('work')!.root`.
 */
export function createTestServices(folders: readonly string[] = ['work']): TestServices {
  const top = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-executor-')));
  const folderAt = (...names: string[]) => {
    const path = join(top, ...names);
    mkdirSync(path, { recursive: true });
    return path;
  };
  const main: TestMain = {
    shared: new Map(folders.map(name => [name, { root: folderAt('shared', name) }])),
    holdsGiven: true,
    commands: 'on',
    report: null,
    held: [],
    asked: [],
    staleReports: 0,
  };

  const rootFor: OperationServices['rootFor'] = async (_sessionId, folder) => {
    main.asked.push(folder === undefined ? 'grant' : `grant ${folder}`);
    const names = [...main.shared.keys()];
    const name = folder ?? names[0];
    const shared = name === undefined ? undefined : main.shared.get(name);
    if (name === undefined || shared === undefined) {
      return { error: 'That folder is not shared.', code: folder === undefined ? 'no_grant' : 'no_folder' };
    }
    return { grants: [`grant-of-${name}`], folder: name, folders: names, ...shared };
  };

  async function settle(_sessionId: string, used: GrantRecord[]): Promise<Settlement> {
    main.asked.push('settle');
    const holds = used.every(({ folder, root }) => main.shared.get(folder)?.root === root);
    return holds ? { ok: true } : { error: 'That folder is not shared any more.', code: 'no_grant' };
  }

  const places = {
    userData: folderAt('data'),
    sessionsDir: folderAt('data', 'device-sessions'),
    checkpointOwner: 'a'.repeat(64),
    home: folderAt('home'),
    platform: process.platform,
  };
  const turns = createChangeTurns({
    managedReport: () => main.report,
    onStaleReport: () => main.staleReports++,
  });
  return {
    ...places,
    main,
    rootFor,
    settle,
    commands: async () => main.commands,
    async holdWrite(hold) {
      main.asked.push('hold');
      main.held.push(hold);
      return main.holdsGiven;
    },
    commandDone(id) {
      main.held = main.held.filter(hold => hold.id !== id);
    },
    managedReport: () => main.report,
    turns,
    folders: createFolderAccess({ ...places, rootFor, turns }),
    writeDiagnostics: async () => ({ status: 'off' }),
    call: signal => ({ used: [], ...(signal && { signal }) }),
    remove: () => rmSync(top, { recursive: true, force: true }),
  };
}
