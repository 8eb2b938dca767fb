/*
 * Checks the notification guards on their own, then the whole group over a recorded transport.
 * That transport answers requests from a prepared table, notes what was sent, and lets a test push
 * a payload to the subscribed listeners. The tests compare complete lists of sent and heard
 * values, so an extra message fails them just as a missing one does.
 */
import { describe, expect, test, vi } from 'vitest';
import { recordedTransport } from '../testing/recorded-transport.ts';
import {
  attentionRequestFrom,
  attentionText,
  dovraAttentionFrom,
  NOTIFICATION_CHANNELS,
} from './contract.ts';
import { createNotificationsGroup } from './group.ts';

const { ask, pendingAsk, opened, marked, followUp, dictate, stopChat, show } = NOTIFICATION_CHANNELS;

describe('an attention request', () => {
  // Each row gives a name, the page's value and the expected request. An unknown kind refuses
  // everything, while a bad title or session id only loses that member. The long title ends as 79
  // letters and an ellipsis, 80 units in all. The title with the joiner is 75 + 1 + 4 = 80 units
  // as given, yet neither the joiner nor a piece of its escape may remain.
  test.each<[string, unknown, unknown]>([
    [
      'the person is needed whatever the cause',
      { kind: 'needs-you', cause: 'computer-offline' },
      { kind: 'needs-you' },
    ],
    ['an unknown kind', { kind: 'done' }, null],
    ['a kind that every object has', { kind: 'constructor' }, null],
    [
      'a long title',
      { kind: 'failed', title: 'x'.repeat(100) },
      { kind: 'failed', title: `${'x'.repeat(79)}…` },
    ],
    ['a blank title', { kind: 'failed', title: '  ' }, { kind: 'failed' }],
    [
      'a cut through an escape',
      { kind: 'failed', title: `${'x'.repeat(75)}\u200dmore` },
      { kind: 'failed', title: `${'x'.repeat(75)}…` },
    ],
    ['a conversation that is none', { kind: 'finished', sessionId: 'a b', extra: 1 }, { kind: 'finished' }],
  ])('%s', (_, given, request) => {
    expect(attentionRequestFrom(given)).toEqual(request);
  });

  test('the assistant must name its conversation', () => {
    // A page's request may lack a session id, as the rows above show; here its absence refuses the
    // request.
    expect(dovraAttentionFrom({ kind: 'finished' })).toBeNull();
    expect(dovraAttentionFrom({ kind: 'finished', sessionId: 's' })).toEqual({
      kind: 'finished',
      sessionId: 's',
    });
  });

  test('its words', () => {
    expect(attentionText({ kind: 'needs-you', title: 'Taxes' }, 'Dovra')).toEqual({
      title: 'Waiting for you',
      body: 'Taxes',
    });
    // With no title given, the body opens with the name passed as second argument, and the cause
    // picks the words.
    expect(attentionText({ kind: 'failed', cause: 'computer-offline' }, 'Dovra')).toEqual({
      title: 'Your computer is offline',
      body: 'Dovra: open the Dovra desktop app on it or wake it, then try again.',
    });
  });
});

describe('what the page sends', () => {
  test('only what its guard rebuilt, and nothing when the guard refused', async () => {
    // The answer 'yes' is truthy but not true, so `show` must give false even for a request that
    // was sent.
    const { transport, sent } = recordedTransport({ [show]: 'yes' });
    const group = createNotificationsGroup(transport);
    // Five calls that their guards refuse: an unknown kind, ask id 0, a blank prompt, an unknown
    // state and an empty prompt.
    expect(await group.show({ kind: 'done' })).toBe(false);
    group.askStarted(0, 's');
    group.askFailed('  ', []);
    group.dictation({ state: 'paused' });
    group.followUpFailed('s', '');
    expect(sent).toEqual([]);

    expect(await group.show({ kind: 'finished', extra: 1 })).toBe(false);
    group.setWorking('true');
    group.askStarted(4, 's');
    // The prompt is trimmed, and files that are no list become an empty list. The unusable ask id
    // is left out without refusing the ask.
    group.askFailed(' do it ', 'none', 'x');
    group.markChats(null, 'not valid!');
    group.followUpFailed('s', 'again');
    expect(sent).toEqual([
      [show, { kind: 'finished' }],
      [NOTIFICATION_CHANNELS.working, false],
      ['corvanta:notification:ask-started', { askId: 4, sessionId: 's' }],
      [NOTIFICATION_CHANNELS.askFailed, { prompt: 'do it', files: [] }],
      [NOTIFICATION_CHANNELS.markChats, { chats: [], principal: null }],
      [NOTIFICATION_CHANNELS.followUpFailed, { sessionId: 's', prompt: 'again' }],
    ]);
  });
});

describe('what the page hears', () => {
  test('each push reaches its listener rebuilt, or not at all', () => {
    const { transport, push, listening } = recordedTransport();
    const group = createNotificationsGroup(transport);
    const heard: unknown[][] = [];
    const listener = (...values: unknown[]) => heard.push(values);
    const ends = [
      group.onOpen(listener),
      group.onMarked(listener),
      group.onFollowUp(listener),
      group.onDictate(listener),
      group.onStopChat(listener),
    ];
    for (const channel of [opened, marked, followUp, dictate, stopChat]) {
      // One payload serves all five channels: the session id spoils it for four of them, and the
      // unknown command for dictation.
      push(channel, { sessionId: 'not valid!', kind: 'finished', prompt: 'p', command: 'pause' });
    }
    expect(heard).toEqual([]);
    // An origin other than 'dovra' is heard as 'page', and a missing principal as null.
    push(opened, { sessionId: 's', origin: 'other' });
    push(opened, { sessionId: 's', origin: 'dovra', principal: '1:2:3' });
    push(marked, { sessionId: 's', kind: 'finished', principal: '1:2:3' });
    push(followUp, { sessionId: 's', prompt: ' p ' });
    push(dictate, { command: 'stop' });
    push(stopChat, { sessionId: 's' });
    expect(heard).toEqual([
      ['s', 'page', null],
      ['s', 'dovra', '1:2:3'],
      [{ sessionId: 's', kind: 'finished' }, '1:2:3'],
      ['s', 'p'],
      ['stop'],
      ['s'],
    ]);
    for (const end of ends) end();
    expect(listening()).toEqual([]);
  });

  test('an ask typed before the page listened arrives once, and goes back after the end', async () => {
    const waiting = { prompt: 'hello', files: [], askId: 3 };
    const { transport, sent, push } = recordedTransport({ [pendingAsk]: waiting });
    const group = createNotificationsGroup(transport);
    const listener = vi.fn();
    const late = vi.fn();
    const end = group.onAsk(listener, { acknowledgesStart: true });
    // The trailing call ends this registration at once, before its request can be answered. Since
    // 'yes' is not true, that request carries no argument.
    group.onAsk(late, { acknowledgesStart: 'yes' })();
    // Waits for both requests and for the report that the ended registration sends back once its
    // answer arrives.
    await vi.waitFor(() => expect(sent).toHaveLength(3));
    push(ask, { prompt: ' ' });
    push(ask, { prompt: 'next' });
    end();
    push(ask, { prompt: 'gone' });
    expect(sent).toEqual([[pendingAsk, true], [pendingAsk], [NOTIFICATION_CHANNELS.askFailed, waiting]]);
    // The blank push never arrived, nor did the one after the end; 'hello' came from the pending
    // request.
    expect(listener.mock.calls).toEqual([
      ['hello', [], 3],
      ['next', [], undefined],
    ]);
    expect(late).not.toHaveBeenCalled();
  });

  test.each(['onOpen', 'onAsk', 'onDictate', 'onStopChat', 'onMarked', 'onFollowUp'] as const)(
    '%s takes a function and registers nothing else',
    method => {
      const { transport, sent, listening } = recordedTransport();
      const group = createNotificationsGroup(transport);
      expect(() => group[method]('no' as never)).toThrow(
        new TypeError(`${method}(listener) requires a function`),
      );
      // The check must throw before any subscription or request, or a failed call would leave a
      // registration that nobody can end.
      expect([...sent, ...listening()]).toEqual([]);
    },
  );
});
