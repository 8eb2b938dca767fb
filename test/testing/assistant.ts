/*
 * Plays the assistant against the conversation in a window: it reads the device and conversation
 * from the page once, then sends tool calls for them through the local services. The window must
 * therefore show a signed-in person with a conversation when this is called.
 */
import type { LocalServices } from '../../local-services/create-local-services.ts';
import { ROUTES } from '../../local-services/routes.ts';
import type { DesktopObject } from '../../src/bridge/desktop-object.ts';
import { until } from './processes.ts';
import type { Screen } from './screen.ts';

declare const corvantaDesktop: DesktopObject;

/** Backtracks without end on the line that `SLOW_TEXT` is. */
const SLOW_PATTERN = '(a+)+$';
/**
 * The sixty letters match, but the `!` keeps `$` from matching, so the pattern tries one way after
 * another of splitting the letters into groups, about 2^59 of them.
 */
export const SLOW_TEXT = `${'a'.repeat(60)}!`;

export type Assistant = Awaited<ReturnType<typeof createAssistant>>;

/** Dovra at work in the conversation that the window shows. */
export async function createAssistant(services: LocalServices, screen: Screen) {
  // The function runs inside the page, so it can't use variables from this file.
  const place = await screen.look(async () => {
    const { deviceId = '' } = await corvantaDesktop.device.getState();
    const key = Object.keys(localStorage).find(name => name.startsWith('conversations:'));
    const [conversation] = JSON.parse(localStorage.getItem(key!)!);
    return { device: deviceId, sessionId: String(conversation.id) };
  });

  // `of` comes after `place`, so a caller can name another conversation and keep the device.
  const call = (name: string, args: object, of: Partial<typeof place> = {}) =>
    services.calls.call({ ...place, ...of, name, args: { area: 'root', ...args }, seconds: 60 });

  return {
    ...place,
    call,
    read: (file: string, of?: Partial<typeof place>) =>
      call('fs_read_text', { rel_path: file, max_chars: 10_000 }, of),
    search: (pattern: string, seconds = 5) =>
      call('fs_grep', {
        search_path: '',
        pattern,
        after_path: '',
        after_line: 0,
        limits: {
          max_results: 100,
          max_files: 10_000,
          max_file_bytes: 1_000_000,
          line_chars: 200,
          budget_s: 60,
          search_timeout_s: seconds,
        },
      }),

    /** Answers once the computer is at work on it, with what the search will end with. */
    async slowSearch(seconds: number) {
      const taken = () => services.faults.arrived(ROUTES.accept).filter(({ status }) => status === 204);
      // Earlier calls were accepted too, so only a count above this one shows that the new search
      // was taken.
      const before = taken().length;
      // Not awaited, as the answer comes only at the end of the search. `this` requires the method
      // to be called on the assistant itself.
      const answer = this.search(SLOW_PATTERN, seconds);
      await until('the call to be taken', () => taken().length > before);
      // Wrapped in an object, because an async function that returned the promise itself would
      // wait for it.
      return { answer };
    },
  };
}
