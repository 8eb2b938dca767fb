import { mkdtempSync, rmSync } from 'node:fs';
import path from 'node:path';
import { build } from 'esbuild';

const root = path.resolve(import.meta.dirname, '../../../../..');

/** Builds the files server into a folder of its own below the sources, from where it finds its packages. */
export async function buildFilesServer() {
  const folder = mkdtempSync(path.join(root, 'node_modules/.files-server-'));
  const script = path.join(folder, 'files-server.mjs');
  await build({
    entryPoints: [path.join(root, 'src/entries/files-server.ts')],
    outfile: script,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  });
  return { folder, script, remove: () => rmSync(folder, { recursive: true }) };
}
