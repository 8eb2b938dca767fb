import type { Response } from 'undici';
import type { LocalServices } from '../../../../local-services/create-local-services.ts';
import { PEOPLE } from '../../../../local-services/people.ts';
import { createTestBrowser, createTestComputer } from '../../../../local-services/testing/test-computer.ts';
import { abortableDelay } from '../../../foundation/async/retry-with-backoff.ts';
import type { DeviceEnvelope } from '../../contract/envelope.ts';
import { createDeviceRelay, type DeviceRelayDeps } from '../relay.ts';
import { createRelayConnection } from '../relay-connection.ts';

/** A registered computer, and what a relay needs to speak for it. */
export async function registeredComputer(services: LocalServices) {
  const person = PEOPLE[0]!;
  const owner = { customerId: person.organization.customerId, userId: person.userId };
  const browser = createTestBrowser(services);
  await browser.signIn(person.key);
  const computer = createTestComputer(services, owner);
  await computer.register(await browser.token());
  return {
    ...owner,
    deviceId: computer.id,
    apiBase: services.urls.api,
    signConnect: async (nonce: string) =>
      computer.signed(`larkpin-device-connect-v1\n${computer.id}\n${nonce}`),
  };
}

/** Waits between tries pass a thousand times faster. */
const SCALE = 1 / 1000;

export interface Changes extends Partial<DeviceRelayDeps> {
  /** What the computer sees in place of an answer. */
  seenAs?(answer: Response, url: string): Response;
}

export type ConnectedComputer = Awaited<ReturnType<typeof connectComputer>>;

/** A relay over real HTTP, with a record of everything that it says, runs and waits for. */
export async function connectComputer(services: LocalServices, { seenAs, ...changes }: Changes = {}) {
  const computer = await registeredComputer(services);
  const connection = createRelayConnection();
  const seen = {
    statuses: [] as string[],
    runs: [] as string[],
    settled: [] as { result: DeviceEnvelope; delivered: boolean }[],
    lines: [] as string[],
    waits: [] as number[],
    replaced: 0,
  };
  const relay = createDeviceRelay({
    ...computer,
    async fetch(url, options) {
      const answer = await connection.fetch(url, options);
      return seenAs ? seenAs(answer, url) : answer;
    },
    replaceConnection() {
      seen.replaced += 1;
      connection.replace();
    },
    onStatus: (status, refusal) => seen.statuses.push(refusal ? `${status} ${refusal}` : status),
    settled: (result, delivered) => seen.settled.push({ result, delivered }),
    log: line => seen.lines.push(line),
    sleep(ms, signal) {
      seen.waits.push(ms);
      return abortableDelay(ms * SCALE, signal);
    },
    ...changes,
    async run(name, ...call) {
      seen.runs.push(name);
      return changes.run ? changes.run(name, ...call) : { ok: true, name };
    },
  });
  const call = (name = 'fs_list_dir', more: { seconds?: number; signal?: AbortSignal } = {}) =>
    services.calls.call({ device: computer.deviceId, sessionId: 'c1', name, args: {}, ...more });
  return { ...seen, seen, relay, call, device: computer.deviceId };
}
