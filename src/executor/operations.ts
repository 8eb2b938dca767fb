import { killChildTree } from '../foundation/processes/process-tree.ts';
import { type CapabilitiesDeps, createCapabilitiesOperation } from './capabilities.ts';
import { createChangeTurns } from './change-turns.ts';
import { createLoginPath } from './commands/login-path.ts';
import type { RunningCommands } from './commands/running-commands.ts';
import { createDesktopOperations, type DesktopControl } from './desktop-call.ts';
import { createDispatcher } from './dispatcher.ts';
import { createCheckpointListing } from './files/checkpoint-listing.ts';
import { createCheckpointPruning } from './files/checkpoint-prune.ts';
import { createFingerprintOperation } from './files/fingerprint.ts';
import { createListOperation } from './files/list-operation.ts';
import { createReadOperations } from './files/read-operations.ts';
import { createRemoveOperations } from './files/remove-operations.ts';
import { createWriteDiagnostics } from './files/write-diagnostics.ts';
import { createWriteOperations } from './files/write-operations.ts';
import { createFolderAccess } from './grants.ts';
import { createLspPool } from './language-servers/lsp-pool.ts';
import type { ReportInForce } from './managed-report.ts';
import type { MainAnswers, OperationServices, Places } from './operation.ts';
import { createSearchOperations } from './search/search-operations.ts';
import type { SearchRunner } from './search/search-runner.ts';

export interface DeviceOpsDeps extends MainAnswers, Places, ReportInForce, DesktopControl, CapabilitiesDeps {
  search: SearchRunner;
  running: RunningCommands;
  /** This process's own environment. */
  env: NodeJS.ProcessEnv;
  loginPath: string | undefined;
}

/** A language server that no write asked for longer than this is stopped. */
const SERVER_IDLE_MS = 10 * 60 * 1000;

export type DeviceOps = ReturnType<typeof createDeviceOps>;

/** Everything the assistant can do on this computer for one person, behind the dispatcher. */
export function createDeviceOps(deps: DeviceOpsDeps) {
  const turns = createChangeTurns(deps);
  const folders = createFolderAccess({ ...deps, turns });
  const services: OperationServices = { ...deps, folders, turns };
  const languageServers = createLspPool({
    start: ({ shell, script, root, env }) =>
      shell && script && env
        ? deps.running.start({ program: shell, args: ['-c', script], cwd: root, env })
        : null,
    stopChild: killChildTree,
    idleMs: () => SERVER_IDLE_MS,
  });
  const writeDiagnostics = createWriteDiagnostics({
    ...services,
    env: deps.env,
    pool: languageServers,
    loginPathOutside: createLoginPath(deps),
  });
  const operations = {
    ...createListOperation(services),
    ...createReadOperations(services),
    ...createFingerprintOperation(services),
    ...createSearchOperations(services, deps.search),
    ...createWriteOperations({ ...services, writeDiagnostics }),
    ...createRemoveOperations(services),
    ...createCheckpointListing(services),
    ...createDesktopOperations(deps),
    device_capabilities: createCapabilitiesOperation(deps),
  };
  return {
    ...createDispatcher({ operations, turns, settle: deps.settle }),
    pruneCheckpoints: createCheckpointPruning(services),
    /** Stops everything that runs for the person before it returns; true when nothing is left of it. */
    killAll(): boolean {
      void languageServers.stopAll();
      return deps.running.stopAll();
    },
    /** Stops what runs beyond the calls of the moment. */
    stopBackground(): void {
      void languageServers.stopAll();
    },
  };
}
