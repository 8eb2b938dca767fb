import { watched } from './watched.ts';

/** One call of the assistant, and what became of it. */
export interface Exchange {
  id: number;
  conversationId: string;
  /** The operation. */
  name: string;
  args: Record<string, unknown>;
  cancel(): void;
  /** Missing while the call is on its way. */
  answer?: Answer;
}

export type Answer =
  | { outcome: 'answered'; envelope: Record<string, unknown>; ms: number }
  | { outcome: 'expired' | 'cancelled' | 'lost'; ms: number }
  /** The service itself did not take the call. */
  | { outcome: 'failed'; reason: string };

export interface TranscriptDeps {
  /** Sends the call through the service, to this computer. */
  send(
    call: { sessionId: string; name: string; args: Record<string, unknown> },
    signal: AbortSignal,
  ): Promise<Answer>;
}

/** What was asked and answered in all conversations, since the page opened. */
export function createTranscript({ send }: TranscriptDeps) {
  const exchanges = watched<Exchange[]>([]);
  let last = 0;

  async function ask(conversationId: string, name: string, args: Record<string, unknown>): Promise<Answer> {
    const stop = new AbortController();
    last += 1;
    const exchange: Exchange = { id: last, conversationId, name, args, cancel: () => stop.abort() };
    exchanges.set([...exchanges.get(), exchange]);
    const answer = await send({ sessionId: conversationId, name, args }, stop.signal).catch(
      (error): Answer =>
        stop.signal.aborted
          ? { outcome: 'cancelled', ms: 0 }
          : { outcome: 'failed', reason: error instanceof Error ? error.message : String(error) },
    );
    exchanges.set(exchanges.get().map(one => (one === exchange ? { ...exchange, answer } : one)));
    return answer;
  }

  return { exchanges, ask };
}

export type Transcript = ReturnType<typeof createTranscript>;
