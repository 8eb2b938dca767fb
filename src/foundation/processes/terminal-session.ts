import { exitedState } from './process-state.ts';
import { sendSignal, systemKill } from './process-steps.ts';
import { type RunProgram, runAsync } from './run-program.ts';

const LISTING_TIMEOUT_MS = 5000;
/** A program may start another one while it is looked for. */
const ROUNDS = 4;

/**
 * Ends what is left of a terminal's session after its shell's tree was stopped: a background program whose parent has
 * ended is in no tree any more. Only Linux tells sessions by number; elsewhere nothing is found.
 */
export async function killTerminalSession(session: number, run: RunProgram = runAsync): Promise<void> {
  for (let round = 0; round < ROUNDS; round++) {
    const members = await membersOf(session, run);
    if (members.length === 0) return;
    for (const member of members) sendSignal(systemKill, member, 'SIGKILL');
  }
}

async function membersOf(session: number, run: RunProgram): Promise<number[]> {
  const { stdout } = await run('ps', ['-A', '-o', 'pid=,sess=,stat='], { timeout: LISTING_TIMEOUT_MS });
  return stdout
    .split('\n')
    .map(line => line.trim().split(/\s+/))
    .filter(([, of, state = '']) => Number(of) === session && !exitedState(state))
    .map(([pid]) => Number(pid));
}
