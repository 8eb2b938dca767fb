import { type CapabilitiesDeps, createCapabilitiesOperation } from './capabilities.ts';
import { createChangeTurns } from './change-turns.ts';
import { createDesktopOperations, type DesktopControl } from './desktop-call.ts';
import { createDispatcher } from './dispatcher.ts';
import { createCheckpointListing } from './files/checkpoint-listing.ts';
import { createCheckpointPruning } from './files/checkpoint-prune.ts';
import { createFingerprintOperation } from './files/fingerprint.ts';
import { createListOperation } from './files/list-operation.ts';
import { createReadOperations } from './files/read-operations.ts';
import { createRemoveOperations } from './files/remove-operations.ts';
import { createWriteOperations } from './files/write-operations.ts';
import { createFolderAccess } from './grants.ts';
import type { ReportInForce } from './managed-report.ts';
import type { MainAnswers, OperationServices, Places } from './operation.ts';
import { createSearchOperations } from './search/search-operations.ts';
import type { SearchRunner } from './search/search-runner.ts';

export interface DeviceOpsDeps extends MainAnswers, Places, ReportInForce, DesktopControl, CapabilitiesDeps {
  search: SearchRunner;
}

export type DeviceOps = ReturnType<typeof createDeviceOps>;

/** Everything the assistant can do on this computer for one person, behind the dispatcher. */
export function createDeviceOps(deps: DeviceOpsDeps) {
  const turns = createChangeTurns(deps);
  const folders = createFolderAccess({ ...deps, turns });
  const services: OperationServices = { ...deps, folders, turns };
  const operations = {
    ...createListOperation(services),
    ...createReadOperations(services),
    ...createFingerprintOperation(services),
    ...createSearchOperations(services, deps.search),
    ...createWriteOperations(services),
    ...createRemoveOperations(services),
    ...createCheckpointListing(services),
    ...createDesktopOperations(deps),
    device_capabilities: createCapabilitiesOperation(deps),
  };
  return {
    ...createDispatcher({ operations, turns, settle: deps.settle }),
    pruneCheckpoints: createCheckpointPruning(services),
  };
}
