// Everything that must hold before a change lands: build, types, lint, import rules, unit tests, then the app
// itself, started for real. The last lines say what failed; the very last one counts.
import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setUp } from './setup.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
// Runs before the two imports below, which use await import() for that reason: a static import
// would be evaluated before any statement here, and so before setUp().
setUp();
const { buildAll } = await import('./build.mjs');
const { openDisplay } = await import('./display.mjs');

const reports = mkdtempSync(join(tmpdir(), 'larkpin-test-'));
const failures = [];
let passed = 0;

await step('build', buildAll);
// The three checks start once the build step has ended and run side by side. step() catches what
// they throw, so Promise.all waits for all three and one failure does not cut the others short.
await Promise.all([
  command('types', 'npx', ['tsc', '--noEmit']),
  command('lint', 'npx', ['biome', 'check', '--error-on-warnings', '.']),
  command('import rules', 'node', ['scripts/check-imports.mjs']),
]);
await tests('unit');
const display = await openDisplay();
await tests('app', display.env);
display.close();
rmSync(reports, { recursive: true, force: true });

if (failures.length > 0) console.log(`\nFailed:\n${failures.map(name => `  ${name}`).join('\n')}`);
console.log(`${passed} passed, ${failures.length} failed`);
process.exit(failures.length > 0 ? 1 : 0);

async function step(name, work) {
  try {
    await work();
    passed += 1;
  } catch (error) {
    console.error(error);
    failures.push(name);
  }
}

function command(name, program, args) {
  return step(name, async () => {
    const { code, output } = await run(program, args);
    if (code !== 0) throw new Error(`${name} failed:\n${output}`);
  });
}

async function tests(project, env = {}) {
  const file = join(reports, `${project}.json`);
  const args = [
    'vitest',
    'run',
    '--project',
    project,
    '--passWithNoTests',
    '--reporter=json',
    `--outputFile=${file}`,
  ];
  const { code, output } = await run('npx', args, env);
  const report = readReport(file);
  if (!report) {
    console.error(output);
    failures.push(`${project} tests did not run`);
    return;
  }
  passed += report.numPassedTests;
  const before = failures.length;
  for (const suite of report.testResults) {
    // root ends with a slash, since it comes from the URL "..", so the cut leaves a relative path:
    // with root /w/, /w/src/a.test.ts becomes src/a.test.ts.
    const file = suite.name.slice(root.length);
    const broken = suite.assertionResults.filter(test => test.status === 'failed');
    for (const test of broken) {
      failures.push(`${file}: ${test.fullName}`);
      console.error(`\n${file}: ${test.fullName}\n${test.failureMessages.join('\n')}`);
    }
    // A file that throws while it loads fails as a suite without one failed test in it. The reason
    // is then in suite.message, and the file itself is counted as the failure.
    if (suite.status === 'failed' && broken.length === 0) {
      failures.push(`${file} did not run`);
      console.error(`\n${file}\n${suite.message}`);
    }
  }
  // Catches a bad exit that no test or suite accounts for. Comparing with before keeps failures of
  // earlier steps from hiding it.
  if (code !== 0 && failures.length === before) {
    console.error(output);
    failures.push(`${project} tests ended with status ${code}`);
  }
}

function run(program, args, env = {}) {
  return new Promise(resolve => {
    const child = spawn(program, args, {
      cwd: root,
      env: { ...process.env, ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    const chunks = [];
    child.stdout.on('data', chunk => chunks.push(chunk));
    child.stderr.on('data', chunk => chunks.push(chunk));
    // A program that cannot be started ends here as code 1. Should close follow, its resolve has
    // no effect, because a promise settles once.
    child.on('error', error => resolve({ code: 1, output: error.message }));
    // code is null when a signal ended the child, which both callers treat as a failure because
    // they compare with 0.
    child.on('close', code => resolve({ code, output: Buffer.concat(chunks).toString() }));
  });
}

/**
 * A missing file and broken JSON both give null, which tests() reports as a run that did not
 * happen.
 */
function readReport(file) {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return null;
  }
}
