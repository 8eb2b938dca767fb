/*
 * Wires up the folder part of the app for tests, over a temporary home folder. A request made with
 * a window's `ask` goes through the recorded platform to the registered handlers, then through the
 * flows and gates to the files host, whose callbacks fill the store of remembered folders. Tests
 * steer it from outside: `busy` for terminals, `control` for the policy and the files server,
 * `pick` for the dialog and a window's `answer` for the person.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { FILES_CHANNELS, type FilesGrantView, type FolderQuestion } from '../../../bridge/files/contract.ts';
import { isFolder } from '../../../foundation/paths/file-probes.ts';
import { randomHex } from '../../../foundation/text/random-hex.ts';
import { createRecordedPlatform } from '../../../platform/testing/recorded-platform.ts';
import type { DevicePolicy } from '../../../policy/device-policy.ts';
import { resolveDesktopOrigins } from '../../../policy/origins.ts';
import { statIdentified } from '../../../policy/path-verdict.ts';
import { createPolicyWatch } from '../../../policy/policy-watch.ts';
import { createDeviceSettings } from '../../device/settings.ts';
import { createCopySteps } from '../../quit/copy-steps.ts';
import { createPageSenders } from '../../requests/page-senders.ts';
import { createNativeDialogs } from '../../window/native-dialogs.ts';
import { createApplyPrincipal } from '../apply-principal.ts';
import { createBoundedFolderReads } from '../bounded-folder-read.ts';
import { createConversationFolderStore } from '../conversation-folder-store.ts';
import { handleFilesRequests } from '../files-handlers.ts';
import { createFilesHost, noFolderBranches } from '../files-host.ts';
import { createFilesWindows } from '../files-windows.ts';
import { createFolderFlows, enforceFolderPolicy } from '../folder-flows.ts';
import { createPageAsks } from '../page-asks.ts';
import { createStepGates } from '../step-gates.ts';
import { createRecordedCopies } from './recorded-copies.ts';

const WORKSPACE = 'https://workspace.example/';

export type FolderApp = ReturnType<typeof createFolderApp>;

/** A folder to live in, for the app's data and a person's folders. */
export function createHome() {
  // Resolved at once, because the system's temporary folder can itself be a link. The code under
  // test resolves folders too, and paths below an unresolved home would not match its results.
  const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'larkpin-folder-flows-')));
  return {
    home,
    folder(name: string): string {
      // Recursive, so nested names work and asking twice for one folder does no harm.
      mkdirSync(path.join(home, name), { recursive: true });
      return path.join(home, name);
    },
    // Without `force`, so it throws if the home folder has already gone.
    remove: () => rmSync(home, { recursive: true }),
  };
}

/**
 * The app as far as conversations' folders go, asked through the page's requests: real stores, queues and questions over
 * real folders. Only the files server, the separate copies and the sign-in server are stand-ins.
 */
export function createFolderApp(home: string, repositories = createRecordedCopies(home)) {
  // Each path the app asks for lands below the home folder, so apps on different homes share no
  // files.
  const inHome = (name: string) => path.join(home, name);
  const desktop = createRecordedPlatform({ path: which => inHome(which) });
  const { platform } = desktop;
  const origins = resolveDesktopOrigins({ desktopTargetUrl: WORKSPACE });
  const senders = createPageSenders({ ...platform, origins });
  const { copies } = repositories;
  /** Folders in which a terminal runs. */
  const busy = new Set<string>();
  // Read at the moment of use, so a test can change either field midway and the next read or
  // change follows it.
  const control = {
    /** What a read of the organization's policy gives; null for a read that fails. */
    policy: {} as DevicePolicy | null,
    /** Runs while the files server takes up a change of the folders. */
    follow: async () => {},
  };

  const remembered = createConversationFolderStore({ file: inHome('conversation-folders.json'), log() {} });
  const policy = createPolicyWatch({
    async read() {
      // A null policy makes the read fail, which is how a test reaches the state where the policy
      // is unread.
      if (!control.policy) throw new Error('unreadable');
      return control.policy;
    },
    // `files` and `flows` are declared further down. The arrow looks them up only when a change
    // arrives, so none may arrive before both are set.
    onChange: () => void enforceFolderPolicy(files, flows),
  });
  const files = createFilesHost({
    policy: policy.current,
    everGrantedBefore: () => ({ roots: [], complete: true }),
    onEverGranted: () => true,
    branches: noFolderBranches,
    // Stands in for the files server's process. It starts nothing and answers a tool call with the
    // folders it may read.
    spawn: async roots => ({
      pid: 1,
      async callTool() {
        // roots() is asked at each call, so the list follows the grants as they are then.
        const listed = roots().map(({ uri }) => new URL(uri).pathname);
        return { content: [{ type: 'text', text: ['Allowed:', ...listed].join('\n') }], isError: false };
      },
      // A test that makes `follow` wait can act while a change of the folders is only half done.
      rootsChanged: () => control.follow(),
      close: async () => {},
      onExit() {},
    }),
    realpath,
    stat: statIdentified,
    randomId: () => randomHex(16),
    pathToFileUrl: place => pathToFileURL(place).href,
    commandRunningIn: () => false,
    // This callback and the next feed the store from which a conversation's folders can later be
    // restored; the host does not wait for either.
    onPrimaryFolder: (principal, sessionId, root) => void remembered.record(principal, sessionId, root),
    onSessionFolders: (principal, sessionId, folders) =>
      void remembered.rememberGranted(principal, sessionId, folders),
    onChange() {},
    log() {},
  });

  const copySteps = createCopySteps();
  // dropHint goes to the windows below, and the remaining functions become part of the gates.
  const { dropHint, ...reads } = createBoundedFolderReads({ platform: platform.app.platform, files });
  // A clock that moves only when the gates wait: thirty seconds of waiting for a terminal pass in
  // 30 turns.
  let now = 0;
  // createStepGates leaves out the bounded read and the picker hint, which `reads` supplies;
  // together they make the complete gates.
  const gates = {
    ...reads,
    ...createStepGates({
      files,
      copySteps,
      copies,
      isFolder,
      terminalRunningIn: root => busy.has(root),
      commandRunningIn: () => false,
      async wait(ms) {
        now += ms;
        await turn();
      },
      now: () => now,
    }),
  };

  const asks = createPageAsks(senders);
  // Called directly with a principal, in place of the sign-in server.
  const signIn = createApplyPrincipal({ files, copies, questions: asks, onApplied() {} });
  const binding = {
    bind: (owner: number, principal: string | null) => signIn(owner, principal),
    forget() {},
  };
  const windows = createFilesWindows({
    files,
    questions: asks,
    binding,
    dropPickerHint: dropHint,
    dropTerminals() {},
    onDropped() {},
  });
  const settings = createDeviceSettings({
    file: inHome('device-settings.json'),
    policy: policy.current,
    log() {},
  });
  const folders = { files, gates, windows, copies, remembered, binding };
  const { flows, ownFolders, questions } = createFolderFlows({
    platform,
    folders,
    asks,
    policy,
    settings,
    bypass: { on: settings.bypass },
    dialogs: createNativeDialogs({
      title: 'Larkpin',
      windows: platform.windows.all,
      dialogs: platform.dialogs,
    }),
    device: { folderRoot: () => null, folderNames: () => [] },
  });
  // Registered last, when the parts that the handlers need exist; a window's `ask` depends on it.
  handleFilesRequests({ senders, folders, questions: asks, flows });

  /** A window with the workspace page, which answers each question with what `answer` says. */
  async function openWindow(principal: string) {
    const window = platform.windows.create({ width: 800, height: 600, bridgeScript: '' });
    const { page } = desktop.recordOf(window);
    // Puts the page at the address from which the origins above were resolved.
    page.commit(WORKSPACE);
    const owner = page.contents.id;
    const ask = (channel: keyof typeof FILES_CHANNELS, ...values: unknown[]) =>
      desktop.ask(page.contents, FILES_CHANNELS[channel], ...values);
    const shown: FolderQuestion[] = [];
    // Dismisses each question unless a test replaces `answer`. It is looked up anew for each
    // question, so a replacement counts from the next one on.
    const person = { answer: async ({ dismiss }: FolderQuestion): Promise<string | null> => dismiss };
    const send = page.contents.send;
    // Wraps the page's send: the message still goes out first, and a folder question is then also
    // shown to the person.
    page.contents.send = (channel, ...values) => {
      send(channel, ...values);
      if (channel !== FILES_CHANNELS.folderQuestion) return;
      const question = values[0] as FolderQuestion;
      shown.push(question);
      // Not awaited, so sending returns before the person has answered. An answer of null sends
      // nothing and leaves the question open.
      void person.answer(question).then(option => option && ask('answerFolderQuestion', question.id, option));
    };
    const listen = () => ask('listenFolderQuestions', true, { endings: true });

    // Listening comes before the sign-in, so that a question raised by it would already find the
    // page listening.
    await listen();
    await signIn(owner, principal);
    // Extends `person` itself and not a copy: setting `answer` on the returned window has to reach
    // the object that the wrapped send reads.
    return Object.assign(person, {
      window,
      page,
      owner,
      ask,
      listen,
      /** What the page was asked and told, by its first line. */
      messages: () => shown.map(({ message }) => message),
      shown,
      // Changes who is signed in to this window, or signs them out with null.
      signIn: (other: string | null) => signIn(owner, other),
      reload() {
        page.contents.reload();
        // The new document has to listen again before questions can reach it.
        return listen();
      },
      // Wishes left out travel as undefined, through the same handler as a request from the page.
      share: (sessionId: string, wishes: { filesOnly?: boolean; separateCopy?: boolean } = {}) =>
        ask(
          'requestGrant',
          sessionId,
          wishes.filesOnly,
          wishes.separateCopy,
        ) as Promise<FilesGrantView | null>,
      /** The conversation's folders, below the home folder. */
      folders: (sessionId: string) =>
        (files.sessionGrants(owner).get(sessionId) ?? []).map(({ root }) => path.relative(home, root)),
    });
  }

  return {
    desktop,
    repositories,
    busy,
    control,
    policy,
    files,
    remembered,
    gates,
    copySteps,
    settings,
    ownFolders,
    questions,
    openWindow,
    // A plain path is chosen each time the dialog opens. A function can keep the dialog open while
    // the test changes something, or choose differently each time.
    pick(choose: string | (() => Promise<string[]>)) {
      desktop.dialogs.choose = typeof choose === 'string' ? async () => [choose] : choose;
    },
  };
}
