import { afterEach, describe, expect, test, vi } from 'vitest';
import type { RunResult } from '../processes/captured-run.ts';
import { processPaths } from '../processes/process-paths.ts';
import { processStarts, processStartsAsync } from '../processes/process-state.ts';
import type { AsyncRun } from '../processes/process-steps.ts';
import {
  type PowerShellJsonOptions,
  powerShellJson,
  runClockMs,
  setPowerShellRunLimit,
} from './powershell-json.ts';
import {
  fileScriptCommand,
  powerShellCommandLine,
  powerShellScript,
  psLiteral,
} from './powershell-script.ts';

vi.mock('./windows-folder.ts', async original => {
  const actual = await original<typeof import('./windows-folder.ts')>();
  return { ...actual, windowsFolder: () => 'C:\\Windows' };
});

const TIMED_OUT = { status: null, error: new Error('timed out') };

/** Answers each run in turn and keeps what was run. */
function recordedRun(...answers: Array<Partial<RunResult>>) {
  return vi.fn<AsyncRun>(async () => ({ status: 0, stdout: '', stderr: '', ...answers.shift() }));
}

describe('texts for PowerShell', () => {
  test('a script travels in the environment, never on the command line', () => {
    const { command, args, env } = powerShellScript("'secret'", { A: '1' });
    expect(command).toBe('C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe');
    expect(args.at(-1)).toBe('& ([ScriptBlock]::Create($env:LARKPIN_POWERSHELL_SCRIPT))');
    expect(env).toEqual({ A: '1', LARKPIN_POWERSHELL_SCRIPT: "'secret'" });
  });

  test.each([
    ['echo "a b"', 'echo \\"a b\\"'],
    ['a\\b \\"x', 'a\\b \\\\\\"x'],
    ['C:\\dir\\\\', 'C:\\dir\\\\\\\\'],
  ])('%s is quoted for the command-line parser', (script, quoted) => {
    expect(powerShellCommandLine(script)).toBe(`-NoProfile -NonInteractive -Command "${quoted}"`);
  });

  test('what could end a literal or a path is refused', () => {
    expect(psLiteral('C:\\a "b" `$c')).toBe('\'C:\\a "b" `$c\'');
    for (const breaker of ["'", '\u2018', '\u2019', '\u201a', '\u201b', '\r', '\n']) {
      expect(() => psLiteral(`x${breaker}`)).toThrow('a quote or line break');
    }
    expect(() => fileScriptCommand('C:\\a".ps1')).toThrow('not a script path: C:\\a".ps1');
  });
});

describe('a call answered in JSON', () => {
  afterEach(() => setPowerShellRunLimit(Number.POSITIVE_INFINITY));

  const call = (run: AsyncRun, options?: PowerShellJsonOptions) =>
    powerShellJson(run, 'script', 'reading it', options);
  const timeouts = (run: ReturnType<typeof recordedRun>) =>
    run.mock.calls.map(([, , options]) => options.timeout);

  test('is the object on the last line', async () => {
    expect(await call(recordedRun({ stdout: 'note\r\n{"a":1}\r\n\r\n' }))).toEqual({ a: 1 });
  });

  test.each([
    [{ stdout: '{"error":"no key"}' }, 'no key'],
    [{ status: 1, stdout: '{"error":"no key"}' }, 'no key'],
    [{ status: 5, stdout: '{"a":1}' }, 'exit 5'],
    [{ stdout: '[1]' }, 'no answer'],
    [{ stdout: '{"a":1}\nlate words' }, 'no answer'],
    [TIMED_OUT, 'no answer'],
  ])('%j is a failure: %s', async (result, why) => {
    const run = recordedRun(result);
    await expect(call(run)).rejects.toThrow(`reading it failed (${why})`);
    expect(run).toHaveBeenCalledTimes(1);
  });

  test('is tried once more with twice the time when it may run twice', async () => {
    const onRetry = vi.fn();
    const run = recordedRun(TIMED_OUT, { stdout: '{"a":1}' });
    expect(await call(run, { idempotent: true, onRetry })).toEqual({ a: 1 });
    expect(timeouts(run)).toEqual([30_000, 60_000]);
    expect(onRetry).toHaveBeenCalledExactlyOnceWith(
      'PowerShell call reading it gave no answer in 30 s; trying once more with 60 s',
    );
    const silent = recordedRun(TIMED_OUT, { ...TIMED_OUT, stdout: 'half' });
    const options = { idempotent: true, onRetry, failureDetail: (stdout: string) => `said ${stdout}` };
    await expect(call(silent, options)).rejects.toThrow(
      'reading it failed (no answer in 30 s, then none in 60 s); said half',
    );
  });

  test.each([
    [20_000, [20_000], 'no answer in 20 s; no time left in this run to try again'],
    [-5000, [1000], 'no answer in 1 s; no time left in this run to try again'],
    [600_000, [30_000, 585_000], 'no answer in 30 s, then none in 585 s'],
  ])('keeps to a deadline %s ms away', async (away, expected, why) => {
    const run = recordedRun(TIMED_OUT, TIMED_OUT);
    setPowerShellRunLimit(runClockMs() + away);
    await expect(call(run, { idempotent: true, onRetry: () => {} })).rejects.toThrow(why);
    const given = timeouts(run);
    expect(given).toHaveLength(expected.length);
    for (const [at, ms] of expected.entries()) expect(Math.abs(given[at]! - ms)).toBeLessThan(500);
  });
});

describe('what runs under a pid', () => {
  test('paths: only whole entries count, and nothing runs for no pids', async () => {
    const found = [
      { pid: 4, path: 'C:\\a.exe', description: 'A' },
      { pid: 5, path: 'C:\\b.exe', description: '' },
      { pid: 6, path: null },
      null,
    ];
    const run = recordedRun({ stdout: JSON.stringify({ found }) });
    expect([...(await processPaths([4, 5, 4, 6, -1, 0.5], run))]).toEqual([
      [4, { path: 'C:\\a.exe', description: 'A' }],
      [5, { path: 'C:\\b.exe' }],
    ]);
    expect(run.mock.calls[0]?.[2].env?.LARKPIN_PIDS).toBe('4,5,6');
    expect((await processPaths([0, -1], run)).size).toBe(0);
    expect(run).toHaveBeenCalledTimes(1);
  });

  test('start times: one that cannot be read differs from a process that is not there', async () => {
    const stdout = '4 2026-05-10T12:00:00.1234567Z\r\n5 -\r\n9 2026-05-10T12:00:00Z\r\nnoise\r\n';
    const run = recordedRun({ stdout }, { status: 1 });
    const starts = await processStartsAsync([4, 5, 6], 'win32', { run });
    expect(starts).toEqual(
      new Map([
        [4, Date.UTC(2026, 4, 10, 12, 0, 0, 123)],
        [5, Number.NaN],
      ]),
    );
    expect(await processStartsAsync([4], 'win32', { run })).toBeNull();
    const never = vi.fn();
    expect(processStarts([0, -3], 'win32', never)).toEqual(new Map());
    expect(never).not.toHaveBeenCalled();
  });
});
