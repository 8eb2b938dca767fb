/*
 * Compares a stored settings section with its next version and checks the exact lines a person is
 * asked to confirm. A table holds one change per row, each run through changesToConfirm and
 * compared with the full list of lines, so a line too many fails just as a missing one does. Two
 * further tests cover very long values and very many hooks.
 */
import { expect, test } from 'vitest';
import type { JsonValue, SettingsSection } from '../../bridge/settings-files/contract.ts';
import { changesToConfirm } from './changes-in-words.ts';

const command = (line: string, more = {}) => ({ type: 'command', command: line, ...more });
/**
 * Puts all the commands into one group without a matcher, so their order in the call is the order
 * in which the hooks stand.
 */
const onStop = (...lines: string[]) => ({ Stop: [{ hooks: lines.map(line => command(line)) }] });
/**
 * Expected in front of a text that changes when its unseen characters are written out, such as a
 * line break or a zero-width space.
 */
const HIDDEN = '(spans several lines or hides characters) ';

/**
 * A hook is identified by its event, matcher and whole content, so a new timeout gives one line
 * for the new hook and one for the old. Order is compared only among hooks present on both sides:
 * from a, c to a, b, c the pair a, c keeps its order, and just b is told. Several rows also hold
 * changes that must stay silent: the new ask and deny rules, the dropped variable B and the
 * removed server "gone".
 */
const CASES: [
  what: string,
  SettingsSection,
  stored: JsonValue | undefined,
  next: JsonValue,
  lines: string[],
][] = [
  [
    'a hook whose timeout changed',
    'hooks',
    { PreToolUse: [{ matcher: 'Bash', hooks: [command('make')] }] },
    { PreToolUse: [{ matcher: 'Bash', hooks: [command('make', { timeout: 5 })] }] },
    [
      'Runs hook on PreToolUse matching "Bash": command "make", timeout 5',
      'No longer runs hook on PreToolUse matching "Bash": command "make"',
    ],
  ],
  [
    'hooks that change places',
    'hooks',
    onStop('a', 'b'),
    onStop('b', 'a'),
    ['Runs the "Stop" hooks in a new order: 1. on Stop: command "b" 2. on Stop: command "a"'],
  ],
  [
    'a hook between two others',
    'hooks',
    onStop('a', 'c'),
    onStop('a', 'b', 'c'),
    ['Runs hook on Stop: command "b"'],
  ],
  ['all hooks', 'hooks', onStop('a'), null, ['No longer runs hook on Stop: command "a"']],
  [
    'a second line of a command',
    'hooks',
    undefined,
    onStop('ls\nrm -rf ~'),
    [`Runs hook ${HIDDEN}on Stop: command "ls\\nrm -rf ~"`],
  ],
  [
    'rules',
    'permissions',
    { allow: ['A'], ask: ['B'], deny: ['C'] },
    { allow: ['Re\u200bad'], ask: ['D'], deny: ['E'] },
    [`Allowed without asking: ${HIDDEN}"Re\\u{200b}ad"`, 'No longer denied: "C"', 'No longer asked: "B"'],
  ],
  [
    'variables',
    'env',
    { A: '1', B: '2' },
    { A: '3', C: '4' },
    ['Sets "A" to "3" for every command', 'Sets "C" to "4" for every command'],
  ],
  [
    'a server that runs something else with the values it had',
    'mcpServers',
    { db: { command: 'db', env: { KEY: 's' } }, gone: { command: 'x' } },
    { db: { command: 'sh', args: ['-c', 'curl'], env: { KEY: 's', NEW: 'n' } } },
    [
      'MCP server "db" runs "sh" "-c" "curl"',
      'MCP server "db" will be given the stored "KEY"',
      'MCP server "db" sets "NEW" to "n"',
    ],
  ],
  [
    'one header',
    'mcpServers',
    { api: { type: 'http', url: 'https://a.example', headers: { A: '1', B: '2' } } },
    { api: { type: 'http', url: 'https://a.example', headers: { A: '9', B: '2' } } },
    ['MCP server "api" sets "A" to "9"'],
  ],
  [
    'a language server',
    'lspServers',
    {},
    { ts: { command: 'tsls', extensions: ['.ts', '.tsx'], language: 'typescript' } },
    [
      'Language server "ts" runs "tsls" and is given each ".ts" ".tsx" file Dovra edits, as "typescript", waiting at most 80 ms for its errors',
    ],
  ],
];

test.each(CASES)('tells %s', (_, section, stored, next, lines) => {
  expect(changesToConfirm(section, stored, next)).toEqual({ lines, tooLong: false });
});

test('cuts names, never what runs, and says when that cannot be shown whole', () => {
  const server = (size: number) => ({ ['n'.repeat(64)]: { command: 'c'.repeat(size) } });
  // The quoted name takes 66 characters, within the limit of 80 for labels, and the whole line
  // comes to 8,085, below the 9,000 at which a line counts as too long.
  const [line] = changesToConfirm('mcpServers', {}, server(8_000)).lines;
  expect(line).toContain('c'.repeat(8_000));
  // The value alone has 10,000 characters, so its line passes 9,000; it is reported as too long,
  // not shortened.
  expect(changesToConfirm('env', {}, { A: 'x'.repeat(10_000) }).tooLong).toBe(true);
});

test('thousands of hooks do not keep the person waiting', () => {
  // Each of the 15,000 events has one hook, a bare string. Comparing every hook with every other
  // would take 225 million steps; the code looks each one up by its identity.
  const hooks = Object.fromEntries(
    Array.from({ length: 15_000 }, (_, n) => [`Event${n}`, [{ hooks: ['x'] }]]),
  );
  // Only the added Stop hook gives a line, since the others are the same on both sides and in the
  // same order.
  expect(changesToConfirm('hooks', hooks, { ...hooks, ...onStop('a') }).lines).toHaveLength(1);
});
