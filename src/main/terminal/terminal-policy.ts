import { type TerminalRefusal, terminalRefusal } from '../../bridge/terminal/contract.ts';
import {
  COMMANDS_OFF,
  COMMANDS_POLICY,
  FILES_ONLY,
  FORBIDDEN_POLICY,
  NO_GRANT,
  OUTSIDE_POLICY,
  TERMINAL_POLICY,
} from '../../bridge/terminal/refusals.ts';
import { type CommandsMode, commandsMode } from '../../policy/commands-mode.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import type { BypassRecord } from '../../policy/held-bypass-record.ts';
import {
  bypassRecorded,
  outsideSandboxAllowed,
  policyHeld,
  policyOrHeld,
  policyUnread,
} from '../../policy/policy-views.ts';

export const POLICY_UNREAD = terminalRefusal(
  'POLICY',
  policyUnread("the terminal can't open", 'open it again'),
);

/** One window's folder for one conversation: what terminals and typed commands live and end with. */
export interface TerminalPlace {
  owner: number;
  sessionId: string;
  grantId: string;
}

/** The folder shared there. */
export interface TerminalGrant {
  root: string;
  /** The root's own name. */
  name: string;
  filesOnly: boolean;
}

export interface TerminalPolicyDeps {
  grantOf(place: TerminalPlace): TerminalGrant | null;
  policy(): DevicePolicy;
  /** The person's switch for commands on this computer. */
  commands(): CommandsMode;
  bypass: Pick<BypassRecord, 'on'>;
  principalOf(owner: number): string | null;
}

/** What the organization and the person allow at this moment. Each answer is read anew. */
export function createTerminalPolicy({
  grantOf,
  commands,
  bypass,
  principalOf,
  ...deps
}: TerminalPolicyDeps) {
  const policy = () => policyOrHeld(deps.policy);

  return {
    usableGrant(place: TerminalPlace): (TerminalGrant & { ok?: never }) | TerminalRefusal {
      const grant = grantOf(place);
      if (!grant) return NO_GRANT;
      return grant.filesOnly ? FILES_ONLY : grant;
    },

    /** Why no terminal may be open. */
    terminalRefusal(): TerminalRefusal | null {
      const now = policy();
      // It forbids everything, and not in the organization's name.
      if (policyHeld(now)) return POLICY_UNREAD;
      if (now.commands === 'off') return COMMANDS_POLICY;
      if (forbidsCommands(now)) return FORBIDDEN_POLICY;
      if (!outsideSandboxAllowed(now)) return TERMINAL_POLICY;
      return commandsMode(commands) === 'on' ? null : COMMANDS_OFF;
    },

    /** Nobody checks a typed command against the organization's forbidden ones, so that none runs at all. */
    typedCommandRefusal: () => (forbidsCommands(policy()) ? FORBIDDEN_POLICY : null),

    /** Why a command may not run outside the sandbox. */
    outsideRefusal(): TerminalRefusal | null {
      const now = policy();
      if (policyHeld(now)) return POLICY_UNREAD;
      return outsideSandboxAllowed(now) ? null : OUTSIDE_POLICY;
    },

    bypassOn(owner: number): boolean {
      const principal = principalOf(owner);
      return principal !== null && bypassRecorded(policy(), bypass, principal);
    },
  };
}

export type TerminalPolicy = ReturnType<typeof createTerminalPolicy>;

/** A list that is there and cannot be read may forbid anything. */
function forbidsCommands(policy: DevicePolicy): boolean {
  if (policy.forbiddenCommands && policy.forbiddenCommands.length > 0) return true;
  return policy.commandRules === 'unreadable' && !policyHeld(policy);
}
