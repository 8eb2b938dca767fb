import { isDeepStrictEqual } from 'node:util';
import { createLatestWins } from '../foundation/async/latest-wins.ts';
import { failureMessage } from '../foundation/text/failures.ts';
import type { DevicePolicy } from './device-policy.ts';
import { HELD_POLICY, policyHeld } from './policy-views.ts';

export const POLICY_REFRESH_MS = 600_000;
export const POLICY_RETRY_MS = 15_000;

export interface PolicyWatchDeps {
  read(): Promise<DevicePolicy>;
  /** Told of the first policy, held or not, and of each one that differs from the last it was told. */
  onChange(policy: DevicePolicy): void;
  log?(line: string): void;
  intervalMs?: number;
}

export interface PolicyWatch {
  /** The policy in force: held until a read answers, and again after one fails. */
  current(): DevicePolicy;
  /** One shared promise, settled once the first read is over, whatever it gave. */
  firstRead(): Promise<void>;
  /** Runs the step once a read has answered. A later step under the same key takes its place until then. */
  onceRead(key: string, step: () => void): void;
  /** Reads now; settles when what it gave has been applied or a later read has overtaken it. */
  refresh(): Promise<void>;
  start(): Promise<void>;
  /** From now on one read every so many milliseconds. */
  every(periodMs: number): void;
}

/** Keeps the organization's policy: read at the start and on a clock, and held closed while it is unread. */
export function createPolicyWatch({ read, onChange, log, intervalMs }: PolicyWatchDeps): PolicyWatch {
  const reads = createLatestWins<'read'>();
  const waiting = new Map<string, () => void>();
  let policy = HELD_POLICY;
  let delivered: DevicePolicy | null = null;
  let period = intervalMs ?? POLICY_REFRESH_MS;
  let periodic: NodeJS.Timeout | null = null;
  let retryPending = false;
  let firstReadIsOver = () => {};
  const firstRead = new Promise<void>(resolve => {
    firstReadIsOver = resolve;
  });

  async function refresh() {
    const ticket = reads.start('read');
    const result = await readOrHold();
    if (!reads.isCurrent('read', ticket)) return;
    policy = result;
    firstReadIsOver();
    if (policyHeld(policy)) retryLater();
    deliver();
    runWaitingSteps();
  }

  async function readOrHold(): Promise<DevicePolicy> {
    try {
      return await read();
    } catch (error) {
      log?.(`managed settings could not be read, so they are held: ${failureMessage(error)}`);
      return HELD_POLICY;
    }
  }

  function retryLater() {
    if (retryPending) return;
    retryPending = true;
    setTimeout(() => {
      retryPending = false;
      void refresh();
    }, POLICY_RETRY_MS).unref();
  }

  function deliver() {
    if (delivered !== null && samePolicy(policy, delivered)) return;
    delivered = policy;
    attempt(() => onChange(delivered!), 'a change of the managed settings was not taken up everywhere');
  }

  function runWaitingSteps() {
    if (policyHeld(policy)) return;
    const steps = [...waiting.values()];
    waiting.clear();
    for (const step of steps) attempt(step, 'a step waiting for the managed settings failed');
  }

  function attempt(step: () => void, failure: string) {
    try {
      step();
    } catch (error) {
      log?.(`${failure}: ${failureMessage(error)}`);
    }
  }

  function readOnClock() {
    if (periodic !== null) clearInterval(periodic);
    periodic = setInterval(() => void refresh(), period);
    periodic.unref();
  }

  return {
    current: () => policy,
    firstRead: () => firstRead,
    onceRead(key, step) {
      waiting.set(key, step);
      if (!policyHeld(policy)) setTimeout(runWaitingSteps, 0).unref();
    },
    refresh,
    start() {
      readOnClock();
      return refresh();
    },
    every(periodMs) {
      if (periodMs === period) return;
      period = periodMs;
      if (periodic !== null) readOnClock();
    },
  };
}

/** The held policy equals only itself: a read that gives the same fields is an answer. */
const samePolicy = (a: DevicePolicy, b: DevicePolicy) =>
  policyHeld(a) || policyHeld(b) ? a === b : isDeepStrictEqual(a, b);
