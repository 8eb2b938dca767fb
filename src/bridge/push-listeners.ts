import { type PageTransport, sendWithoutWaiting } from './transport.ts';

/** Ends exactly the registration that it came from. */
export type EndListening = () => void;

/** Throws before anything is registered. Page code calls this without types, so they are checked here. */
export function requireFunctions(message: string, ...callbacks: unknown[]): void {
  if (!callbacks.every(callback => typeof callback === 'function')) throw new TypeError(message);
}

/** Hands on each push that the reader can use; a push that reads as null is dropped without a word. */
export function listenToPush<T>(
  transport: PageTransport,
  channel: string,
  read: (payload: unknown) => T | null,
  listener: (value: T) => void,
): EndListening {
  return transport.subscribe(channel, payload => {
    const value = read(payload);
    if (value !== null) listener(value);
  });
}

export interface PageAsks<Question> {
  /** As the page's developer knows the method: "listenFolderQuestions(onQuestion, onClosed)". */
  usage: string;
  askChannel: string;
  closedChannel: string;
  listenChannel: string;
  readQuestion(payload: unknown): Question | null;
  readClosed(payload: unknown): string | null;
  /** The page's registrations, the newest last. */
  registrations: { options?: object | undefined }[];
}

/**
 * Lets the page show questions of the main process. It asks only pages that said they listen, so the
 * registration is told to it, and its end too: whatever waits on this page is then settled.
 */
export function listenToPageAsks<Question>(
  transport: PageTransport,
  asks: PageAsks<Question>,
  onQuestion: (question: Question) => void,
  onClosed: (id: string) => void,
  options?: object,
): EndListening {
  requireFunctions(`${asks.usage} requires two functions`, onQuestion, onClosed);
  const { registrations, listenChannel } = asks;
  const endQuestions = listenToPush(transport, asks.askChannel, asks.readQuestion, onQuestion);
  const endClosed = listenToPush(transport, asks.closedChannel, asks.readClosed, onClosed);
  const own = { options };
  registrations.push(own);
  tellNewest();
  return () => {
    const at = registrations.indexOf(own);
    if (at < 0) return;
    registrations.splice(at, 1);
    endQuestions();
    endClosed();
    sendWithoutWaiting(transport, listenChannel, false);
    // The main process knows only whether the page listens: the end of one must not silence the others.
    tellNewest();
  };

  function tellNewest() {
    const newest = registrations.at(-1);
    if (newest)
      sendWithoutWaiting(transport, listenChannel, ...(newest.options ? [true, newest.options] : []));
  }
}
