/*
 * Checks that a writer process killed at random moments leaves each of its two files whole,
 * holding either the old number or the next. The writer is bundled once into a temporary folder
 * and then run again and again by plain Node, each time on the same two files. What it reported
 * before dying is compared with what the files hold, and the files then become the starting point
 * of the next round.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isTempBesideName } from './temp-names.ts';

const REPLACEMENTS = 1_000;
const SIDE_BY_SIDE = 5;
const FILES = ['waiting', 'blocking'] as const;
/** Replaces both files with the next number, over and over, and reports each once it is done. */
const WRITER = `
  import { readFileSync, writeSync } from 'node:fs';
  import { replaceAtomically } from './atomic-write.ts';
  import { writeFileAtomicallySync } from './atomic-write-sync.ts';
  const [waiting, blocking] = process.argv.slice(2);
  const next = file => parseInt(readFileSync(file, 'utf8')) + 1;
  const text = number => (number + '\\n').repeat(4000);
  for (;;) {
    const [a, b] = [next(waiting), next(blocking)];
    await replaceAtomically(waiting, text(a));
    writeSync(1, 'waiting ' + a + '\\n');
    writeFileAtomicallySync(blocking, text(b), 0o600);
    writeSync(1, 'blocking ' + b + '\\n');
  }
`;

let top: string;
let writer: string;
beforeAll(async () => {
  top = mkdtempSync(join(tmpdir(), 'larkpin-killed-while-writing-'));
  writer = join(top, 'writer.mjs');
  await build({
    stdin: { contents: WRITER, resolveDir: import.meta.dirname, loader: 'ts' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: writer,
    logLevel: 'error',
  });
});
afterAll(() => rmSync(top, { recursive: true, force: true }));

test('a process killed at any moment leaves the old text or the new one', async () => {
  // Side by side, because most of the time goes into waiting for the disk.
  await Promise.all(Array.from({ length: SIDE_BY_SIDE }, (_, index) => killOften(join(top, String(index)))));
});

async function killOften(folder: string): Promise<void> {
  const done = { waiting: 0, blocking: 0 };
  mkdirSync(folder);
  for (const file of FILES) writeFileSync(join(folder, file), '0\n');

  // Each folder goes on until its two numbers add up to 200, that is 1,000 divided by 5.
  for (let kills = 1; done.waiting + done.blocking < REPLACEMENTS / SIDE_BY_SIDE; kills++) {
    await killedAfter(10 + Math.random() * 60, folder, done);
    for (const file of FILES) {
      const lines = new Set(readFileSync(join(folder, file), 'utf8').trim().split('\n').map(Number));
      // The writer repeats one number on 4,000 lines, so a second number here would mean a mix of
      // two texts.
      expect(lines.size).toBe(1);
      const [left = -1] = lines;
      // A kill can fall between the replacement and its report: after "waiting 7" the file may
      // hold 7 or already 8.
      expect([done[file], done[file] + 1]).toContain(left);
      done[file] = left;
    }
    const others = readdirSync(folder).filter(name => name !== 'waiting' && name !== 'blocking');
    expect(others.filter(name => !isTempBesideName(name))).toEqual([]);
    // The writer replaces one file at a time, so a kill strands at most one temporary file.
    expect(others.length).toBeLessThanOrEqual(kills);
  }
}

/** Runs the writer and kills it a random moment after this many reports. */
async function killedAfter(reports: number, folder: string, done: Record<(typeof FILES)[number], number>) {
  const files = FILES.map(file => join(folder, file));
  const child = spawn(process.execPath, [writer, ...files], { stdio: ['ignore', 'pipe', 'inherit'] });
  let output = '';
  let seen = 0;
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    output += text;
    seen += text.split('\n').length - 1;
    // The extra delay of up to 4 ms lets the kill land inside a write, not just after a report.
    if (seen >= reports) setTimeout(() => child.kill('SIGKILL'), Math.random() * 4);
  });
  // Waits for "close", not "exit", because only then has the output been read to its end.
  const [, signal] = await once(child, 'close');
  expect(signal).toBe('SIGKILL');
  for (const [, file, number] of output.matchAll(/^(waiting|blocking) (\d+)\n/gm)) {
    done[file as 'waiting' | 'blocking'] = Number(number);
  }
}
