/*
 * Answers a connection's request to run a command with "on" or with the first refusal that
 * applies. Mode and policy are read anew for each request, so a change counts from the next
 * command.
 */
import type { CommandsAnswer } from '../../executor/contract/messages.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import type { CommandsMode } from '../../policy/commands-mode.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import { bypassAllowedBy, outsideSandboxAllowed } from '../../policy/policy-views.ts';
import type { Bypass } from './bypass.ts';
import type { Connection } from './connection.ts';
import { commandHoldFrom, type Holds } from './holds.ts';

export interface CommandAnswersDeps {
  commands(): CommandsMode;
  policy(): DevicePolicy;
  bypass: Pick<Bypass, 'isLeft'>;
  holds: Holds<Connection>;
}

/** Whether a command may run now. With "on" it has its folders until the executor says that it is done. */
export function createCommandAnswers({ commands, policy, bypass, holds }: CommandAnswersDeps) {
  return (connection: Connection, asked: unknown): CommandsAnswer => {
    if (commands() === 'off') return 'off';
    // A request that is no record yields no fields and so counts as one inside the sandbox.
    const { outside, local, by } = isRecord(asked) ? asked : {};
    if (outside === true && !outsideSandboxAllowed(policy())) return 'outside-off';
    const hold = commandHoldFrom(asked);
    if (hold && !holds.isFree(hold)) return 'busy';
    // The person's own command needs nobody's approval.
    if (outside === true && local !== true) {
      const refusal = approvalRefusal(connection.principal, by);
      if (refusal) return refusal;
    }
    // Taken last, so that a refused command holds no folders. Nothing is awaited since the check
    // that they are free, so no other request can take them in between.
    if (hold) holds.take(connection, hold);
    return 'on';
  };

  function approvalRefusal(principal: string, by: unknown): CommandsAnswer | null {
    if (by === 'person') return null;
    // Any other value, a missing one included, counts as no approval.
    if (by !== 'bypass') return 'outside-unapproved';
    if (!bypassAllowedBy(policy())) return 'outside-bypass-off';
    return bypass.isLeft(principal) ? 'outside-bypass-left' : null;
  }
}
