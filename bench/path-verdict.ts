// What every file operation pays before it touches a file. "Own" is the judging alone, on a disk that answers at
// once; the rest is the system's. Run it with:
// npx esbuild bench/path-verdict.ts --bundle --platform=node --format=esm | node --input-type=module -
import { lstat, mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { statInPlace } from '../src/foundation/files/pinned-path.ts';
import { resolveInGrant, statIdentified, stillNames } from '../src/policy/path-verdict.ts';
import { admitWritePath } from '../src/policy/write-admission.ts';

const ROUNDS = 20_000;

/**
 * Resolved first because the temporary folder may itself lie behind a link; root and absolute are
 * then real paths already.
 */
const root = await realpath(await mkdtemp(path.join(tmpdir(), 'path-verdict-')));
const file = 'packages/app/src/components/button.tsx';
const absolute = path.join(root, file);
await mkdir(path.dirname(absolute), { recursive: true });
await writeFile(absolute, 'x');
/**
 * Taken once, before any measuring, as the identity that stillNames gets on every round.
 */
const opened = await statIdentified(absolute);

/**
 * Its realpath hands the path straight back, without asking the system. That is right only because
 * root is real and nothing below it is a link.
 */
const prompt = { pathRules: path, realpath: async (place: string) => place, lstat };

await measure('the real path alone', () => realpath(absolute));
await measure('verdict, a page reads: own', () => resolveInGrant(root, file, 'read', 'host', prompt));
await measure('verdict, a page reads', () => resolveInGrant(root, file, 'read', 'host'));
await measure('verdict, the assistant writes: own', () =>
  resolveInGrant(root, file, 'write', 'device', prompt),
);
await measure('verdict, the assistant writes', () => resolveInGrant(root, file, 'write', 'device'));
await measure('asked again after reading', () => stillNames(root, file, absolute, opened, statInPlace));
await measure('write admission', () => admitWritePath(root, file, 'absent-or-file', statIdentified));

await rm(root, { recursive: true });

/**
 * Asks one at a time, so the result is the time of a single question. The first 2,000 rounds are
 * not counted; they let the engine compile the code.
 */
async function measure(what: string, ask: () => Promise<unknown>): Promise<void> {
  for (let round = 0; round < ROUNDS / 10; round++) await ask();
  const started = performance.now();
  for (let round = 0; round < ROUNDS; round++) await ask();
  // 400 ms for 20,000 rounds are 20.0 µs each.
  const micros = ((performance.now() - started) * 1000) / ROUNDS;
  console.log(`${what.padEnd(36)} ${micros.toFixed(1).padStart(7)} µs`);
}
