/*
 * Pins how a raw executor envelope turns into what a page is told: a run result or refusal, a
 * question when a command can only run outside the sandbox, and a question when the sandbox cut
 * one short. Partial envelopes go straight into the functions, so no executor or sandbox takes
 * part. The questions are compared word for word, so a change of wording there needs one here too.
 */
import { describe, expect, test } from 'vitest';
import { OUTSIDE_POLICY, RUN_FAILED } from '../../bridge/terminal/refusals.ts';
import type { DeviceEnvelope } from '../../executor/contract/envelope.ts';
import { outsideOnlyAsk, sandboxStopOf, shellRunOf } from './typed-command-answers.ts';

describe("the executor's answer", () => {
  test.each<[string, Partial<DeviceEnvelope>, object]>([
    ['both outputs, on lines of their own', { exit_code: 0, stdout: 'a', stderr: 'b' }, { output: 'a\nb' }],
    ['no second line break', { exit_code: 0, stdout: 'a\n', stderr: 'b' }, { output: 'a\nb' }],
    [
      'output that was cut before',
      { exit_code: 1, stdout: 'abc', output_truncated: true },
      { output: 'abc\n...[truncated]', truncated: true, exitCode: 1 },
    ],
    ['too late', { timeout: true }, { ok: true, timedOut: true, stopped: false, exitCode: null }],
    ['refused by the organization', { code: 'outside_sandbox_off', error: 'x' }, OUTSIDE_POLICY],
    ["the runner's own words", { error: 'Not now.' }, { code: 'UNAVAILABLE', error: 'Not now.' }],
    ['no words', { error: '' }, RUN_FAILED],
  ])('%s', (_, answer, result) => {
    // The rows with an exit code pass although `ok` is false here: the exit code decides whether
    // there was a run. Only the fields that a row names are compared.
    expect(shellRunOf({ ok: false, ...answer }, 'make', false)).toMatchObject(result);
  });
});

test.each<[Partial<DeviceEnvelope>, string | null]>([
  [
    { code: 'sandbox_unavailable', error: '' },
    'This computer has no sandbox for commands right now. Run it outside the sandbox, as you?',
  ],
  [
    { code: 'sandbox_unavailable', error: 'It broke.' },
    'This computer has no sandbox for commands right now. It broke. Run it outside the sandbox, as you?',
  ],
  [
    { code: 'git_needs_approval', reason: 'It makes a repository.' },
    'It makes a repository. Run it outside the sandbox, as you?',
  ],
  [{ code: 'schedule_needs_approval', reason: 3 }, 'Run it outside the sandbox, as you?'],
  [{ code: 'busy', reason: 'x' }, null],
])('%j asks %j', (answer, question) => {
  expect(outsideOnlyAsk({ ok: false, ...answer })).toBe(question);
});

test('what the sandbox stopped names files once and at most five hosts', () => {
  // Seven names are left once the second "a", the empty one and the one of 254 characters are
  // gone: five are shown, and 2 more are counted.
  const hosts = ['a', 'b', 'a', 'c', 'd', 'e', 'f', 'g', '', 'x'.repeat(254)];
  // Entries that are no record with a host, such as null and a bare "h", add nothing to that
  // count.
  const network_refused = [...hosts.map(host => ({ host })), null, 'h'];
  const refusedLine = 'deny network-outbound a:443 (not on the list)';
  expect(sandboxStopOf({ ok: true, network_refused, sandbox_violations: [refusedLine] })).toBe(
    'The sandbox stopped part of this command: it tried to reach a, b, c, d, e and 2 more. Run it again outside the sandbox, as you?',
  );
  expect(sandboxStopOf({ ok: true, sandbox_violations: [refusedLine, 'deny file-write /etc/x'] })).toBe(
    'The sandbox stopped part of this command: it tried to change or read files the sandbox keeps it from. Run it again outside the sandbox, as you?',
  );
  // An object in place of the list counts as an empty list, and the 4 is no line of text, so
  // nothing remains to ask about.
  expect(sandboxStopOf({ ok: true, network_refused: {}, sandbox_violations: [refusedLine, 4] })).toBeNull();
});
