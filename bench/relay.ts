// What a call costs in the app when its operation does nothing, beside a bare round trip to the same service, and what
// many calls and large results leave in memory. Run it with:
// npx esbuild bench/relay.ts --bundle --packages=external --platform=node --format=esm --outfile=dist/bench/relay.mjs
// node --expose-gc dist/bench/relay.mjs
import { build } from 'esbuild';
import { createLocalServices } from '../local-services/create-local-services.ts';
import type { DeviceEnvelope } from '../src/executor/contract/envelope.ts';
import { createRelayConnection } from '../src/executor/relay/relay-connection.ts';
import { registeredComputer } from '../src/executor/relay/testing/connected-computer.ts';
import { createThreadedDeviceRelay } from '../src/executor/relay/threaded-relay.ts';

const WARM_UP = 500;
const CALLS = 5_000;
const LARGE_RESULTS = 50;

/**
 * Bundled in memory: the relay gets the text of the thread's program, not a path.
 */
const thread = await build({
  entryPoints: ['bench/relay-thread.ts'],
  bundle: true,
  platform: 'node',
  format: 'cjs',
  write: false,
});
const services = await createLocalServices();
const computer = await registeredComputer(services);
const whole: number[] = [];
const accepts: number[] = [];
/**
 * As JSON, the large envelope adds only about twenty characters around its text and so stays below
 * 16 MiB.
 */
const results: Record<string, DeviceEnvelope> = {
  nothing: { ok: true },
  large: { ok: true, text: 'x'.repeat(16 * 1024 * 1024 - 200) },
};

const relay = createThreadedDeviceRelay(thread.outputFiles[0]!.text, {
  ...computer,
  managedSettings: () => null,
  run: async name => results[name]!,
  recheck: async () => null,
  settled: () => {},
  onStatus: () => {},
  // The thread reports through the log: "measured 3.5 1.2" gives 3.5 to whole and 1.2 to accepts.
  // Other lines do not match and are ignored.
  log(line) {
    const [, wholeMs, acceptMs] = /^measured (\S+) (\S+)/.exec(line) ?? [];
    if (wholeMs === undefined) return;
    whole.push(Number(wholeMs));
    accepts.push(Number(acceptMs));
  },
});
relay.ensure();

await calls('nothing', WARM_UP);
// Forgets the warm-up by emptying the arrays in place, since log keeps pushing into the same two.
whole.length = accepts.length = 0;
await calls('nothing', CALLS);
report('a bare round trip', await bareRoundTrips());
report('a call, from its frame to the post of its result', whole);
report('  the request that takes it', accepts);
// Both arrays grow by one with the same log line, so equal indexes belong to the same call.
report(
  '  the app itself',
  whole.map((ms, index) => ms - accepts[index]!),
);

memory(`after ${CALLS} calls`);
await calls('nothing', CALLS);
memory(`after ${2 * CALLS} calls`);
for (let round = 1; round <= 3; round++) {
  await calls('large', LARGE_RESULTS);
  memory(`after ${round * LARGE_RESULTS} results of 16 MiB`);
}
// Ends the thread and the services too, which are still open.
process.exit();

/**
 * One call after the other: the thread remembers a single arrival time, and overlapping calls
 * would mix theirs.
 */
async function calls(name: string, count: number): Promise<void> {
  for (let done = 0; done < count; done++) {
    const { outcome } = await services.calls.call({
      device: computer.deviceId,
      sessionId: 'c1',
      name,
      args: {},
    });
    if (outcome !== 'answered') throw new Error(`A call ended as "${outcome}".`);
  }
}

async function bareRoundTrips(): Promise<number[]> {
  const { fetch } = createRelayConnection();
  const times: number[] = [];
  for (let done = 0; done < WARM_UP + CALLS; done++) {
    const startedAt = performance.now();
    const answer = await fetch(`${services.urls.api}/nothing`, { method: 'POST' });
    times.push(performance.now() - startedAt);
    // Dropped unread after the clock has stopped, so that no unread body holds its connection.
    await answer.body?.cancel();
  }
  return times.slice(WARM_UP);
}

function report(what: string, times: number[]): void {
  const sorted = times.toSorted((a, b) => a - b);
  // Of 5,000 sorted times the median is index 2,500 and the 99% value index 4,950. A share of 1
  // would point past the end.
  const at = (share: number) => sorted[Math.floor(sorted.length * share)]!.toFixed(2).padStart(7);
  console.log(`${what.padEnd(52)} median ${at(0.5)} ms   99% ${at(0.99)} ms`);
}

function memory(when: string): void {
  // Without --expose-gc there is no gc to call, and garbage not yet collected counts too.
  globalThis.gc?.();
  console.log(`${when.padEnd(52)} ${Math.round(process.memoryUsage().rss / 2 ** 20)} MiB`);
}
