/*
 * Starts the page: it looks for the desktop app's object, resumes the session and then shows
 * either a notice or the workspace. The workspace object made here is the state that all panels
 * share, and they learn of changes through its watched values. Events of the app flow into those
 * values, and the panels draw from them. The order in opening matters: listeners and panels come
 * before the device connects, and the grants are asked for after that attempt, whether it worked
 * or not.
 */
import type { DesktopObject } from '../../src/bridge/desktop-object.ts';
import type { DeviceState } from '../../src/bridge/device/contract.ts';
import type { FilesGrantView } from '../../src/bridge/files/contract.ts';
import { createAssistantPanel } from './assistant-panel.ts';
import { createConversations } from './conversations.ts';
import { createDevicePanel } from './device-panel.ts';
import { actionButton, el, fill } from './dom.ts';
import { createFoldersPanel } from './folders-panel.ts';
import { createQuestions } from './questions.ts';
import { resumeSession, type Session, signIn } from './session.ts';
import { createSettingsPanel } from './settings-panel.ts';
import { createSidebar, type View } from './sidebar.ts';
import { createTerminalPanel } from './terminal-panel.ts';
import { fillTitleBar } from './title-bar.ts';
import { type Answer, createTranscript } from './transcript.ts';
import { watched } from './watched.ts';
import { followOpenedConversations, type Workspace } from './workspace.ts';

/**
 * The page has to contain both elements, as nothing below checks for them.
 */
const header = document.querySelector('header')!;
const main = document.querySelector('main')!;

/**
 * Absent in an ordinary browser, which then gets only the notice.
 */
const { corvantaDesktop: desktop } = globalThis as { corvantaDesktop?: DesktopObject };
if (desktop) void start(desktop);
else {
  showNotice(
    'Open Vell in the Larkpin app',
    'This page works with the folders and commands of your own computer. An ordinary browser has no way to them.',
  );
}

async function start(desktop: DesktopObject): Promise<void> {
  // A failure while resuming counts as not being signed in, so the person gets the sign-in button
  // instead of an empty page.
  const session = await resumeSession().catch(() => null);
  if (session) return openWorkspace(desktop, session);
  const button = actionButton('Sign in', signIn, { class: 'primary' });
  showNotice('Welcome to Vell', 'Work with Dovra on the files of this computer.', button);
  // Tells the app that nobody is signed in. The notice is already up by then, so it does not wait
  // for the app.
  await desktop.files.setPrincipal(null, null);
}

/**
 * Replaces whatever the main element holds, its class included.
 */
function showNotice(title: string, text: string, ...actions: HTMLElement[]): void {
  main.className = 'notice';
  fill(main, el('h1', {}, title), el('p', {}, text), actions);
}

async function openWorkspace(desktop: DesktopObject, session: Session): Promise<void> {
  const { principal, identity } = session.person;
  const conversations = createConversations(principal);
  const view = watched<View>('conversation');
  const workspace: Workspace = {
    desktop,
    session,
    conversations,
    grants: watched<FilesGrantView[]>([]),
    rememberedFolders: watched({}),
    withoutEarlierFolders: watched<string[]>([]),
    device: watched<DeviceState>({ status: 'off' }),
    introduced: Promise.resolve(),
    async connectDevice() {
      // The app checks the person with the sign-in service: without an answer there, it has to be told again.
      workspace.introduced = session
        .accessToken()
        .then(token => desktop.files.setPrincipal(principal, token));
      // The app must know the person before the device connects. When this fails, no connection is
      // tried, and the error goes to the caller.
      await workspace.introduced;
      workspace.device.set(await desktop.device.connect(identity));
    },
  };
  const transcript = createTranscript({
    async send(call, signal) {
      // Looked up for each call, since connecting again may change the device.
      const { deviceId } = workspace.device.get();
      if (!deviceId) throw new Error('This computer is not connected, so nothing was sent.');
      return (await session.api('POST', `/v1/devices/${deviceId}/calls`, call, signal)) as Answer;
    },
  });

  // Listeners first: the app asks and tells as soon as it knows who is here.
  const questions = createQuestions(workspace);
  desktop.files.subscribe(({ grants }) => showGrants(grants));
  desktop.device.subscribe(workspace.device.set);
  desktop.notifications.onOpen(id => conversations.select(id));
  showViews();
  // Not awaited yet. It runs at once up to its first wait, so the promise of the introduction is
  // already the new one when the next line starts following conversations.
  const connected = workspace.connectDevice();
  followOpenedConversations(workspace);
  // A failed connection becomes a state that the panels can show, and the page goes on with its
  // folders.
  await connected.catch(error => {
    workspace.device.set({ status: 'unavailable', reason: error.message });
  });
  showGrants((await desktop.files.getGrants()).grants);

  // Both the app's events and the first request come through here, so the remembered folders are
  // asked for anew with each set of grants. They arrive a little later than the grants.
  function showGrants(grants: FilesGrantView[]): void {
    workspace.grants.set(grants);
    void desktop.files.conversationFolders().then(workspace.rememberedFolders.set);
  }

  function showViews(): void {
    // Typed by view, so a view that is added without an element here does not compile.
    const views: Record<View, HTMLElement> = {
      conversation: createAssistantPanel(workspace, transcript),
      terminal: createTerminalPanel(workspace),
      computer: createDevicePanel(workspace),
      settings: createSettingsPanel(workspace),
    };
    const folders = createFoldersPanel(workspace, view);
    main.className = 'workspace';
    fill(
      main,
      createSidebar(workspace, view),
      el('div', { class: 'views' }, Object.values(views), questions),
      folders,
    );
    fillTitleBar(header, workspace, view);
    view.follow(shown => {
      // All views are built once and stay in the document. Switching only hides them, so a shell
      // or a half-written text is still there on return.
      for (const [name, element] of Object.entries(views)) element.hidden = name !== shown;
      folders.hidden = shown === 'computer' || shown === 'settings';
    });
  }
}
