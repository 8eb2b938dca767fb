import { stillResolvesTo } from '../foundation/paths/file-probes.ts';
import { companyMcpOf } from '../policy/mcp-policy.ts';
import { personDefinitionPath, personFolderOf } from '../policy/person-definitions.ts';
import {
  type DeviceEnvelope,
  fail,
  failedEnvelope,
  Refusal,
  refuse,
  sendableEnvelope,
  unsupportedEnvelope,
} from './contract/envelope.ts';
import type { GrantRecord, Settlement } from './contract/messages.ts';
import { MOVED, PERSON_AREA_REFUSAL } from './contract/refusal-texts.ts';
import type { CallArgs, ChangeTurns, MainAnswers, OpContext, Operation } from './operation.ts';
import { type DeviceOperation, isDeviceOperation, rulesOf } from './operation-table.ts';

export interface DispatcherDeps extends Pick<MainAnswers, 'settle'> {
  operations: Readonly<Record<DeviceOperation, Operation>>;
  turns: Pick<ChangeTurns, 'inWriteTurn'>;
}

/** What a result was read under, and is held to until it has left this computer. */
interface ReadUnder {
  sessionId: string;
  used: GrantRecord[];
  /** A change that was made is answered in any case; only what was read beside it is held back. */
  withoutReading?: DeviceEnvelope;
}

/**
 * Every call of the assistant passes here: it may name only operations and areas that go together, and its result leaves
 * only while the folders that it was read from are still shared.
 */
export function createDispatcher({ operations, turns, settle }: DispatcherDeps) {
  /** By the very envelope that `run` answered: the relay brings the same object back. */
  const results = new WeakMap<DeviceEnvelope, ReadUnder>();

  /** Runs one call. Never fails: every failure is an answer. */
  async function run(
    name: string,
    sessionId: string,
    args: CallArgs,
    abandoned?: AbortSignal,
    origin?: 'local',
  ): Promise<DeviceEnvelope> {
    if (!isDeviceOperation(name)) return unsupportedEnvelope(name);
    const companyMcp = companyMcpOf(args.company_local_mcp);
    const ctx: OpContext = {
      used: [],
      ...(abandoned && { signal: abandoned }),
      ...(origin === 'local' && { local: true }),
      ...(companyMcp && { companyMcp }),
    };
    try {
      admitArea(name, args, ctx);
      const made = await perform(name, ctx, sessionId, args);
      if (ctx.used.length === 0) return sendableEnvelope(name, made);
      return changeMade(name, made)
        ? await heldChange(name, ctx, sessionId, made)
        : await heldResult(name, ctx, sessionId, made);
    } catch (failure) {
      return failure instanceof Refusal ? failure.envelope : failedEnvelope(name, failure);
    }
  }

  function perform(name: DeviceOperation, ctx: OpContext, sessionId: string, args: CallArgs) {
    const operate = async () => operations[name](ctx, sessionId, args);
    const waits = args.area === 'checkpoints' && rulesOf(name).checkpoints === 'queued';
    return waits ? turns.inWriteTurn('checkpoints', operate) : operate();
  }

  async function heldResult(
    name: DeviceOperation,
    ctx: OpContext,
    sessionId: string,
    made: DeviceEnvelope,
  ): Promise<DeviceEnvelope> {
    for (const root of new Set(ctx.used.map(grant => grant.root))) {
      if (!(await stillResolvesTo(root))) refuse(MOVED, { code: 'no_grant' });
    }
    const envelope = sendableEnvelope(name, made);
    if (ctx.signal?.aborted) return failedEnvelope(name, ctx.signal.reason);
    const settlement = await settle(sessionId, ctx.used);
    if (!settlement.ok) return settlementRefusal(settlement);
    if (envelope.ok) results.set(envelope, { sessionId, used: [...ctx.used] });
    return envelope;
  }

  async function heldChange(
    name: DeviceOperation,
    ctx: OpContext,
    sessionId: string,
    made: DeviceEnvelope,
  ): Promise<DeviceEnvelope> {
    const envelope = sendableEnvelope(name, made);
    if (!('diagnostics' in envelope)) return envelope;
    const { diagnostics: _, ...withoutReading } = envelope;
    const settlement = await settle(sessionId, ctx.used);
    if (!settlement.ok) return withoutReading;
    results.set(envelope, { sessionId, used: [...ctx.used], withoutReading });
    return envelope;
  }

  /** Asked just before a result is sent: null, or what to send in its place. */
  async function recheck(envelope: DeviceEnvelope): Promise<DeviceEnvelope | null> {
    const read = results.get(envelope);
    if (!read) return null;
    const settlement = await settle(read.sessionId, read.used);
    return settlement.ok ? null : (read.withoutReading ?? settlementRefusal(settlement));
  }

  /** The relay's last word on a result: it reached the service, or never will. */
  function settled(envelope: DeviceEnvelope): void {
    results.delete(envelope);
  }

  return { run, recheck, settled };
}

/** Refuses, before any folder is asked for, an operation that may not work in the area it names. */
function admitArea(name: DeviceOperation, args: CallArgs, ctx: OpContext): void {
  if (args.area === 'checkpoints' && !rulesOf(name).checkpoints) {
    refuse(`${name} is not available on the checkpoint area`);
  }
  const personFolder = personFolderOf(args.area);
  if (!personFolder) return;
  ctx.personPath =
    personDefinitionPath(name, args, personFolder) ?? refuse(`${name}: ${PERSON_AREA_REFUSAL}`);
}

function changeMade(name: DeviceOperation, { ok, created }: DeviceEnvelope): boolean {
  const { changes } = rulesOf(name);
  return ok && (changes === true || (changes === 'when-created' && created !== false));
}

function settlementRefusal({ error, code }: Exclude<Settlement, { ok: true }>): DeviceEnvelope {
  return fail(error, { code });
}
