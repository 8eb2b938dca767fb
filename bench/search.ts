/*
 * Plants a tree of word files in a temporary folder, bundles the search worker, and lets it and
 * command line tools answer the same questions there. Each contest pairs one of our searches with
 * a command; the two run in turns, their counts are compared, and the best times become a table
 * row. A ratio above its contest's limit sets the exit code once the whole table is printed, while
 * a failed search or a different count throws and ends the run at once. The commands it names must
 * be installed.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import type { SearchFailure } from '../src/executor/search/search-request.ts';
import { createSearchRunner } from '../src/executor/search/search-runner.ts';

/**
 * Searches 50,000 files beside other tools that do the same work on one thread, and fails when a search takes longer
 * than it may: never longer than Python, at most twice as long as the tools made for nothing else.
 */

const FILES = 50_000;
const FILES_PER_FOLDER = 20;
const ROUNDS = 3;
const ENDINGS = ['ts', 'js', 'md', 'json', 'py', 'txt'];
const WORDS =
  'const let return function value index user result error message config handler request response buffer stream folder search pattern line match import export default async await promise string number boolean null undefined window document event listener update render state props'.split(
    ' ',
  );

/**
 * Prints one line for each matching line, which is what held counts.
 */
const GREP_IN_PYTHON = `
import os, re, sys
pattern = re.compile(sys.argv[1])
for folder, folders, names in os.walk(sys.argv[2]):
    folders.sort()
    for name in sorted(names):
        with open(os.path.join(folder, name), encoding="utf-8", errors="replace") as file:
            for number, line in enumerate(file, 1):
                if pattern.search(line):
                    print(folder, name, number, line, end="")
`;

interface Contest {
  label: string;
  ours(): Promise<{ matches: unknown[] } | SearchFailure>;
  other: string[];
  /** How many times the other's time we may take. */
  allowed: number;
  /** The most matches that our answer may hold. */
  most?: number;
}

async function main(): Promise<void> {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'search-bench-')));
  try {
    plantTree(root);
    const rows = [];
    for (const contest of contestsIn(root, await searchRunner())) rows.push(await held(contest));
    console.table(rows);
    if (rows.some(({ ratio, allowed }) => ratio > allowed)) process.exitCode = 1;
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}

void main();

function contestsIn(ws: string, runner: ReturnType<typeof createSearchRunner>): Contest[] {
  // Far above what the tree holds, such as a million files against 50,000, so that ours can find
  // as much as the other tool prints.
  const limits = {
    max_results: 1e7,
    max_files: 1e6,
    max_file_bytes: 1e7,
    line_chars: 500,
    budget_s: 100,
    search_timeout_s: 10,
  };
  // Returns a function, so the search starts only when held times it.
  const grep = (pattern: string) => () =>
    runner.grep({ kind: 'grep', ws, searchPath: '.', pattern, afterPath: '', afterLine: 0, limits });
  const python = (pattern: string): Contest => ({
    label: `grep ${pattern}`,
    ours: grep(pattern),
    other: ['python3', '-c', GREP_IN_PYTHON, pattern, ws],
    allowed: 1,
  });
  const ripgrep = (pattern: string): Contest => ({
    label: `grep ${pattern}`,
    ours: grep(pattern),
    other: ['rg', '-j1', '--no-ignore', '--hidden', '-n', pattern, ws],
    allowed: 2,
  });
  // Ours stops at a page while the other lists everything, so most lowers the expected count to
  // the page.
  const glob = (maxResults: number, other: string[]): Contest => ({
    label: `glob **/*.ts, pages of ${maxResults}`,
    ours: () => runner.glob({ kind: 'glob', ws, pattern: '**/*.ts', afterPath: '', maxResults }),
    other,
    allowed: 2,
    most: maxResults,
  });
  return [
    ripgrep('needle_value'),
    ripgrep('needle_(value|other) = \\d+'),
    ripgrep('(?i)NEEDLE_value'),
    python('needle_value'),
    python('\\d{3}'),
    python('^\\s*[a-z]+ing\\b'),
    glob(1000, ['fdfind', '-j1', '-u', '\\.ts$', ws]),
    glob(1000, ['find', ws, '-name', '*.ts']),
    // A page comes newest first, so the other is asked for the times too.
    glob(FILES, ['find', ws, '-name', '*.ts', '-printf', '%T@ %P\\n']),
  ];
}

/** The best of several rounds for each side, taken in turns so that a busy moment meets both. */
async function held({ label, ours, other, allowed, most = FILES * 100 }: Contest) {
  const [command, ...args] = other as [string, ...string[]];
  let mine = Number.POSITIVE_INFINITY;
  let theirs = Number.POSITIVE_INFINITY;
  for (let round = 0; round < ROUNDS; round++) {
    const [found, took] = await timed(ours);
    // The default buffer of 1 MiB would be too small for the longest outputs, and execFileSync
    // would throw.
    const [printed, itTook] = await timed(() => execFileSync(command, args, { maxBuffer: 2 ** 30 }));
    if ('error' in found) throw new Error(`${label}: ${found.error}`);
    // The output ends with a line break, so the last piece is empty and not a match.
    const lines = printed.toString().split('\n').length - 1;
    // If find prints 8,000 lines, a page of 1,000 must hold exactly 1,000 matches. A quick search
    // that misses something thus fails instead of winning.
    if (found.matches.length !== Math.min(lines, most)) {
      throw new Error(`${label}: ${found.matches.length} found, ${lines} by ${command}`);
    }
    mine = Math.min(mine, took);
    theirs = Math.min(theirs, itTook);
  }
  return {
    search: label,
    ms: mine,
    beside: command,
    'its ms': theirs,
    ratio: rounded(mine / theirs),
    allowed,
  };
}

async function timed<T>(run: () => T | Promise<T>): Promise<[result: T, ms: number]> {
  const started = performance.now();
  const result = await run();
  return [result, Math.round(performance.now() - started)];
}

function rounded(ratio: number): number {
  return Math.round(ratio * 100) / 100;
}

async function searchRunner() {
  const { outputFiles } = await build({
    entryPoints: ['src/entries/search-worker.ts'],
    bundle: true,
    platform: 'node',
    format: 'cjs',
    target: 'node20',
    minifyWhitespace: true,
    write: false,
  });
  return createSearchRunner(outputFiles[0]!.text);
}

/** The same tree every time: 3 KB of words in most files, a needle in one of a hundred. */
function plantTree(top: string): void {
  // With a fixed seed each number follows from the last, so the order of the calls to below shapes
  // the whole tree. The first call gives 7 * 48271 = 337897, and 337897 % 110 = 87 makes the first
  // file 97 lines long.
  let seed = 7;
  const below = (limit: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % limit;
  };
  const line = () =>
    '  '.repeat(below(4)) + Array.from({ length: 2 + below(9) }, () => WORDS[below(WORDS.length)]).join(' ');
  let folder = top;
  for (let index = 0; index < FILES; index++) {
    if (index % FILES_PER_FOLDER === 0) {
      const number = index / FILES_PER_FOLDER;
      const way = [`package-${number % 40}`, `module-${number % 25}`, `part-${number % 7}`];
      // Folder 5 has 5 % 3 = 2 and lies in package-5/module-5/part-5; folder 45 has 0 and lies
      // right in package-5. So the depth varies.
      folder = join(top, ...way.slice(0, 1 + (number % 3)), `folder-${number}`);
      mkdirSync(folder, { recursive: true });
    }
    const lines = Array.from({ length: 10 + below(110) }, line);
    if (below(100) === 0) lines.splice(below(lines.length), 0, 'needle_value = 42');
    // The index keeps names apart when the word and ending repeat.
    const name = `${WORDS[below(WORDS.length)]}-${index}.${ENDINGS[below(ENDINGS.length)]}`;
    writeFileSync(join(folder, name), `${lines.join('\n')}\n`);
  }
}
