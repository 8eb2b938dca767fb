import { readFile } from 'node:fs/promises';
import { userInfo } from 'node:os';
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { runAsync } from '../../foundation/processes/run-program.ts';
import { type DevicePolicy, policyFrom } from '../../policy/device-policy.ts';
import type { PolicyWatch } from '../../policy/policy-watch.ts';
import { readDevicePolicy } from '../../policy/read-device-policy.ts';
import { MACHINE_START_ARG } from '../start/install-kind.ts';
import type { Startup } from '../start/startup.ts';

/** An installed Windows copy waits this long for the organization's first word before it opens its window. */
const FIRST_POLICY_WAIT_MS = 4_000;

/** Where the organization's policy is read. A development build may read a JSON file in its place. */
export function policyReader({
  platform: { app },
  env,
}: Pick<Startup, 'platform' | 'env'>): () => Promise<DevicePolicy> {
  const { platform, packaged } = app;
  const file = packaged ? undefined : env.LARKPIN_POLICY_FILE;
  if (file) return async () => policyFrom(JSON.parse(await readFile(file, 'utf8')), platform);
  return () =>
    readDevicePolicy({
      platform,
      run: runAsync,
      ...(platform === 'darwin' && { username: userInfo().username }),
    });
}

/**
 * A window that opens under the held policy shows everything switched off for a moment. Nobody waits for the one of
 * the fleet's own start, which comes only when the organization has spoken.
 */
export async function waitForFirstPolicy(
  { platform: { app }, installedCopy }: Pick<Startup, 'platform' | 'installedCopy'>,
  { firstRead }: Pick<PolicyWatch, 'firstRead'>,
): Promise<void> {
  if (app.argv.includes(MACHINE_START_ARG)) await firstRead();
  else if (app.platform === 'win32' && installedCopy.installed) {
    await boundedCall(firstRead, FIRST_POLICY_WAIT_MS, 'first policy read').catch(() => {});
  }
}
