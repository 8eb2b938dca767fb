// Makes a fresh machine ready: the packages of the lock file, then the programs that the app calls.
// Needs nothing but Node and npm. With everything in place it only looks.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));

/** What the app runs, under the names it may have, and what is missing without it. */
const programs = [
  {
    names: ['chromium', 'google-chrome', 'google-chrome-stable', 'chromium-browser', 'microsoft-edge'],
    debian: 'chromium',
    needed: true,
    why: 'shows the windows',
  },
  { names: ['git'], debian: 'git', why: 'works with repositories' },
  { names: ['bwrap'], debian: 'bubblewrap', why: 'confines commands' },
  { names: ['socat'], debian: 'socat', why: 'gives confined commands their network' },
  { names: ['rg'], debian: 'ripgrep', why: 'measures the search against it' },
  { names: ['python3'], debian: 'python3', why: "runs the assistant's Python, and checks the search" },
];
/**
 * Kept apart from the list above because it is wanted only when neither display variable is set.
 */
const virtualDisplay = {
  names: ['Xvfb'],
  debian: 'xvfb',
  needed: true,
  why: 'is the display where there is none',
};

/**
 * Works synchronously, so the start script can import the build script, and with it esbuild, as
 * soon as this returns. Programs are looked for on Linux only.
 */
export function setUp() {
  installPackages();
  if (process.platform === 'linux') installPrograms();
}

function installPackages() {
  if (packagesInstalled()) return;
  console.log('Installing the packages of the lock file …');
  run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error']);
}

/** Compares the lock file with npm's own list of what it installed. */
function packagesInstalled() {
  const wanted = lockedPackages('package-lock.json');
  const installed = lockedPackages('node_modules/.package-lock.json');
  // The entry with the empty path is the project itself, and optional packages may rightly be
  // absent on this platform. For the others the versions must be equal: 1.2.0 locked against 1.1.0
  // installed means a new install. Packages installed beyond the lock file go unnoticed.
  return Object.entries(wanted ?? {}).every(
    ([path, { version, optional }]) => path === '' || optional || installed?.[path]?.version === version,
  );
}

function lockedPackages(file) {
  try {
    return JSON.parse(readFileSync(join(root, file), 'utf8')).packages;
  } catch {
    // A list that cannot be read or parsed becomes null. On a fresh machine npm's list does not
    // exist yet, so the first required package already fails the comparison.
    return null;
  }
}

function installPrograms() {
  const wanted =
    process.env.DISPLAY || process.env.WAYLAND_DISPLAY ? programs : [...programs, virtualDisplay];
  // One of a program's names on the path is enough.
  const missing = wanted.filter(program => !program.names.some(onPath));
  if (missing.length === 0) return;

  const packages = missing.map(program => program.debian);
  // Installs by itself only as root and with apt-get at hand; otherwise it just prints the
  // command. The optional call covers platforms where process has no getuid.
  if (process.getuid?.() === 0 && onPath('apt-get')) {
    console.log(`Installing ${packages.join(', ')} …`);
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
    run('apt-get', ['update', '-qq'], env);
    run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...packages], env);
    return;
  }
  for (const program of missing) console.log(`Missing: ${program.names[0]}, which ${program.why}.`);
  console.log(`To install: sudo apt-get install ${packages.join(' ')}`);
  // Programs not marked as needed are only reported: without rg alone, setup goes on, while
  // without any browser it stops with status 1.
  if (missing.some(program => program.needed)) {
    console.error('The app cannot start without it.');
    process.exit(1);
  }
}

function onPath(name) {
  // accessSync throws when the file is absent or not executable, so each folder has its own try
  // and a miss moves on to the next. An empty PATH entry does not count, since joining it would
  // look in the current directory.
  return (process.env.PATH ?? '').split(delimiter).some(folder => {
    try {
      accessSync(join(folder, name), constants.X_OK);
      return folder !== '';
    } catch {
      return false;
    }
  });
}

function run(program, args, env = process.env) {
  const { status, error } = spawnSync(program, args, {
    cwd: root,
    env,
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  // The status is null when the program could not be started or was ended by a signal, so anything
  // but 0 is a failure and ends the whole setup. Of the program's output only its errors are
  // shown.
  if (status === 0) return;
  console.error(
    `"${program} ${args.join(' ')}" failed${error ? `: ${error.message}` : ` with status ${status}`}.`,
  );
  process.exit(1);
}
