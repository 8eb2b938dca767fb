import { extname } from 'node:path';
import mime from 'mime';

export const ANY_BYTES = 'application/octet-stream';

/** By the name alone, also for a folder; null for a name that tells nothing. */
export function mimeTypeOf(name: string): string | null {
  // The table would take a bare name for an extension: "json" is no JSON file.
  return extname(name) === '' ? null : mime.getType(name);
}
