// From the start of the app's process until the screen shows the workspace, beside the installed browser on its own
// with the same page. Fails when the app takes more than twice as long. Run it on a display, after `npm run build`:
// npx esbuild bench/start.ts --bundle --packages=external --platform=node --format=esm --outfile=dist/local-services/start.mjs
// node dist/local-services/start.mjs
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { createLocalServices } from '../local-services/create-local-services.ts';
import { findBrowser } from '../src/platform/chromium/browser-programs.ts';
import { colorAt, withScreen } from '../test/platform/person.ts';
import { until } from '../test/testing/processes.ts';
import { createPersonsComputer } from '../test/testing/running-app.ts';

const RUNS = 11;
/** Inside both windows, where the page shows nothing but its ground. */
const PLACE = [300, 800] as const;
const SETTLED_MS = 2_000;

type Start = () => () => Promise<unknown>;

const services = await createLocalServices();
const computer = await createPersonsComputer();
const browser = await findBrowser('linux', process.env);
const results = await withScreen(async (client, root) => {
  const look = () => colorAt(client, root, ...PLACE);
  const empty = await look();

  /** The first start makes the profile and is not counted. It tells what the page looks like when all is there. */
  async function groundOf(start: Start): Promise<string> {
    const quit = start();
    let ground = empty;
    let since = 0;
    await until('a page that stays as it is', async () => {
      const now = await look();
      if (now !== ground) since = performance.now();
      ground = now;
      return now !== empty && performance.now() - since > SETTLED_MS;
    });
    await leave(quit);
    return ground;
  }

  async function msUntil(ground: string, start: Start): Promise<number> {
    const started = performance.now();
    const quit = start();
    while ((await look()) !== ground);
    const ms = performance.now() - started;
    await leave(quit);
    return ms;
  }

  async function leave(quit: () => Promise<unknown>): Promise<void> {
    await quit();
    await computer.allEnded();
    await until('an empty screen', async () => (await look()) === empty);
  }

  const grounds = [await groundOf(startApp), await groundOf(startBrowser)] as const;
  const times: { app: number; alone: number }[] = [];
  while (times.length < RUNS) {
    times.push({ app: await msUntil(grounds[0], startApp), alone: await msUntil(grounds[1], startBrowser) });
  }
  return times;
});
await computer.end();
await services.close();

const app = summary(results.map(time => time.app));
const alone = summary(results.map(time => time.alone));
console.table({ 'the app': app, 'the browser alone': alone });
console.log(`The app takes ${(app.median / alone.median).toFixed(2)} times as long.`);
process.exitCode = app.median > 2 * alone.median ? 1 : 0;

function startApp() {
  return computer.start(services.env).quit;
}

function startBrowser() {
  const args = [
    `--user-data-dir=${join(computer.home, 'browser-alone')}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--window-position=80,50',
    '--window-size=1440,900',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    services.urls.workspace,
  ];
  const child = spawn(browser!, args, { stdio: 'ignore' });
  const ended = new Promise(resolve => child.once('exit', resolve));
  return () => {
    child.kill('SIGTERM');
    return ended;
  };
}

function summary(times: number[]) {
  const sorted = times.map(Math.round).sort((one, other) => one - other);
  return { fastest: sorted[0]!, median: sorted[Math.floor(sorted.length / 2)]!, slowest: sorted.at(-1)! };
}
