// Two people's day with the app in a few minutes: calls, terminals, folders shared and taken back, and what can go
// wrong meanwhile. Fails when an answer is lost or wrong, and when something is left behind or keeps growing. Its
// argument is the number of minutes. Run it on a display, after `npm run build`:
// npx esbuild bench/day-of-work.ts --bundle --packages=external --platform=node --format=esm --outfile=dist/local-services/day.mjs
// node dist/local-services/day.mjs 3
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { createLocalServices } from '../local-services/create-local-services.ts';
import { ROUTES } from '../local-services/routes.ts';
import { pause } from '../src/foundation/async/timers.ts';
import { createAssistant } from '../test/testing/assistant.ts';
import { memoryOf, openFilesOf, until } from '../test/testing/processes.ts';
import { createPersonsComputer } from '../test/testing/running-app.ts';

const MINUTES = Number(process.argv[2] ?? 3);
const CALLS_IN_ROUND = 100;
const CALLS_AT_ONCE = 4;
const LARGE = 'x'.repeat(3_000_000);
const WORDS = `${'bean\nrose\n'.repeat(500)}tulip\n`;
const TULIP = { file: 'words', line_number: 1001, line: 'tulip' };

const stateFolder = mkdtempSync(join(tmpdir(), 'larkpin-day-'));
const stateFile = join(stateFolder, 'services.json');
let services = await createLocalServices({ stateFile });
const done = { calls: 0, terminals: 0, sharings: 0, troubles: 0 };
const wrong: string[] = [];
const samples: Record<string, number>[] = [];
/** A page that is lost again before it has stood for ten seconds gives way to the error page. */
const STANDS_MS = 11_000;
let pagesStandAt = 0;

// Inês has all the accidents: Mara's processes live through the day, and would show what grows.
const mara = await arrive('Mara');
const ines = await arrive('Inês');
const people = [mara, ines];

/** They happen while both work, and nobody may notice. */
const troubles = [
  async () => people.map(({ dovra }) => services.calls.disconnect(dovra.device)),
  async () => {
    services.faults.next(ROUTES.accept, { status: 503 }, 3);
    services.faults.next(ROUTES.result, { status: 429, retryAfterSeconds: 1 }, 3);
    services.faults.next(ROUTES.result, 'drop', 3);
  },
  () => mara.screen.afterReload(mara.screen.reload),
  async () => {
    // If the pages came back 4 seconds ago, 7 seconds are left to wait. A kill before that would
    // bring the error page instead of a reloaded one.
    await pause(pagesStandAt - performance.now());
    await ines.screen.afterReload(ines.computer.killPages);
    pagesStandAt = performance.now() + STANDS_MS;
  },
];

/** They end the calls that run, so they happen between two rounds. */
const accidents = [
  async () => {
    // Keeps the port of each service by name: the running apps got their addresses at the start,
    // so the new services must answer at the same ones.
    const ports = Object.entries(services.urls).map(([name, url]) => [name, Number(new URL(url).port)]);
    await services.close();
    services = await createLocalServices({ stateFile, ports: Object.fromEntries(ports) });
    // The old assistants were made with the services that have just closed, so both people get a
    // new one.
    for (const person of people) person.dovra = await createAssistant(services, person.screen);
  },
  async () => {
    const { computer, screen } = ines;
    const executor = computer.processes().find(({ command }) => command === 'Dovra device');
    process.kill(executor!.pid, 'SIGKILL');
    await screen.see('header .status[data-status=off]');
    await screen.click('This computer');
    await screen.click('Connect', '.page');
    await screen.click('Work in garden');
  },
];

try {
  // The clock is read only between rounds, so a round that has begun runs to its end, even past
  // the time.
  for (const end = performance.now() + MINUTES * 60_000; performance.now() < end; ) {
    // Each full round pushes one sample, so the number of samples is also the number of the round,
    // from 0.
    const round = samples.length;
    // The trouble runs beside the work of both people, and the round waits for all three. With
    // four troubles, round 5 takes the one at index 1.
    await Promise.all([...people.map(person => work(person, round)), troubles[round % troubles.length]!()]);
    done.troubles += 1;
    // Accidents follow rounds 2, 5, 8 and so on, when no call of the round runs any more. Round 2
    // gives floor(2 / 3) = 0, the restart; round 5 gives 1, the kill; round 8 gives 2 % 2 = 0, the
    // restart again.
    if (round % 3 === 2) {
      await accidents[Math.floor(round / 3) % accidents.length]!();
      done.troubles += 1;
    }
    // The sample waits until both are connected again, or it could miss an executor that is just
    // starting.
    await Promise.all(people.map(isReady));
    samples.push(sampleOf(mara));
  }
} catch (error) {
  // A failure ends the rounds but not the run: it is noted, the text of both screens is printed,
  // and the checks below still happen.
  wrong.push(String(error));
  for (const { screen } of people) console.log(await screen.look(() => document.body.textContent));
}

for (const { app, computer } of people) {
  if ((await app.quit()) !== 0) wrong.push('a quit did not end well');
  for (const { command } of computer.processes()) wrong.push(`left running: ${command}`);
  for (const name of computer.temporaryFiles()) wrong.push(`left behind: ${name}`);
  await computer.end();
}
await services.close();
rmSync(stateFolder, { recursive: true });

console.log(done);
/**
 * Ten samples give quarters of 3: the second is samples 3 to 5, the last 7 to 9. The first quarter
 * is not compared, so growth while the app warms up does not count.
 */
const quarter = Math.ceil(samples.length / 4);
const [second, last] = [samples.slice(quarter, 2 * quarter), samples.slice(-quarter)];
console.table(
  Object.fromEntries(
    Object.keys(samples[0]!).map(what => {
      const [before, after] = [second, last].map(some => median(some.map(sample => sample[what]!)));
      // A quarter more plus 5 is allowed: 100 MiB may become 130, and 4 files may become 10. The
      // fixed part keeps small counts from failing over one or two more.
      if (after! > before! * 1.25 + 5) wrong.push(`${what} grew from ${before} to ${after}`);
      return [what, { 'first round': samples[0]![what], 'second quarter': before, 'last quarter': after }];
    }),
  ),
);
console.log(wrong.length === 0 ? 'Nothing was lost, wrong or left behind.' : wrong.slice(0, 20));
process.exitCode = wrong.length === 0 ? 0 : 1;

/** Signs in, shares a folder, and is ready for work. */
async function arrive(name: string) {
  const computer = await createPersonsComputer();
  computer.pickNext(computer.folder('garden', { large: LARGE, words: WORDS }));
  const app = computer.start(services.env);
  const screen = await app.screen();
  await screen.click('Sign in');
  await screen.click(name);
  await screen.click('Share a folder');
  await screen.see('.folder[data-folder=garden]');
  await screen.see('header .status[data-status=open]');
  return { name, computer, app, screen, dovra: await createAssistant(services, screen) };
}

type Person = Awaited<ReturnType<typeof arrive>>;

async function isReady({ screen, dovra }: Person): Promise<void> {
  await until('the connection', () => services.calls.isConnected(dovra.device));
  await screen.see('header .status[data-status=open]');
}

/** Dovra works all the time, the person uses the terminal, and at the end takes the folder back and shares it anew. */
async function work(person: Person, round: number): Promise<void> {
  let next = 0;
  const lane = async () => {
    // The lanes share one counter. next++ is done before the call gives way, so no number is taken
    // twice, and a slow call holds up only its own lane.
    while (next < CALLS_IN_ROUND) await callOnce(person, round, next++);
  };
  await Promise.all([
    ...Array.from({ length: CALLS_AT_ONCE }, lane),
    round % 4 < 2 && useTerminal(person, round),
  ]);
  // Comes after all calls and the terminal have ended, since they need the folder shared. Rounds 0
  // and 1 of every four get here.
  if (round % 4 < 2) await shareAnew(person);
}

async function callOnce({ name, dovra }: Person, round: number, number: number): Promise<void> {
  // The number is unique within a person's round, so two lanes do not write the same file; the
  // round in the text exposes an answer left from an earlier round.
  const file = `notes/${number}`;
  const text = `${name}, round ${round}`;
  const steps: [expected: object, answer: ReturnType<typeof dovra.call>][] = [];
  switch (number % 5) {
    case 0:
      steps.push([{ ok: true }, dovra.call('fs_write', { rel_path: file, content: text })]);
      // The read must not start before the write has ended, or it could get the old text.
      await steps[0]![1];
      steps.push([{ text }, dovra.read(file)]);
      break;
    case 1:
      steps.push([{ matches: [TULIP] }, dovra.search('^tul[a-z]+$')]);
      break;
    case 2:
      steps.push([{ ok: true }, dovra.call('fs_list_dir', { rel_dir: '.' })]);
      break;
    case 3:
      steps.push([
        { text: LARGE },
        dovra.call('fs_read_text', { rel_path: 'large', max_chars: LARGE.length }),
      ]);
      break;
    default:
      steps.push([
        { matches: ['words'] },
        dovra.call('fs_glob', { pattern: 'w*s', after_path: '', max_results: 9 }),
      ]);
  }
  for (const [expected, answer] of steps) {
    const ending = await answer;
    done.calls += 1;
    // An unanswered call leaves an empty envelope, so every expected key fails. Keys beyond the
    // expected ones are not compared.
    const envelope = ending.outcome === 'answered' ? ending.envelope : {};
    const isRight = Object.entries(expected).every(([key, value]) => isDeepStrictEqual(envelope[key], value));
    if (!isRight) wrong.push(`round ${round}, call ${number}: ${JSON.stringify(ending).slice(0, 200)}`);
  }
}

async function useTerminal({ screen }: Person, round: number): Promise<void> {
  await screen.click('Terminal');
  await screen.click('Open a terminal in garden');
  await screen.click('Allow');
  await screen.see('.terminal-question', 'Close');
  // The shell has to do the sum: round 1 types round-$((1 + 1000)) and must see round-1001, which
  // the typed line itself does not contain.
  await screen.type(`echo round-$((${round} + 1000))`);
  await screen.press('Enter');
  await screen.see('.xterm-rows', `round-${round + 1000}`);
  await screen.click('Close', '.terminal-panel');
  await screen.see('.xterm-rows', 'The shell ended');
  await screen.click('Work in garden');
  done.terminals += 1;
}

async function shareAnew({ screen }: Person): Promise<void> {
  await screen.click('Stop sharing');
  await screen.click('Share a folder');
  await screen.see('.folder[data-folder=garden]');
  done.sharings += 1;
}

function sampleOf({ computer, app }: Person): Record<string, number> {
  const all = computer.processes();
  const executor = all.find(({ command }) => command === 'Dovra device')?.pid ?? 0;
  const pages = all.filter(({ command }) => command.includes('--type=renderer'));
  return {
    'main process, MiB': Math.round(memoryOf(app.pid)),
    'executor, MiB': Math.round(memoryOf(executor)),
    'pages, MiB': Math.round(pages.reduce((sum, { pid }) => sum + memoryOf(pid), 0)),
    'main process, open files': openFilesOf(app.pid).length,
    'executor, open files': openFilesOf(executor).length,
    processes: all.length,
    'temporary files': computer.temporaryFiles().length,
  };
}

/**
 * Sorts the given array in place, so callers pass a fresh one. An even count takes the upper
 * middle: 1, 2, 3, 4 gives 3. An empty list gives 0.
 */
function median(numbers: number[]): number {
  return numbers.sort((one, other) => one - other)[Math.floor(numbers.length / 2)] ?? 0;
}
