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
  const endQuestions = listenToPush(transport, asks.askChannel, asks.readQuestion, onQuestion);
  const endClosed = listenToPush(transport, asks.closedChannel, asks.readClosed, onClosed);
  sendWithoutWaiting(transport, asks.listenChannel, ...(options ? [true, options] : []));
  let live = true;
  return () => {
    // A second end must not silence a registration that the page made since.
    if (!live) return;
    live = false;
    endQuestions();
    endClosed();
    sendWithoutWaiting(transport, asks.listenChannel, false);
  };
}
