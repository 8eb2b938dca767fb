/*
 * Checks that `runAsync` turns every outcome tried here, from a normal exit to a failed start, a
 * limit or an abort, into a result instead of a rejection. Small Node scripts and bash commands
 * act as the programs, and their output, exit codes and leftover children show what a stop did.
 * The last test runs one generator of steps through the blocking and the asynchronous driver and
 * expects equal answers.
 */
import { ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { describe, expect, test, vi } from 'vitest';
import { processAlive } from './process-state.ts';
import { driveAsync, driveSync, type ProcessSteps, run, signal } from './process-steps.ts';
import { runAsync } from './run-program.ts';

/**
 * The pair is spread into the first two parameters of a run. With `-e` there is no script path, so
 * the first extra argument is `process.argv[1]`.
 */
const node = (script: string, ...args: string[]) => [process.execPath, ['-e', script, ...args]] as const;

describe('runAsync', () => {
  test('answers the exit code and both outputs', async () => {
    // Setting `exitCode` instead of calling `process.exit` lets pending output be written before
    // Node ends.
    const script = 'process.stdout.write("grüß"); process.stderr.write("ab\\xff"); process.exitCode = 3';
    expect(await runAsync(...node(script))).toEqual({ status: 3, stdout: 'grüß', stderr: 'abÿ' });
    expect(await runAsync(...node(script), { stdio: 'ignore' })).toEqual({
      status: 3,
      stdout: '',
      stderr: '',
    });
  });

  test.each([
    ['does not exist', '/nowhere/program'],
    ['cannot even be tried', 'bad\0name'],
  ])('a program that %s is an answer, not a rejection', async (_, program) => {
    // A missing program is reported by an `error` event, while the NUL byte makes `spawn` throw at
    // once; both must end in the same kind of result.
    const result = await runAsync(program, []);
    expect(result).toMatchObject({ status: null, stdout: '', stderr: '', error: expect.any(Error) });
  });

  test.each([{}, { tree: true }])('a program that did not start is sent no signal (%o)', async options => {
    // For want of an id the signal would go to the process group of these tests.
    const kill = vi.spyOn(ChildProcess.prototype, 'kill').mockReturnValue(true);
    // The signal is aborted from the start, yet the answer names the failed start and not the
    // abort.
    const result = await runAsync('/nowhere/program', [], { ...options, signal: AbortSignal.abort() });
    expect(result).toMatchObject({ status: null, error: { code: 'ENOENT' } });
    expect(kill).not.toHaveBeenCalled();
    kill.mockRestore();
  });

  test('output up to the limit over both streams arrives whole; one byte more stops the run', async () => {
    // 60 and 40 bytes exactly fill the limit of 100, which both streams share; 41 goes one over.
    const script = 'process.stdout.write("x".repeat(60)); process.stderr.write("y".repeat(+process.argv[1]))';
    const whole = await runAsync(...node(script, '40'), { maxBuffer: 100 });
    expect(whole).toEqual({ status: 0, stdout: 'x'.repeat(60), stderr: 'y'.repeat(40) });
    // The timer keeps the program alive for a minute, so a null status can only come from the
    // stop.
    const cut = await runAsync(...node(`${script}; setTimeout(() => {}, 60000)`, '41'), { maxBuffer: 100 });
    expect(cut.status).toBeNull();
    expect(cut.error?.message).toBe('output past maxBuffer');
    // Which stream loses the extra byte depends on arrival, so only the sum is fixed.
    expect(cut.stdout.length + cut.stderr.length).toBe(100);
  });

  test('joins a character that came in two pieces, and leaves out one that a stop cut', async () => {
    const halves =
      'process.stdout.write(Buffer.from([0xc3])); setTimeout(() => process.stdout.write(Buffer.from([0xbc])), 100)';
    expect((await runAsync(...node(halves))).stdout).toBe('ü');
    // `aü` takes three bytes. The limit of two keeps `a` and half of `ü`, and that half is dropped
    // instead of decoded to a replacement character.
    const cut = await runAsync(...node('process.stdout.write("aü")'), { maxBuffer: 2 });
    expect(cut).toMatchObject({ status: null, stdout: 'a' });
  });

  test('stops at the time limit and when aborted', async () => {
    const forever = node('setInterval(() => {}, 1000)');
    expect((await runAsync(...forever, { timeout: 200 })).error?.message).toBe('timed out');
    // A signal that is already aborted fires no further event, so this case differs from the abort
    // 100 ms into the run below.
    expect((await runAsync(...forever, { signal: AbortSignal.abort() })).error?.message).toBe('aborted');
    const controller = new AbortController();
    setTimeout(() => controller.abort(), 100);
    expect((await runAsync(...forever, { signal: controller.signal })).error?.message).toBe('aborted');
  });

  test.skipIf(process.platform === 'win32')('a stopped tree run takes its children along', async () => {
    // The child in the background holds the output open: the run could not end while it lives.
    const result = await runAsync('bash', ['-c', 'sleep 300 & echo $!; wait'], { tree: true, timeout: 500 });
    expect(result.error?.message).toBe('timed out');
    await vi.waitFor(() => expect(processAlive(Number(result.stdout))).toBe(false));
  });

  test.skipIf(process.platform === 'win32')('kills nothing once the program itself has exited', async () => {
    const killTree = vi.fn(async () => {});
    // The sleep inherits the output and holds it open for a second after bash has exited, so the
    // limit of 400 ms falls in between. By then the pid may belong to another process.
    const result = await runAsync('bash', ['-c', 'sleep 1 & exit 0'], { tree: true, killTree, timeout: 400 });
    expect(result).toMatchObject({ status: null, error: { message: 'timed out' } });
    expect(killTree).not.toHaveBeenCalled();
  });

  test('waits for the tree killer before it answers, whatever becomes of that', async () => {
    const order: string[] = [];
    const killTree = async (pid: number) => {
      process.kill(pid, 'SIGKILL');
      // The program is dead by now, so only waiting for this promise can put `killed` before
      // `answered`. The throw after it must not reach the caller.
      await new Promise(resolve => setTimeout(resolve, 200));
      order.push('killed');
      throw new Error('no matter');
    };
    await runAsync(...node('setInterval(() => {}, 1000)'), { tree: true, killTree, timeout: 100 });
    order.push('answered');
    expect(order).toEqual(['killed', 'answered']);
  });
});

test('both drivers run the same steps to the same end', async () => {
  const ended = spawn(process.execPath, ['-e', '']);
  // Once the exit is reported the process has been collected and its pid is free. Before that,
  // signal 0 could still succeed.
  await once(ended, 'exit');
  function* steps(): ProcessSteps<unknown[]> {
    const { status, stdout } = yield* run(...node('console.log("hi"); process.exitCode = 4'));
    return [status, stdout, yield* signal(process.pid, 0), yield* signal(ended.pid!, 0)];
  }
  // A generator runs only once, so each driver gets a fresh one. Null is the reply for a signal
  // that was delivered.
  expect(driveSync(steps())).toEqual([4, 'hi\n', null, 'ESRCH']);
  expect(await driveAsync(steps())).toEqual([4, 'hi\n', null, 'ESRCH']);
  const refuse = () => {
    throw new Error('no code');
  };
  // An error without a code still has to become a reply, since the steps compare codes and catch
  // nothing.
  expect(driveSync(signal(1, 0), { kill: refuse })).toBe('EUNKNOWN');
});
