// Runs the app on this computer: what is missing is installed, the local services stand in for the maker's, and
// where there is no display the window opens on a virtual one.
import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { setUp } from './setup.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
setUp();
const { buildAll } = await import('./build.mjs');
const { openDisplay } = await import('./display.mjs');
const [display] = await Promise.all([openDisplay(), buildAll()]);
if (display.virtual) {
  console.log(
    `This computer has no display, so the window opens on a virtual one (DISPLAY=${display.env.DISPLAY}).`,
  );
  console.log(
    `To look at it, install x11vnc, run "x11vnc -localhost -display ${display.env.DISPLAY}", and open port 5900 in a VNC viewer.`,
  );
}

const services = startServices();
const addresses = await services.addresses;
const app = spawn(process.execPath, [join(root, 'dist', 'main.mjs'), ...process.argv.slice(2)], {
  env: { ...process.env, ...display.env, ...addresses, LARKPIN_LOCAL_SERVICES: '1' },
  stdio: 'inherit',
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => app.kill(signal));
endWithNpm();
app.on('exit', (code, signal) => {
  services.end();
  display.close();
  process.exitCode = code ?? (signal === 'SIGINT' || signal === 'SIGTERM' ? 0 : 1);
});

/** npm passes a signal only to the shell between us: ended with `kill`, it would leave the app running. */
function endWithNpm() {
  if (process.env.npm_lifecycle_event !== 'start') return;
  const parent = process.ppid;
  const watch = setInterval(() => {
    if (process.ppid === parent) return;
    clearInterval(watch);
    app.kill('SIGTERM');
  }, 500);
  watch.unref();
}

/** The stand-ins of the sign-in service, the API and the workspace page. They end with their input. */
function startServices() {
  const folder = join(
    process.env.XDG_STATE_HOME || join(homedir(), '.local', 'state'),
    'larkpin-local-services',
  );
  const child = spawn(process.execPath, [join(root, 'dist', 'local-services', 'main.mjs')], {
    env: { ...process.env, LARKPIN_LOCAL_SERVICES_FOLDER: folder },
    stdio: ['pipe', 'pipe', 'inherit'],
    // Out of reach of Ctrl+C: the app still speaks to them while it quits.
    detached: true,
  });
  const addresses = new Promise((resolve, reject) => {
    const lines = createInterface({ input: child.stdout });
    lines.once('line', line => resolve(JSON.parse(line)));
    child.once('error', reject);
    child.once('exit', () => reject(new Error('The local services ended before they were ready.')));
  });
  return { addresses, end: () => child.stdin.end() };
}
