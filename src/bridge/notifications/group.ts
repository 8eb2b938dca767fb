/*
 * Builds the object through which a page sends and hears notification, ask, dictation and mark
 * messages over one transport. Records going out pass a guard first, and what is sent is the
 * guard's rebuilt copy, never the page's own object. Pushes coming in are rebuilt in the same way
 * before a listener sees them, and one that cannot be rebuilt is dropped. Each method that takes a
 * listener checks it before subscribing and returns the function that ends that registration. Only
 * `onAsk` joins a subscription to a request, so it keeps a flag for an answer that comes after the
 * end.
 */
import {
  type AskedFile,
  type DictateCommand,
  dictateCommandFrom,
  dictationUpdateFrom,
  followUpFrom,
  markAskFrom,
  markAskStartedFrom,
} from '../floating-mark/asks.ts';
import { markChatsPublicationFrom } from '../floating-mark/contract.ts';
import { membersOf } from '../plain-data.ts';
import { type EndListening, listenToPush, requireFunctions } from '../push-listeners.ts';
import { type PageTransport, requestOrNothing, sendWithoutWaiting } from '../transport.ts';
import {
  ASK_STARTED_CHANNEL,
  attentionRequestFrom,
  type ConversationAttention,
  dovraAttentionFrom,
  NOTIFICATION_CHANNELS,
  openedOriginFrom,
  openedPrincipalFrom,
  openedSessionFrom,
} from './contract.ts';

/** `notifications` of the page's object. */
export function createNotificationsGroup(transport: PageTransport) {
  /** Sends what a guard made of the page's values, or nothing when it made nothing. */
  function report(channel: string, rebuilt: object | null): void {
    if (rebuilt) sendWithoutWaiting(transport, channel, rebuilt);
  }

  return {
    async show(rawRequest: unknown): Promise<boolean> {
      const request = attentionRequestFrom(rawRequest);
      // A refused request gives false without being sent. An answer other than true itself, such
      // as 'yes', counts as false too.
      return (
        request !== null && (await requestOrNothing(transport, NOTIFICATION_CHANNELS.show, request)) === true
      );
    },

    onOpen(
      listener: (sessionId: string, origin: 'dovra' | 'page', principal: string | null) => void,
    ): EndListening {
      requireFunctions('onOpen(listener) requires a function', listener);
      return transport.subscribe(NOTIFICATION_CHANNELS.opened, opened => {
        const sessionId = openedSessionFrom(opened);
        // Without a session id the whole push is dropped; the principal may be null and the
        // listener is still called.
        if (sessionId !== null) listener(sessionId, openedOriginFrom(opened), openedPrincipalFrom(opened));
      });
    },

    setWorking(working: unknown): void {
      // Only true itself counts as working: the text 'true' is sent as false.
      sendWithoutWaiting(transport, NOTIFICATION_CHANNELS.working, working === true);
    },

    /** Also hears the one ask that was typed before any page listened. */
    onAsk(
      listener: (prompt: string, files: AskedFile[], askId: number | undefined) => void,
      options?: unknown,
    ): EndListening {
      requireFunctions('onAsk(listener) requires a function', listener);
      // Shared by the returned end function and the answer below, which may arrive after the end.
      let listening = true;
      function hear(value: unknown): void {
        const ask = markAskFrom(value);
        if (ask) listener(ask.prompt, ask.files, ask.askId);
      }
      // Subscribed before the request goes out, so an ask pushed while the answer is on its way is
      // heard as well.
      const endPushes = transport.subscribe(NOTIFICATION_CHANNELS.ask, hear);
      const acknowledges = membersOf(options, 'acknowledgesStart')?.acknowledgesStart === true;
      // Without `acknowledgesStart: true` the argument is left out altogether rather than sent as
      // false. The request is not awaited, so the caller gets its end function at once.
      void requestOrNothing(
        transport,
        NOTIFICATION_CHANNELS.pendingAsk,
        ...(acknowledges ? [true] : []),
      ).then(waiting => {
        if (listening) hear(waiting);
        // Only this registration was given it, so the person gets their words back.
        else report(NOTIFICATION_CHANNELS.askFailed, markAskFrom(waiting));
      });
      return () => {
        // Ending the subscription stops pushes only; this flag is what turns an answer still under
        // way into an `askFailed` report.
        listening = false;
        endPushes();
      };
    },

    askStarted(askId: unknown, sessionId: unknown): void {
      report(ASK_STARTED_CHANNEL, markAskStartedFrom({ askId, sessionId }));
    },

    askFailed(prompt: unknown, files: unknown, askId?: unknown): void {
      report(NOTIFICATION_CHANNELS.askFailed, markAskFrom({ prompt, files, askId }));
    },

    onDictate(listener: (command: DictateCommand) => void): EndListening {
      requireFunctions('onDictate(listener) requires a function', listener);
      return listenToPush(transport, NOTIFICATION_CHANNELS.dictate, dictateCommandFrom, listener);
    },

    dictation(update: unknown): void {
      report(NOTIFICATION_CHANNELS.dictation, dictationUpdateFrom(update));
    },

    markChats(chats: unknown, principal: unknown, openId?: unknown): void {
      report(NOTIFICATION_CHANNELS.markChats, markChatsPublicationFrom({ chats, principal, openId }));
    },

    onStopChat(listener: (sessionId: string) => void): EndListening {
      requireFunctions('onStopChat(listener) requires a function', listener);
      return listenToPush(transport, NOTIFICATION_CHANNELS.stopChat, openedSessionFrom, listener);
    },

    onMarked(listener: (request: ConversationAttention, principal: string | null) => void): EndListening {
      requireFunctions('onMarked(listener) requires a function', listener);
      // Subscribes directly because the listener takes two values, and the principal is read from
      // the push itself, not from the rebuilt request.
      return transport.subscribe(NOTIFICATION_CHANNELS.marked, marked => {
        const request = dovraAttentionFrom(marked);
        if (request) listener(request, openedPrincipalFrom(marked));
      });
    },

    onFollowUp(listener: (sessionId: string, prompt: string) => void): EndListening {
      requireFunctions('onFollowUp(listener) requires a function', listener);
      return listenToPush(transport, NOTIFICATION_CHANNELS.followUp, followUpFrom, followUp =>
        listener(followUp.sessionId, followUp.prompt),
      );
    },

    followUpFailed(sessionId: unknown, prompt: unknown): void {
      // The guard that `onFollowUp` reads with also checks this direction, so an empty prompt
      // sends nothing.
      report(NOTIFICATION_CHANNELS.followUpFailed, followUpFrom({ sessionId, prompt }));
    },
  };
}
