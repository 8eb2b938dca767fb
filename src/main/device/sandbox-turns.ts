import type { SandboxTurnGrant } from '../../executor/contract/messages.ts';
import type { MachineHolder } from './machine-claim.ts';

export interface SandboxTurnsDeps<Asker> {
  /**
   * Windows: the computer has one command sandbox, and one app at a time holds it. `claim` answers whether this one
   * does, `holder` who else does.
   */
  machine?: { claim(): Promise<boolean>; holder(): Promise<MachineHolder> } | undefined;
  answer(asker: Asker, grant: SandboxTurnGrant): void;
  /** The sandbox that was refused to it is free again. */
  onFree(asker: Asker): void;
  log(line: string): void;
}

interface Turn<Asker> {
  asker: Asker;
  id: number;
  granted: boolean;
  /** A background command has the turn, and may keep it for hours. */
  background: boolean;
}

/** Lets one command at a time into the computer's command sandbox, in the order in which executors ask. */
export function createSandboxTurns<Asker>({ machine, answer, onFree, log }: SandboxTurnsDeps<Asker>) {
  let queue: Turn<Asker>[] = [];
  let lastGranted: Asker | null = null;
  let refusedForBackground = new Set<Asker>();
  let claim: 'not asked' | 'asking' | 'held' | 'refused' = machine ? 'not asked' : 'held';
  let holder: MachineHolder | null = null;
  let inSetup = false;

  function next(): void {
    if (inSetup || claim === 'asking') return;
    if (claim === 'not asked') {
      if (queue.length > 0) void askForMachine();
      return;
    }
    if (claim === 'refused') {
      claim = 'not asked';
      refuse(queue, holder ? { holder } : {});
      queue = [];
      return;
    }
    const [first, ...others] = queue;
    if (first?.background) {
      refuse(others, { background: true });
      for (const { asker } of others) refusedForBackground.add(asker);
      queue = [first];
      return;
    }
    const waiting = refusedForBackground;
    refusedForBackground = new Set();
    for (const asker of waiting) onFree(asker);
    if (first && !first.granted) {
      const othersRanSince = lastGranted !== null && lastGranted !== first.asker;
      first.granted = true;
      lastGranted = first.asker;
      answer(first.asker, { id: first.id, othersRanSince });
    }
  }

  async function askForMachine(): Promise<void> {
    claim = 'asking';
    const isHeld = await machine!.claim().catch(() => false);
    holder = isHeld ? null : await machine!.holder().catch(() => null);
    if (!isHeld) log('the Windows command sandbox is held by another Larkpin on this computer');
    claim = isHeld ? 'held' : 'refused';
    next();
  }

  function refuse(turns: readonly Turn<Asker>[], why: Pick<SandboxTurnGrant, 'holder' | 'background'>): void {
    for (const { asker, id } of turns) answer(asker, { id, othersRanSince: false, refused: true, ...why });
  }

  const find = (asker: Asker, id: number) => queue.find(turn => turn.asker === asker && turn.id === id);

  return {
    request(asker: Asker, id: number): void {
      if (!Number.isSafeInteger(id) || find(asker, id)) return;
      queue.push({ asker, id, granted: false, background: false });
      next();
    },
    release(asker: Asker, id: number): void {
      const released = find(asker, id);
      queue = queue.filter(turn => turn !== released);
      next();
    },
    background(asker: Asker, id: number, on: boolean): void {
      const turn = find(asker, id);
      if (turn?.granted) turn.background = on;
      next();
    },
    /** Its process is gone. */
    drop(asker: Asker): void {
      queue = queue.filter(turn => turn.asker !== asker);
      refusedForBackground.delete(asker);
      next();
    },
    /** Keeps every command out while the sandbox is set up; null when one is in it. Release it by the answer. */
    holdAll(): (() => void) | null {
      if (inSetup || claim === 'asking' || queue.some(({ granted }) => granted)) return null;
      inSetup = true;
      let released = false;
      return () => {
        if (released) return;
        released = true;
        inSetup = false;
        next();
      };
    },
  };
}
