import { dirname, join } from 'node:path';
import { randomHex } from '../text/random-hex.ts';

const TEMP_PREFIX = '.larkpin-';
const TEMP_BYTES = 8;
const TEMP_SUFFIX = '.tmp';

/** A fresh name beside the target: a rename into place must not cross file systems. */
export function tempBeside(target: string): string {
  return join(dirname(target), TEMP_PREFIX + randomHex(TEMP_BYTES) + TEMP_SUFFIX);
}

/** What a write that was killed may leave behind. Listings pass over such files. */
export function isTempBesideName(name: string): boolean {
  return /^\.larkpin-[0-9a-f]{16}\.tmp$/.test(name);
}
