import { type ChildProcess, spawn } from 'node:child_process';
import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import type { PlatformName, Power } from '../contract.ts';
import { createSignal } from '../signal.ts';
import type { OpenBus } from './message-bus.ts';

export interface PowerDeps {
  platform: PlatformName;
  openSystemBus: OpenBus;
  env: NodeJS.ProcessEnv;
  log(line: string): void;
}

const LOGIN_SERVICE = 'org.freedesktop.login1';

/**
 * Each lock is held by a small program of the system that ends with this process: the first waits for our end of
 * its pipe, the second watches our process id.
 */
const HOLDERS = {
  linux: [
    'systemd-inhibit',
    '--what=sleep',
    '--mode=block',
    '--who=Larkpin',
    '--why=Work in progress',
    'cat',
  ],
  darwin: ['/usr/bin/caffeinate', '-i', '-w', String(process.pid)],
  win32: null,
} as const;

/** Until `start` has found the login service, there is nothing that could hold a Linux computer awake. */
export function createPower({ platform, openSystemBus, env, log }: PowerDeps) {
  const suspend = createSignal();
  const resume = createSignal();
  const blockers = new Map<number, ChildProcess>();
  let offered = platform === 'darwin';
  let lastId = 0;

  async function start(): Promise<void> {
    if (platform !== 'linux') return;
    try {
      const bus = await openSystemBus();
      offered = await bus.offers(LOGIN_SERVICE);
      if (!offered) return bus.close();
      const manager = { path: '/org/freedesktop/login1', interface: `${LOGIN_SERVICE}.Manager` };
      await bus.onSignal({ from: LOGIN_SERVICE, ...manager, member: 'PrepareForSleep' }, goingToSleep =>
        (goingToSleep ? suspend : resume).emit(),
      );
    } catch {
      // No login service: an ordinary answer, which `startBlocker` gives.
    }
  }

  const power: Power = {
    onSuspend: suspend.on,
    onResume: resume.on,
    startBlocker() {
      const [program, ...args] = (offered && HOLDERS[platform]) || [];
      if (!program) throw new Error('Nothing here can keep the computer awake.');
      const id = ++lastId;
      const child = spawn(program, args, { env, stdio: ['pipe', 'ignore', 'ignore'] });
      blockers.set(id, child);
      const ended = (how: unknown) => {
        if (blockers.delete(id)) log(`the computer is no longer kept awake: ${describeUnknownError(how)}`);
      };
      child.on('error', ended);
      child.on('exit', code => ended(`the system's lock ended with ${code}`));
      child.stdin.on('error', () => {});
      return id;
    },
    stopBlocker(id) {
      const child = blockers.get(id);
      blockers.delete(id);
      child?.stdin?.end();
      // One that did not start has no id yet: a signal to it would reach the app's own process group.
      if (child?.pid !== undefined) child.kill();
    },
  };
  return { power, start };
}
