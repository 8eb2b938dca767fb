// The house rules for imports: rooms import downwards, processes keep to each other's contracts, no circles,
// and what runs in pages reaches nothing of Node. Names both files of every breach.
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join, normalize } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));

/** What each room may import besides itself. */
const ground = ['foundation', 'bridge', 'policy', 'settings'];
/**
 * Entries are path prefixes below src/, matched with a slash after them. So 'executor/contract'
 * opens only that folder of executor to main, not the rest of the room. Folders that are not keys
 * here, such as entries, are not held to any room rule.
 */
const rooms = {
  foundation: [],
  bridge: ['foundation'],
  policy: ['foundation', 'bridge'],
  settings: ['foundation', 'bridge', 'policy'],
  platform: ['foundation'],
  confinement: ['foundation', 'policy'],
  git: [...ground, 'confinement'],
  main: [...ground, 'platform', 'confinement', 'git', 'executor/contract'],
  executor: [...ground, 'confinement', 'git'],
  fleet: [...ground, 'platform', 'confinement', 'git'],
  pages: ['bridge', 'foundation'],
};

/**
 * Has to be filled before the checks below, which all read it. Keys and relative targets share one
 * form, such as src/git/a.ts, so a target can be looked up as a key.
 */
const imports = new Map();
for (const file of await sourceFiles('src')) imports.set(file, await importsOf(file));

/**
 * Spreading runs each check to its end, so one run reports all breaches before the exit code is
 * set.
 */
const breaches = [...wrongRooms(), ...nodeInPages(), ...circles()];
for (const line of breaches) console.error(line);
if (breaches.length > 0) process.exitCode = 1;

/**
 * Type imports count here too, unlike in the other two checks. If src/pages/a.ts imports
 * ../policy/b.ts, the rest is policy/b.ts, which lies in neither pages, bridge nor foundation, so
 * it is a breach.
 */
function* wrongRooms() {
  for (const [file, found] of imports) {
    const room = file.split('/')[1];
    const allowed = rooms[room];
    if (!allowed || /\.test\.ts$/.test(file) || file.includes('/testing/')) continue;
    for (const { target } of found) {
      if (!target.startsWith('src/')) continue;
      const inside = target.slice('src/'.length);
      if (inside.startsWith(`${room}/`) || allowed.some(place => inside.startsWith(`${place}/`))) continue;
      yield `${file} must not import ${target}: ${room}/ may import ${allowed.join(', ') || 'nothing above it'}`;
    }
  }
}

/** Follows value imports from everything that runs in a page. */
function* nodeInPages() {
  const starts = [...imports.keys()].filter(
    file => /^src\/(bridge|pages|entries\/page-)/.test(file) && !/\.test\.ts$/.test(file),
  );
  // Serves as queue, visited set and trail in one: iterating a Map also reaches keys added during
  // the loop, and each value is the file that first led there. Starting files hold null, which
  // ends the walk in wayTo.
  const reachedFrom = new Map(starts.map(file => [file, null]));
  for (const file of reachedFrom.keys()) {
    for (const { target, typeOnly } of imports.get(file) ?? []) {
      if (typeOnly) continue;
      if (target.startsWith('node:')) yield `${file} imports ${target}, but runs in pages (${wayTo(file)})`;
      else if (imports.has(target) && !reachedFrom.has(target)) reachedFrom.set(target, file);
    }
  }
  function wayTo(file) {
    const way = [];
    for (let at = file; at; at = reachedFrom.get(at)) way.push(at);
    return way.reverse().join(' → ');
  }
}

/**
 * Depth-first search in which a file is unseen, open (on the current path) or done. Meeting an
 * open file closes a circle: with path a, b, c and c importing b, the slice gives b → c → b. Done
 * files are not entered again.
 */
function* circles() {
  const state = new Map();
  const path = [];
  const found = [];
  function visit(file) {
    state.set(file, 'open');
    path.push(file);
    for (const { target, typeOnly } of imports.get(file) ?? []) {
      if (typeOnly || !imports.has(target)) continue;
      if (state.get(target) === 'open') found.push([...path.slice(path.indexOf(target)), target].join(' → '));
      else if (!state.has(target)) visit(target);
    }
    path.pop();
    state.set(file, 'done');
  }
  for (const file of imports.keys()) if (!state.has(file)) visit(file);
  for (const circle of found) yield `Imports in a circle: ${circle}`;
}

/**
 * Finds imports by pattern, not by parsing. Only "import type" or "export type" makes one
 * typeOnly; a type marked inside the braces still counts as a value import. A dynamic import is
 * seen when its argument is a plain quoted string.
 */
async function importsOf(file) {
  const text = await readFile(join(root, file), 'utf8');
  const pattern =
    /^\s*(?:import|export)\s+(type\s)?(?:[^'";]*?\sfrom\s+)?['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]\s*\)/gm;
  return [...text.matchAll(pattern)].map(([, type, from, dynamic]) => {
    const name = from ?? dynamic;
    return {
      target: name.startsWith('.') ? normalize(join(dirname(file), name)) : name,
      typeOnly: Boolean(type),
    };
  });
}

async function sourceFiles(folder) {
  const entries = await readdir(join(root, folder), { withFileTypes: true, recursive: true });
  // The root ends with a slash, so cutting its length leaves src/… without a leading one.
  return entries
    .filter(entry => entry.isFile() && entry.name.endsWith('.ts'))
    .map(entry => join(entry.parentPath, entry.name).slice(root.length));
}
