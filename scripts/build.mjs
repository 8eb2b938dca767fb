// Bundles everything that starts on its own into dist/: one file for each file of src/entries/.
import { cp, mkdir, readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const root = fileURLToPath(new URL('..', import.meta.url));
const dist = join(root, 'dist');

const common = {
  absWorkingDir: root,
  bundle: true,
  sourcemap: 'linked',
  logLevel: 'warning',
  define: { 'process.env.NODE_ENV': '"production"' },
};

/** A process of its own: an ES module that finds its packages beside the app. */
const processEntries = {
  ...common,
  platform: 'node',
  format: 'esm',
  target: 'node20',
  packages: 'external',
  outExtension: { '.js': '.mjs' },
};

/** Worker threads start from text, so each is one self-contained file. */
const workerEntries = {
  ...common,
  platform: 'node',
  format: 'cjs',
  target: 'node20',
  sourcemap: false,
  minifyWhitespace: true,
  outExtension: { '.js': '.cjs' },
};

/** Scripts of pages: every page load pays for their size. */
const pageEntries = {
  ...common,
  platform: 'browser',
  format: 'iife',
  target: 'chrome120',
  sourcemap: false,
  minify: true,
  loader: { '.css': 'text' },
};

export async function buildAll() {
  // Written over, not removed: an app that runs from here starts its helpers from these files.
  // Several steps put files into the deepest folder at once, and copying fails when another one makes it first.
  await mkdir(join(dist, 'local-services', 'public'), { recursive: true });
  const entries = await filesOf('src/entries');
  const kindOf = path =>
    /-worker\.ts$/.test(path) ? 'worker' : /^page-/.test(basename(path)) ? 'page' : 'process';
  const of = kind => entries.filter(path => kindOf(path) === kind);
  await Promise.all([
    bundle(processEntries, of('process'), dist),
    bundle(workerEntries, of('worker'), dist),
    bundle(pageEntries, [...of('page'), ...(await filesOf('src/pages'))], join(dist, 'pages')),
    bundle(
      processEntries,
      (await filesOf('local-services')).filter(path => /\/main\.ts$/.test(path)),
      join(dist, 'local-services'),
    ),
    bundle(
      pageEntries,
      (await filesOf('local-services/workspace')).filter(path => /\/page\.ts$/.test(path)),
      join(dist, 'local-services'),
    ),
    copyFolder('src/platform/chromium/extension', 'extension'),
    copyFolder('assets', 'assets'),
    copyFolder('local-services/workspace/public', 'local-services/public'),
    typeface('figtree'),
    typeface('jetbrains-mono'),
  ]);
}

async function bundle(options, entryPoints, outdir) {
  if (entryPoints.length > 0) await build({ ...options, entryPoints, outdir, outbase: undefined });
}

async function filesOf(folder) {
  const names = await readdir(join(root, folder)).catch(() => []);
  return names
    .filter(name => /(?<!\.test)\.ts$/.test(name) && !name.endsWith('.d.ts'))
    .map(name => `${folder}/${name}`);
}

/** The workspace page of the local services looks the same on every machine. */
function typeface(name) {
  const files = `node_modules/@fontsource-variable/${name}/files`;
  return copyFolder(`${files}/${name}-latin-wght-normal.woff2`, `local-services/public/${name}.woff2`);
}

async function copyFolder(from, to) {
  await cp(join(root, from), join(dist, to), { recursive: true }).catch(error => {
    if (error.code !== 'ENOENT') throw error;
  });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const started = performance.now();
  await buildAll();
  console.log(`Built in ${Math.round(performance.now() - started)} ms.`);
}
