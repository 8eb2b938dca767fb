/*
 * Drives the terminal group through a recorded transport and checks both directions: which
 * messages leave the page, and what the page sees of each answer or push. Most cases are table
 * rows run by one shared body. The last tests call `boundedText` and `openQuestion` directly,
 * without a transport.
 */
import { describe, expect, test } from 'vitest';
import { utf8Length } from '../../foundation/text/text.ts';
import { recordedTransport } from '../testing/recorded-transport.ts';
import { boundedText } from './bounded-text.ts';
import {
  INVALID_REQUEST,
  MAX_COMMAND_CHARS,
  SHELL_OUTPUT_BYTES,
  TERMINAL_CHANNELS,
  TERMINAL_UNAVAILABLE,
} from './contract.ts';
import { createTerminalGroup } from './group.ts';
import { openQuestion } from './refusals.ts';

/**
 * 32 lower-case hex digits, the form that both terminal ids and run ids must have.
 */
const id = 'ab'.repeat(16);
const grantId = 'cd'.repeat(16);

type Terminal = ReturnType<typeof createTerminalGroup>;
type Call = (terminal: Terminal) => Promise<unknown>;

describe('what the page asks', () => {
  // Each row holds a title, the call, and the expected message, whose first item is a key of
  // `TERMINAL_CHANNELS` rather than the channel itself.
  test.each<[string, Call, unknown[]]>([
    ['a shell', t => t.open('s1', grantId, 80, 24, 'approved'), ['open', 's1', grantId, 80, 24, 'approved']],
    [
      'an approval nobody knows',
      t => t.open('s1', grantId, 2, 1, 'yes'),
      ['open', 's1', grantId, 2, 1, null],
    ],
    [
      'a command',
      t => t.run('s1', grantId, id, ' ls\n', 'bypass'),
      ['run', 's1', grantId, id, 'ls', 'bypass'],
    ],
    ['keys', t => t.input(id, '\x03'), ['input', id, '\x03']],
    ['the largest size', t => t.resize(id, 1000, 500), ['resize', id, 1000, 500]],
    ['an acknowledgement', t => t.ack(id, 16_777_216), ['ack', id, 16_777_216]],
  ])('%s', async (_, call, [key, ...values]) => {
    const channel = TERMINAL_CHANNELS[key as keyof typeof TERMINAL_CHANNELS];
    // The channel is listed with the answer undefined, so the request resolves; an unlisted
    // channel would make calls such as `input` reject.
    const { transport, sent } = recordedTransport({ [channel]: undefined });
    await call(createTerminalGroup(transport));
    expect(sent).toEqual([[channel, ...values]]);
  });

  // Values just past a limit: 1 column where 2 is the least, 501 rows where 500 is the most,
  // 65,537 characters of input where 65,536 fit. `open` and `run` answer `INVALID_REQUEST`, the
  // others resolve to undefined.
  test.each<[string, Call, unknown]>([
    ['a shell of one column', t => t.open('s1', grantId, 1, 24, null), INVALID_REQUEST],
    ['a shell of 501 rows', t => t.open('s1', grantId, 80, 501, null), INVALID_REQUEST],
    ['a blank command', t => t.run('s1', grantId, id, ' \n', null), INVALID_REQUEST],
    ['a command with NUL', t => t.run('s1', grantId, id, 'ls\0', null), INVALID_REQUEST],
    [
      'a command that only trimming makes short enough',
      t => t.run('s1', grantId, id, `ls${' '.repeat(MAX_COMMAND_CHARS)}`, null),
      INVALID_REQUEST,
    ],
    ['no keys', t => t.input(id, ''), undefined],
    ['more keys than one paste holds', t => t.input(id, 'x'.repeat(65_537)), undefined],
    ['a size in fractions', t => t.resize(id, 80.5, 24), undefined],
    ['an empty acknowledgement', t => t.ack(id, 0), undefined],
    ['the end of nothing', t => t.close('../..'), undefined],
  ])('%s is refused and never sent', async (_, call, answer) => {
    // No channel has an answer here, yet a request would still be recorded before it failed, so an
    // empty `sent` proves that the guard stopped the call.
    const { transport, sent } = recordedTransport();
    expect(await call(createTerminalGroup(transport))).toEqual(answer);
    expect(sent).toEqual([]);
  });
});

describe('what the page is answered', () => {
  const opened = { ok: true, id, shell: 'bash', folder: 'Notes' };
  // The extra `pid` must disappear. The code 'toString' is a name that every plain object
  // inherits, so it would slip through a check that looked codes up as object keys.
  test.each<[string, unknown, unknown]>([
    ['a shell', { ...opened, pid: 4 }, opened],
    [
      'a name with a control character',
      { ...opened, folder: 'No\x1btes' },
      { ...opened, folder: 'No\ufffdtes' },
    ],
    ['a shell without a name', { ...opened, shell: '' }, TERMINAL_UNAVAILABLE],
    ['nothing', undefined, TERMINAL_UNAVAILABLE],
    [
      'a known refusal',
      { ok: false, code: 'LIMIT', error: 'Full.' },
      { ok: false, code: 'LIMIT', error: 'Full.' },
    ],
    [
      'an unknown refusal',
      { ok: false, code: 'toString', error: 'x'.repeat(2000) },
      { ok: false, code: 'UNAVAILABLE', error: 'x'.repeat(1000) },
    ],
  ])('an open answered with %s', async (_, answered, seen) => {
    const { transport } = recordedTransport({ [TERMINAL_CHANNELS.open]: answered });
    expect(await createTerminalGroup(transport).open('s1', grantId, 80, 24, null)).toEqual(seen);
  });

  const ran = {
    ok: true,
    command: 'ls',
    outside: false,
    output: 'a\n',
    exitCode: 0,
    truncated: false,
    timedOut: false,
    stopped: false,
  };
  // Each row changes the answer with its second item and the expected result with its third. In
  // the last row `stopped: 'yes'` is expected as false, because only a real true counts.
  test.each<[string, object, object]>([
    ['what the sandbox stopped', { sandboxStopped: 'It.' }, { sandboxStopped: 'It.' }],
    [
      'a sandbox that a command outside never met',
      { outside: true, sandboxStopped: 'It.', sandboxBlocked: true },
      { outside: true },
    ],
    ['an exit that is no number', { exitCode: '0', stopped: 'yes' }, { exitCode: null }],
  ])('a run answered with %s', async (_, change, seen) => {
    const { transport } = recordedTransport({ [TERMINAL_CHANNELS.run]: { ...ran, ...change } });
    expect(await createTerminalGroup(transport).run('s1', grantId, id, 'ls', null)).toEqual({
      ...ran,
      ...seen,
    });
  });

  test('output and exit of a terminal reach their listeners until the page ends them', () => {
    const { transport, push, listening } = recordedTransport();
    const heard: unknown[] = [];
    const end = createTerminalGroup(transport).listen(
      data => heard.push(data),
      exit => heard.push(exit),
    );
    // Four pushes, two heard: the number as data and the exit without an id are dropped, while the
    // exit code 1.5 still reports the end, with null as its code.
    push(TERMINAL_CHANNELS.data, { id, data: 'a\ud83d', pid: 4 });
    push(TERMINAL_CHANNELS.data, { id, data: 5 });
    push(TERMINAL_CHANNELS.exit, { id, exitCode: 1.5 });
    push(TERMINAL_CHANNELS.exit, { exitCode: 0 });
    expect(heard).toEqual([
      { id, data: 'a\ud83d' },
      { id, exitCode: null },
    ]);
    end();
    // Empty only if both subscriptions have ended.
    expect(listening()).toEqual([]);
  });
});

describe('an output within its bytes', () => {
  test.each<[string, string]>([
    ['one byte each', 'x'],
    ['two bytes each', 'é'],
    ['a surrogate pair each', '😀'],
  ])('characters of %s', (_, character) => {
    // 32,000 bytes divide evenly into 32,000, 16,000 or 8000 characters, so the text fills the
    // budget exactly and must come back uncut.
    const full = character.repeat(SHELL_OUTPUT_BYTES / utf8Length(character));
    expect(boundedText(full, SHELL_OUTPUT_BYTES)).toEqual({ text: full, truncated: false });

    // One character too many forces a cut. For 'x' the first marker, with the one digit of 0,
    // takes 23 bytes and leaves 31,977 characters; 24 dropped needs a second digit, so 31,976
    // stay. The marker then names 25 and the total is 32,000 bytes.
    const { text, truncated } = boundedText(full + character, SHELL_OUTPUT_BYTES);
    // If the marker is missing, `exec` gives null and the destructuring throws, which fails the
    // test.
    const [, kept, dropped] = /^(.*)\n\.\.\.\[truncated (\d+) chars\]$/u.exec(text)!;
    expect(truncated).toBe(true);
    expect([...kept!].every(one => one === character)).toBe(true);
    expect([...kept!].length + Number(dropped)).toBe([...full].length + 1);
    // Not one more would fit.
    expect(utf8Length(text)).toBeLessThanOrEqual(SHELL_OUTPUT_BYTES);
    expect(utf8Length(text) + utf8Length(character)).toBeGreaterThan(SHELL_OUTPUT_BYTES);
  });

  test('a text that was cut before says so, and counts nothing', () => {
    // The text fits easily, but `alreadyCut` forces the marker, without a number because the
    // earlier loss is unknown.
    expect(boundedText('abc', 100, true)).toEqual({ text: 'abc\n...[truncated]', truncated: true });
  });
});

test('the question before a shell opens shows what hides in the folder name', () => {
  // The backslash comes back doubled, so a name that merely spells out an escape cannot pass for a
  // hidden character.
  expect(openQuestion('a\\b\u202Ec').error).toMatch(
    /^Open your own terminal in a\\\\b\\u\{202e\}c\? It runs/,
  );
});
