/*
 * Puts together the hosts behind the folders of conversations: the files host with its server
 * process, two stores in the user data folder, the checks before a step, and the binding of a
 * window to a person. A token from a page is resolved to a principal, which is applied to the
 * files host, and onPrincipalApplied then lets the other hosts follow. Changes of the files state
 * go out to the device, the terminals and the owner's page. Device and terminals come in as plain
 * functions, because those hosts are built after this one.
 */
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { FILES_CHANNELS } from '../../bridge/files/contract.ts';
import { isFolder } from '../../foundation/paths/file-probes.ts';
import { randomHex } from '../../foundation/text/random-hex.ts';
import type { Platform } from '../../platform/contract.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import { statIdentified } from '../../policy/path-verdict.ts';
import { createApplyPrincipal, type PrincipalChange } from '../folders/apply-principal.ts';
import { createBoundedFolderReads } from '../folders/bounded-folder-read.ts';
import { createConversationFolderStore } from '../folders/conversation-folder-store.ts';
import { createEverGrantedStore, everGrantedWith } from '../folders/ever-granted-store.ts';
import { createFilesHost, type FolderBranches } from '../folders/files-host.ts';
import { createFilesChildSpawner } from '../folders/files-server/files-child.ts';
import { createFilesWindows } from '../folders/files-windows.ts';
import type { PageQuestions, StepGates } from '../folders/folder-flows-contract.ts';
import type { SeparateCopies } from '../folders/separate-copies.ts';
import { createStepGates } from '../folders/step-gates.ts';
import { createFilesPrincipalBinding, principalOfBearer } from '../folders/window-principal-binding.ts';
import { createLog, logWarning } from '../log.ts';
import type { CopySteps } from '../quit/copy-steps.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import { forkHelper } from '../start/fork-helper.ts';

export interface FolderWiringDeps {
  platform: Pick<Platform, 'app' | 'helpers'>;
  senders: Pick<PageSenders, 'pushToOwnedPage'>;
  /**
   * Asked anew when a policy is needed, so a later change counts. It is handed on without its
   * object and must not rely on this.
   */
  policy: { current(): DevicePolicy };
  /** Where the page's token is checked. */
  signIn: { origin: string; fetch: typeof fetch };
  copies: SeparateCopies;
  branches: FolderBranches;
  copySteps: CopySteps;
  questions: Pick<PageQuestions, 'withdrawAll' | 'pageGone'>;
  /** Hosts that are built later: called only once the first window is open. */
  device: { commandRunningIn(root: string): boolean; refresh(): void };
  /**
   * busyIn and dropOwner are handed on as bare functions, so they must not rely on this either.
   */
  terminals: {
    busyIn(root: string): boolean;
    dropOwner(owner: number): void;
    reconcile(owner: number): void;
  };
  /** After the folders followed: tokens, device, mark, user report, terminals. */
  onPrincipalApplied(change: PrincipalChange): void;
}

/** Everything about conversations' folders that other hosts and the folder flows ask. */
export type FolderHub = ReturnType<typeof wireFolders>;

/**
 * The order of the steps matters: the gates, the binding and the windows all take the files host,
 * and the windows also take the binding and dropHint.
 */
export function wireFolders(deps: FolderWiringDeps) {
  const { platform, senders, copies, questions, device, terminals } = deps;
  const inUserData = (name: string) => path.join(platform.app.path('userData'), name);
  const log = createLog();

  const remembered = createConversationFolderStore({ file: inUserData('conversation-folders.json'), log });
  const everGranted = createEverGrantedStore({ file: inUserData('ever-granted.json'), log });

  const files = createFilesHost({
    policy: deps.policy.current,
    // Folders of remembered conversations count as granted before, along with those in
    // ever-granted.json. It is a function, so grants made since the start are included.
    everGrantedBefore: () => everGrantedWith(everGranted, remembered.allGranted()),
    onEverGranted: root => everGranted.add(root),
    branches: deps.branches,
    spawn: createFilesChildSpawner({
      fork: () => forkFilesServer(platform),
      clientVersion: platform.app.version,
      onStderr: line => logWarning('files host: ', line),
    }),
    realpath,
    stat: statIdentified,
    randomId: () => randomHex(16),
    pathToFileUrl: place => pathToFileURL(place).href,
    commandRunningIn: device.commandRunningIn,
    // A conversation in a separate copy is grouped with the folder that the copy was made from.
    onPrimaryFolder: (principal, sessionId, root) =>
      void remembered.record(principal, sessionId, copies.recordAt(principal, root)?.origin ?? root),
    onSessionFolders: (principal, sessionId, folders) =>
      void remembered.rememberGranted(principal, sessionId, folders),
    // The page hears last, when the device and the terminals have already been told of the same
    // change.
    onChange(owner, state) {
      device.refresh();
      terminals.reconcile(owner);
      senders.pushToOwnedPage(owner, FILES_CHANNELS.changed, state);
    },
    log,
  });

  // dropHint is no check before a step, so it is kept out of the gates and goes to the windows
  // below. The remaining reads become part of the gates.
  const { dropHint, ...reads } = createBoundedFolderReads({ platform: platform.app.platform, files });
  const gates: StepGates = {
    ...createStepGates({
      files,
      copySteps: deps.copySteps,
      copies,
      isFolder,
      terminalRunningIn: terminals.busyIn,
      commandRunningIn: device.commandRunningIn,
    }),
    ...reads,
  };

  const binding = createFilesPrincipalBinding({
    current: files.principalOf,
    // The person is taken from the token, checked at the sign-in origin, and not from what the
    // page claims. A page that names one person but sends the token of another stays unbound.
    verify: token => principalOfBearer(deps.signIn, token),
    apply: createApplyPrincipal({ files, copies, questions, onApplied: deps.onPrincipalApplied }),
    log,
  });

  // When a window goes away, its questions, picker hint and terminals go with it, and the device
  // is refreshed. The owner number that ties them together is the id of the page's contents.
  const windows = createFilesWindows({
    files,
    questions,
    binding,
    dropPickerHint: dropHint,
    dropTerminals: terminals.dropOwner,
    onDropped: device.refresh,
  });

  return { files, remembered, gates, binding, windows, copies };
}

/**
 * The server process gets the app's version as an argument, the same one that the spawner gets as
 * clientVersion. Its stderr is piped so that the spawner can pass the lines to the log.
 */
function forkFilesServer(platform: Pick<Platform, 'app' | 'helpers'>) {
  return forkHelper(platform, 'files-server.mjs', {
    args: [platform.app.version],
    serviceName: 'Dovra files',
    stdout: 'pipe',
    stderr: 'pipe',
  });
}
