import { readFile } from 'node:fs/promises';
import { userInfo } from 'node:os';
import { runAsync } from '../../foundation/processes/run-program.ts';
import type { AppProcess } from '../../platform/contract.ts';
import { type DevicePolicy, policyFrom } from '../../policy/device-policy.ts';
import { readDevicePolicy } from '../../policy/read-device-policy.ts';

/** Where the organization's policy is read. A development build may read a JSON file in its place. */
export function policyReader(
  { platform, packaged }: Pick<AppProcess, 'platform' | 'packaged'>,
  env: NodeJS.ProcessEnv,
): () => Promise<DevicePolicy> {
  const file = packaged ? undefined : env.LARKPIN_POLICY_FILE;
  if (file) return async () => policyFrom(JSON.parse(await readFile(file, 'utf8')), platform);
  return () =>
    readDevicePolicy({
      platform,
      run: runAsync,
      ...(platform === 'darwin' && { username: userInfo().username }),
    });
}
