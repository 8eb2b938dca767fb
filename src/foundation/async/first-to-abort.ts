/**
 * Aborts with the first of the signals, for their reason. Node keeps what `AbortSignal.any` made for ever once somebody
 * listens to it and none of the signals fires: too much for something that is made for every request. Each signal keeps
 * a listener here, so none of them may outlive many requests.
 */
export function firstToAbort(...signals: AbortSignal[]): AbortSignal {
  const first = new AbortController();
  for (const signal of signals) {
    if (signal.aborted) first.abort(signal.reason);
    else signal.addEventListener('abort', () => first.abort(signal.reason), { once: true });
  }
  return first.signal;
}
