import { createSealing } from '../../../platform/system/sealing.ts';
import { osSealing } from '../sealed-file.ts';

/** Real sealing under a secret of its own. */
export async function createTestKeychain() {
  let secret: Uint8Array | null = null;
  const entry = { read: async () => secret, write: async (to: Uint8Array) => void (secret = to) };
  const { sealing, start } = createSealing({
    platform: 'linux',
    openEntry: async () => entry,
    keyFile: null,
    log() {},
  });
  await start();
  return osSealing(sealing, 'linux');
}
