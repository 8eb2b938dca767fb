/*
 * Pins what the readers of asks and cards make of raw input, mostly at the edges of their limits.
 * The cases call the functions directly and compare whole results, so they also show which keys
 * must be absent. Many expected lengths are worked out from the limits and from the length of
 * MARK_REPLY_MORE, and must change along with them.
 */
import { describe, expect, test } from 'vitest';
import {
  askedFilesFrom,
  askedPromptFrom,
  dictationUpdateFrom,
  MAX_ASK_FILE_BYTES,
  markAskIdFrom,
} from './asks.ts';
import { MARK_REPLY_MORE, markChatsFrom, markChatsPublicationFrom, markFullReply } from './contract.ts';

/**
 * Its fields already have their final form, so a card that is accepted comes out equal to what
 * went in.
 */
const card = (sessionId: string, state = 'working') => ({ sessionId, title: 't', reply: 'r', state });

describe('cards', () => {
  test('the first five conversations count, and a card in no known state blocks none', () => {
    // The "paused" card is dropped without claiming id "a", so the next card takes it and the
    // "failed" one is the duplicate. "../b" is no valid id.
    const given = [
      card('a', 'paused'),
      null,
      card('a'),
      card('a', 'failed'),
      { ...card('b'), sessionId: '../b' },
    ];
    const more = ['c', 'd', 'e', 'f', 'g'].map(id => card(id));
    // "a" and the next four ids fill the five places, which leaves "g" out.
    expect(markChatsFrom([...given, ...more])).toEqual(['a', 'c', 'd', 'e', 'f'].map(id => card(id)));
    // An object that merely looks like an array counts as no list.
    expect(markChatsFrom({ length: 1, 0: card('a') })).toEqual([]);
  });

  test('title and reply become one line that hides nothing', () => {
    // The huge word also guards the cost: cardLine shortens each word before joining it.
    const [chat] = markChatsFrom([
      { ...card('a'), title: ` two\r\n\t lines ${'x'.repeat(5_000_000)}`, reply: 'a\u200bb\ud800' },
    ]);
    // "two lines " takes 10 units, the x's 109 and the ellipsis 1, which makes the limit of 120.
    expect(chat?.title).toBe(`two lines ${'x'.repeat(109)}…`);
    expect(chat?.reply).toBe('a\\u{200b}b\ufffd');
    expect(markChatsFrom([{ sessionId: 'a', state: 'failed' }])).toEqual([
      { sessionId: 'a', title: '', reply: '', state: 'failed' },
    ]);
  });

  test('a publication tells an open conversation only when the page did', () => {
    expect(markChatsPublicationFrom({ chats: [], principal: '1:2:3' })).toEqual({
      chats: [],
      principal: '1:2:3',
    });
    // An openId that is given but invalid becomes null, whereas one not given adds no key.
    expect(markChatsPublicationFrom({ openId: 'not valid!' })).toEqual({
      chats: [],
      principal: null,
      openId: null,
    });
    expect(markChatsPublicationFrom(7)).toEqual({ chats: [], principal: null });
  });
});

describe('the full reply', () => {
  // 99 times 10 units is 990: under the limit of 1000, but over the 985 that remain beside the 15
  // units of the hint.
  const words = 'nine char '.repeat(99);

  // A hard cut leaves 985 units. The emoji would take units 985 and 986, and the eight-unit escape
  // begins after 980, so each is left out whole. In the case that ends at a word, the last blank
  // within reach is at index 984.
  test.each<[string, string, string | undefined]>([
    ['exactly 1000 units stay whole', 'x'.repeat(1000), 'x'.repeat(1000)],
    ['blanks after the end do not count', `${'x'.repeat(1000)}${' '.repeat(500)}`, 'x'.repeat(1000)],
    ['without a blank it is cut hard', 'x'.repeat(2000), 'x'.repeat(985) + MARK_REPLY_MORE],
    ['a pair is not split', `${'x'.repeat(984)}😀${'x'.repeat(99)}`, 'x'.repeat(984) + MARK_REPLY_MORE],
    [
      'an escape is not split',
      `${'x'.repeat(980)}\u200b${'x'.repeat(99)}`,
      'x'.repeat(980) + MARK_REPLY_MORE,
    ],
    ['otherwise it ends at a word', `${words}${' '.repeat(20)}end`, words.slice(0, 984) + MARK_REPLY_MORE],
    ['a short text before a long gap keeps all', `a${' '.repeat(1200)}b`, `a${MARK_REPLY_MORE}`],
    ['nothing to see', ' \n ', undefined],
  ])('%s', (_, reply, shown) => {
    expect(markFullReply(reply)).toBe(shown);
  });

  test('a reply known to go on says so, from its last whole word', () => {
    // The text is short enough, but `more` makes "thr" suspect as half a word, so it goes.
    expect(markFullReply('one two thr', true)).toBe(`one two${MARK_REPLY_MORE}`);
    // 493 emoji are 986 units, one above the room; with no blank to cut at, the last goes whole.
    expect(markFullReply('😀'.repeat(493), true)).toBe('😀'.repeat(492) + MARK_REPLY_MORE);
  });
});

describe('asks', () => {
  test('a prompt keeps 4000 whole characters, and a blank one is none', () => {
    // The limit counts code points: 4000 emoji are 8000 units, and the leading blank is not
    // counted.
    expect(askedPromptFrom(` ${'😀'.repeat(5000)}`)).toBe('😀'.repeat(4000));
    expect(askedPromptFrom('a\ud83d')).toBe('a\ufffd');
    expect(askedPromptFrom(' \n\t')).toBeNull();
  });

  test('files keep their bare names, and what cannot be one does not count', () => {
    const bytes = new Uint8Array([1, 2]);
    // In turn these leave an empty name, "..", "." and no string at all.
    const bad = ['a/', 'x\\..', ' . ', 7].map(name => ({ name, bytes }));
    const big = { name: 'big', bytes: new Uint8Array(MAX_ASK_FILE_BYTES + 1) };
    // One more than the limit, with both separators in each path; the unusable files ahead of them
    // must not use up places.
    const good = Array.from({ length: 21 }, (_, index) => ({ name: `C:\\in/${index}.txt`, bytes }));
    const files = askedFilesFrom([...bad, big, { name: 'list', bytes: [1] }, ...good]);
    expect(files.map(file => file.name)).toEqual(good.slice(0, 20).map((_, index) => `${index}.txt`));
    // Checks identity: bytes that fill their own buffer are passed on uncopied.
    expect(files[0]?.bytes).toBe(bytes);
  });

  test('bytes leave what lies beside them in memory behind', () => {
    // The nines stand for neighbouring memory; the view covers only the two bytes between them.
    const memory = new Uint8Array([9, 1, 2, 9]);
    const [file] = askedFilesFrom([{ name: 'a', bytes: memory.subarray(1, 3) }]);
    expect(file?.bytes).toEqual(new Uint8Array([1, 2]));
    // Equal contents would not prove a copy. The buffer's length does, since the view's own buffer
    // has four bytes.
    expect(file?.bytes.buffer.byteLength).toBe(2);
  });

  test('ids and dictation', () => {
    expect([0, 1.5, '7', 7].map(markAskIdFrom)).toEqual([undefined, undefined, undefined, 7]);
    expect(dictationUpdateFrom({ state: 'listening', notice: ' ' })).toEqual({
      state: 'listening',
      text: '',
    });
    // The text keeps its blanks, while the notice loses its leading one before the cut at 200.
    expect(dictationUpdateFrom({ state: 'failed', text: ' a ', notice: ` ${'n'.repeat(300)}` })).toEqual({
      state: 'failed',
      text: ' a ',
      notice: 'n'.repeat(200),
    });
    expect(dictationUpdateFrom({ state: 'paused', text: 'a' })).toBeNull();
  });
});
