import type { DevicePolicy } from '../../policy/device-policy.ts';
import type { BypassRecord } from '../../policy/held-bypass-record.ts';
import { bypassAllowedBy, bypassRecorded } from '../../policy/policy-views.ts';

export interface BypassDeps {
  record: BypassRecord;
  policy(): DevicePolicy;
  /** The person left Bypass: what only Bypass let run must stop. */
  onLeft(principal: string): void;
}

/** Who asked for Bypass, and how often they had left it by then. */
export interface BypassAsk {
  principal: string | null;
  leaves: number;
}

/** Each person's permission to let the assistant's commands run outside the sandbox without being asked. */
export function createBypass({ record, policy, onLeft }: BypassDeps) {
  const leaves = new Map<string, number>();
  const turnedOnHere = new Set<string>();
  const leftHere = new Set<string>();

  const leavesOf = (principal: string | null) => (principal === null ? 0 : (leaves.get(principal) ?? 0));
  const isOn = (principal: string) => bypassRecorded(policy(), record, principal);

  return {
    asked: (principal: string | null): BypassAsk => ({ principal, leaves: leavesOf(principal) }),

    /** Answers whether Bypass is on now. An ask from before the person left it turns nothing on. */
    turnOn(principal: string | null, asked: BypassAsk): boolean {
      if (principal === null || !bypassAllowedBy(policy())) return false;
      if (principal !== asked.principal || leavesOf(principal) !== asked.leaves) return false;
      if (!isOn(principal) && !(record.set(principal, true) && isOn(principal))) return false;
      turnedOnHere.add(principal);
      return true;
    },

    leave(principal: string): void {
      leaves.set(principal, leavesOf(principal) + 1);
      if (turnedOnHere.has(principal) || orIfUnread(() => record.on(principal), true))
        leftHere.add(principal);
      record.set(principal, false);
      onLeft(principal);
    },

    /** Whether the person left Bypass on this computer and did not return to it. */
    isLeft: (principal: string) =>
      !isOn(principal) && (leftHere.has(principal) || orIfUnread(() => record.left(principal), true)),
  };
}

export type Bypass = ReturnType<typeof createBypass>;

function orIfUnread(read: () => boolean, unread: boolean): boolean {
  try {
    return read();
  } catch {
    return unread;
  }
}
