/*
 * Builds the object through which a page works with the folders shared with conversations.
 * Arguments typed as unknown are parsed or checked first, so the transport carries the checked
 * values and not the raw ones; answers that hold data pass a coerce function before the page gets
 * them. Input that fails its check ends in null, false, a refusal or a call that sends nothing,
 * depending on the method, while setPrincipal sends null in its place. Besides single requests,
 * the page can listen for changed states and for folder questions, and both return an
 * EndListening.
 */
import { membersOf } from '../plain-data.ts';
import { parsePrincipal } from '../principal-key.ts';
import {
  type EndListening,
  listenToPageAsks,
  listenToPush,
  type PageAsks,
  requireFunctions,
} from '../push-listeners.ts';
import { type PageTransport, requestOrNothing } from '../transport.ts';
import {
  coerceCallResult,
  coerceConversationFolders,
  coerceFilesState,
  coerceFolderQuestion,
  coerceFolderQuestionsListenOptions,
  coerceGrant,
} from './answers.ts';
import {
  type ConversationFolders,
  FILES_CHANNELS,
  type FilesCallResult,
  type FilesGrantView,
  type FilesState,
  type FolderQuestion,
  isFolderOptionId,
  parseAccessToken,
  parseAskId,
  parseGrantId,
  parseSessionId,
  refusal,
} from './contract.ts';
import { rebuildCallRequest, rebuildOpenRequest } from './requests.ts';

/** `files` of the page's object: the folders shared with conversations. */
export function createFilesGroup(transport: PageTransport) {
  // Made once for the group and not once for each call, so that all calls of listenFolderQuestions
  // hand the same registrations array to listenToPageAsks.
  const folderQuestions: PageAsks<FolderQuestion> = {
    usage: 'listenFolderQuestions(onQuestion, onClosed)',
    askChannel: FILES_CHANNELS.folderQuestion,
    closedChannel: FILES_CHANNELS.folderQuestionClosed,
    listenChannel: FILES_CHANNELS.listenFolderQuestions,
    readQuestion: coerceFolderQuestion,
    readClosed: parseAskId,
    registrations: [],
  };

  return {
    /** The main process makes a separate copy of a repository when `requestGrant` asks for one. */
    separateCopies: true as const,

    async getGrants(): Promise<FilesState> {
      return coerceFilesState(await transport.request(FILES_CHANNELS.getGrants));
    },

    async requestGrant(rawSessionId: unknown, options?: unknown): Promise<FilesGrantView | null> {
      const sessionId = parseSessionId(rawSessionId);
      if (sessionId === null) return null;
      // Both flags are opt-in and need a literal true: { filesOnly: 1 } is sent as false, and so
      // are both flags when membersOf yields nothing.
      const { filesOnly, separateCopy } = membersOf(options, 'filesOnly', 'separateCopy') ?? {};
      return coerceGrant(
        await transport.request(
          FILES_CHANNELS.requestGrant,
          sessionId,
          filesOnly === true,
          separateCopy === true,
        ),
      );
    },

    async copyGrant(rawFrom: unknown, rawTo: unknown): Promise<FilesGrantView | null> {
      const from = parseSessionId(rawFrom);
      const to = parseSessionId(rawTo);
      // One bad id is enough to stop the copy, and nothing is sent.
      if (from === null || to === null) return null;
      return coerceGrant(await transport.request(FILES_CHANNELS.copyGrant, from, to));
    },

    async restoreFolders(rawSessionId: unknown): Promise<boolean> {
      const sessionId = parseSessionId(rawSessionId);
      // Any answer but a literal true counts as not restored, as does an id that does not parse,
      // for which no request goes out.
      return (
        sessionId !== null && (await transport.request(FILES_CHANNELS.restoreFolders, sessionId)) === true
      );
    },

    async conversationFolders(): Promise<ConversationFolders> {
      return coerceConversationFolders(await requestOrNothing(transport, FILES_CHANNELS.conversationFolders));
    },

    /** Null ends every conversation. */
    async endConversation(rawSessionId: unknown): Promise<void> {
      const sessionId = parseSessionId(rawSessionId);
      // A null sessionId alone is ambiguous, since a malformed id parses to null too. The raw
      // value decides: null itself is sent on, while undefined or a bad string sends nothing and
      // so cannot end every conversation by mistake.
      if (sessionId !== null || rawSessionId === null)
        await transport.request(FILES_CHANNELS.endConversation, sessionId);
    },

    async revokeGrant(rawGrantId: unknown): Promise<void> {
      const grantId = parseGrantId(rawGrantId);
      // A malformed id resolves just like a sent one, so the caller learns nothing of the
      // difference.
      if (grantId !== null) await transport.request(FILES_CHANNELS.revokeGrant, grantId);
    },

    async call(sessionId: unknown, grantId: unknown, name: unknown, args: unknown): Promise<FilesCallResult> {
      const request = rebuildCallRequest(sessionId, grantId, name, args);
      // A refusal is told from a request by its `ok` member. FilesCallRequest must therefore never
      // gain a field of that name, or valid calls would be returned here unsent.
      if ('ok' in request) return request;
      return coerceCallResult(await requestOrNothing(transport, FILES_CHANNELS.call, request));
    },

    async answerFolderQuestion(rawId: unknown, optionId: unknown): Promise<void> {
      const id = parseAskId(rawId);
      // Both halves must hold; an unknown option is dropped here and leaves the question
      // unanswered.
      if (id !== null && isFolderOptionId(optionId))
        await transport.request(FILES_CHANNELS.answerFolderQuestion, id, optionId);
    },

    async openInDefaultApp(sessionId: unknown, path: unknown): Promise<FilesCallResult> {
      const request = rebuildOpenRequest(sessionId, path);
      if (!request) return refusal('INVALID_ARGUMENTS', 'That file cannot be opened here.');
      // The await stays inside the try so that a rejected request becomes a refusal. The page then
      // has one result type to handle and no exception from a failed request.
      try {
        return coerceCallResult(
          await transport.request(FILES_CHANNELS.openInDefaultApp, request.sessionId, request.path),
        );
      } catch {
        return refusal('HOST_UNAVAILABLE', 'The desktop app did not answer. Try again.');
      }
    },

    /** A malformed key signs the window out; a token never goes without a key. */
    async setPrincipal(rawPrincipal: unknown, accessToken: unknown): Promise<void> {
      const principal = parsePrincipal(rawPrincipal);
      // The token is not even parsed when the key is bad. The request still goes out, as (null,
      // null), because skipping it would leave the sign-out unsent.
      const token = principal === null ? null : parseAccessToken(accessToken);
      await transport.request(FILES_CHANNELS.setPrincipal, principal, token);
    },

    subscribe(listener: (state: FilesState) => void): EndListening {
      requireFunctions('subscribe(listener) requires a function', listener);
      // Pushed states pass the same coerceFilesState as the answer of getGrants, so a page can
      // treat both alike.
      return listenToPush(transport, FILES_CHANNELS.changed, coerceFilesState, listener);
    },

    listenFolderQuestions(
      onQuestion: (question: FolderQuestion) => void,
      onClosed: (id: string) => void,
      options?: unknown,
    ): EndListening {
      const asked = coerceFolderQuestionsListenOptions(options);
      return listenToPageAsks(transport, folderQuestions, onQuestion, onClosed, asked);
    },
  };
}
