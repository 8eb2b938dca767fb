import { readFile } from 'node:fs/promises';
import { userInfo } from 'node:os';
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { runAsync } from '../../foundation/processes/run-program.ts';
import { type DevicePolicy, policyFrom } from '../../policy/device-policy.ts';
import type { PolicyWatch } from '../../policy/policy-watch.ts';
import { readDevicePolicy } from '../../policy/read-device-policy.ts';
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

/** A window that opens under the held policy shows everything switched off for a moment. */
export async function waitForFirstPolicy(
  { installedCopy: { platform, installed } }: Pick<Startup, 'installedCopy'>,
  { firstRead }: Pick<PolicyWatch, 'firstRead'>,
): Promise<void> {
  if (platform !== 'win32' || !installed) return;
  await boundedCall(firstRead, FIRST_POLICY_WAIT_MS, 'first policy read').catch(() => {});
}
