/*
 * Connects the page's folder channels to the host, the flows and the questions. Arguments arrive
 * as raw values: each handler parses or coerces what it needs, finds the window's owner id and
 * hands over to the part that does the work. The second argument of `handleOwned` is the neutral
 * answer for a refused sender, so it has the shape that the channel's normal answer has.
 */
import { coerceFolderQuestionsListenOptions } from '../../bridge/files/answers.ts';
import {
  FILES_CHANNELS,
  type FilesState,
  parseAccessToken,
  parseAskId,
  parseGrantId,
  parseSessionId,
  refusal,
} from '../../bridge/files/contract.ts';
import { rebuildCallRequest, rebuildOpenRequest } from '../../bridge/files/requests.ts';
import { membersOf } from '../../bridge/plain-data.ts';
import { parsePrincipal } from '../../bridge/principal-key.ts';
import type { SenderFrame } from '../../platform/contract.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import type { ConversationFolderStore } from './conversation-folder-store.ts';
import type { FilesHost } from './files-host-contract.ts';
import type { PageRegistrations } from './files-windows.ts';
import type { FilesWindows, FolderFlows, PageQuestions } from './folder-flows-contract.ts';
import type { FilesPrincipalBinding } from './window-principal-binding.ts';

const NO_STATE: FilesState = { ready: false, grants: [] };
const NOT_HERE = refusal('HOST_UNAVAILABLE', 'Not available here.');
const NOT_OPENED = refusal('INVALID_ARGUMENTS', 'That file cannot be opened here. Nothing was opened.');

export interface FilesHandlersDeps {
  senders: Pick<PageSenders, 'handleOwned'>;
  folders: {
    files: Pick<FilesHost, 'getState' | 'principalOf' | 'call'>;
    windows: Pick<FilesWindows, 'trackFilesOwner'> & PageRegistrations;
    binding: Pick<FilesPrincipalBinding, 'bind'>;
    remembered: Pick<ConversationFolderStore, 'folders'>;
  };
  questions: Pick<PageQuestions, 'listen' | 'answer'>;
  flows: FolderFlows;
}

/**
 * Answers the page's requests about folders. What its guard refuses gets the same neutral answer as a page that is
 * not ours, and does not register the window.
 */
export function handleFilesRequests({
  senders: { handleOwned },
  folders: { files, windows, binding, remembered },
  questions,
  flows,
}: FilesHandlersDeps): void {
  // Asking for the owner id also registers the window. Handlers that parse an id first therefore
  // return on a bad one before they call this.
  const { trackFilesOwner: ownerOf } = windows;

  handleOwned(FILES_CHANNELS.getGrants, NO_STATE, ({ sender }) => files.getState(ownerOf(sender)));

  handleOwned(FILES_CHANNELS.requestGrant, null, ({ sender }, rawSessionId, filesOnly, separateCopy) => {
    const sessionId = parseSessionId(rawSessionId);
    if (sessionId === null) return null;
    // Only a real `true` counts, so 1 or "true" means false. Files-only wins over a separate copy:
    // when both are asked for, `separateCopy` becomes false.
    return flows.requestGrant(ownerOf(sender), sessionId, {
      filesOnly: filesOnly === true,
      separateCopy: separateCopy === true && filesOnly !== true,
    });
  });

  handleOwned(FILES_CHANNELS.copyGrant, null, ({ sender }, rawFrom, rawTo) => {
    const [from, to] = [parseSessionId(rawFrom), parseSessionId(rawTo)];
    // A conversation cannot continue itself, so equal ids are turned away along with malformed
    // ones.
    return from === null || to === null || from === to ? null : flows.copyGrant(ownerOf(sender), from, to);
  });

  handleOwned(FILES_CHANNELS.restoreFolders, false, ({ sender }, rawSessionId) => {
    const sessionId = parseSessionId(rawSessionId);
    return sessionId === null ? false : flows.restoreFolders(ownerOf(sender), sessionId);
  });

  handleOwned(FILES_CHANNELS.revokeGrant, undefined, ({ sender }, rawGrantId) => {
    const grantId = parseGrantId(rawGrantId);
    return grantId === null ? undefined : flows.revokeGrant(ownerOf(sender), grantId);
  });

  handleOwned(FILES_CHANNELS.endConversation, undefined, ({ sender }, rawSessionId) => {
    const sessionId = parseSessionId(rawSessionId);
    // Null from the page means all conversations, but a malformed id also parses to null. Without
    // the look at the raw value, a broken id would end every conversation of the person.
    if (sessionId === null && rawSessionId !== null) return undefined;
    return flows.endConversation(ownerOf(sender), sessionId);
  });

  handleOwned(FILES_CHANNELS.setPrincipal, undefined, ({ sender }, principal, token) =>
    binding.bind(ownerOf(sender), parsePrincipal(principal), parseAccessToken(token)),
  );

  handleOwned(FILES_CHANNELS.call, NOT_HERE, ({ sender }, rawRequest) => {
    // A request that is no plain object leaves all four values undefined, and `rebuildCallRequest`
    // then judges them like any other input.
    const { sessionId, grantId, name, args } =
      membersOf(rawRequest, 'sessionId', 'grantId', 'name', 'args') ?? {};
    const request = rebuildCallRequest(sessionId, grantId, name, args);
    // A rebuilt request has no `ok` member, a refusal has one; the refusal goes back to the page
    // as it is.
    return 'ok' in request ? request : files.call(ownerOf(sender), request);
  });

  handleOwned(FILES_CHANNELS.openInDefaultApp, NOT_HERE, ({ sender, senderFrame }, rawSessionId, rawPath) => {
    const request = rebuildOpenRequest(rawSessionId, rawPath);
    if (request === null) return NOT_OPENED;
    // Passed as a function, so the flow can ask at the moment it needs to know whether the asking
    // frame is still there, and not just at the start.
    return flows.openInDefaultApp(ownerOf(sender), request, () => isLive(senderFrame));
  });

  handleOwned(FILES_CHANNELS.listenFolderQuestions, undefined, ({ sender }, listening, options) => {
    const owner = ownerOf(sender);
    // Anything but an explicit false means listening, also a missing argument.
    const isListening = listening !== false;
    // A page that stops listening, or whose options come to nothing, is registered with an empty
    // object, so the call is made in every case.
    windows.register(owner, (isListening && coerceFolderQuestionsListenOptions(options)) || {});
    questions.listen(owner, isListening);
  });

  handleOwned(FILES_CHANNELS.answerFolderQuestion, undefined, ({ sender }, rawId, option) => {
    const id = parseAskId(rawId);
    // A malformed id is dropped without an answer. The option goes on unparsed, so judging it is
    // left to `questions.answer`.
    if (id !== null) questions.answer(ownerOf(sender), id, option);
  });

  handleOwned(FILES_CHANNELS.conversationFolders, {}, ({ sender }) => {
    const principal = files.principalOf(ownerOf(sender));
    // Without a signed-in person there is nobody to look folders up for, and the page gets the
    // same empty object as a refused sender.
    return principal === null ? {} : remembered.folders(principal);
  });
}

function isLive(frame: SenderFrame | null): boolean {
  // A missing frame counts as gone, and so does one that is detached but not yet destroyed.
  return frame !== null && !frame.detached && !frame.isDestroyed();
}
