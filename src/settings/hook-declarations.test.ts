import { describe, expect, test } from 'vitest';
import { hooksOf, jsonSizeBound } from './hook-declarations.ts';
import type { HookEvent } from './hook-events.ts';
import { classifyMatcher, matcherNeedsBoundedRun } from './hook-matchers.ts';

const FILE = '.larkpin/settings.json';
const run = { type: 'command', command: 'true' };
const sectionOf = (event: string, hooks: unknown[], matcher?: unknown) => ({
  hooks: { [event]: [{ hooks, ...(matcher !== undefined && { matcher }) }] },
});
const read = (event: HookEvent, entry: object) => hooksOf(sectionOf(event, [entry]), FILE);

describe('what a hook says', () => {
  test.each([
    ['PreToolUse', { ...run, timeout: 0.2 }, { command: 'true', timeoutS: 1 }],
    ['PreToolUse', { ...run, timeout: 1000 }, { command: 'true', timeoutS: 600 }],
    ['SessionEnd', { ...run, timeout: 1000 }, { command: 'true', timeoutS: 60 }],
    ['Stop', { ...run, timeout: null, async: false, shell: 'bash' }, { command: 'true', timeoutS: 60 }],
    [
      'Stop',
      { ...run, onFailure: 'block', inputShape: 'verudo-code' },
      { command: 'true', timeoutS: 60, failClosed: true, verudo: true, file: FILE },
    ],
    [
      'Stop',
      { type: 'prompt', prompt: 'Done?', model: 'small' },
      { command: '', timeoutS: 30, prompt: { text: 'Done?', model: 'small', continueOnBlock: false } },
    ],
    [
      'Stop',
      { type: 'agent', prompt: 'Done?', continueOnBlock: 'yes' },
      { command: '', timeoutS: 60, prompt: { text: 'Done?', continueOnBlock: true, agent: true } },
    ],
    [
      'UserPromptSubmit',
      { type: 'http', url: 'https://a.example/', headers: { 'X-Key': '$KEY' }, allowedEnvVars: ['KEY'] },
      {
        command: '',
        timeoutS: 30,
        http: { url: 'https://a.example/', headers: { 'X-Key': '$KEY' }, allowedEnvVars: ['KEY'] },
      },
    ],
    [
      'SessionEnd',
      { type: 'mcp_tool', server: 'notes', tool: 'add', input: { a: [1] } },
      { command: '', timeoutS: 60, mcpTool: { server: 'notes', tool: 'add', input: { a: [1] } } },
    ],
  ] as const)('%s: %j', (event, entry, hook) => {
    expect(read(event, entry)).toEqual({ hooks: [{ event, matcher: '', ...hook }], skipped: [] });
  });
});

describe('hooks that are left out leave the others alone', () => {
  test.each([
    [
      'SessionStart',
      { type: 'prompt', prompt: 'x' },
      'a "prompt" hook of SessionStart (Verudo Code runs no prompt hooks on SessionStart)',
    ],
    [
      'PreCompact',
      { type: 'agent', prompt: 'x' },
      'an "agent" hook of PreCompact (Verudo Code runs no agent hooks on PreCompact)',
    ],
    [
      'SessionStart',
      { type: 'http', url: 'https://a.example' },
      'an "http" hook of SessionStart (Verudo Code runs no HTTP hooks on SessionStart)',
    ],
    [
      'Stop',
      { type: 'python' },
      'a "python" hook of Stop (Dovra runs only "command", "prompt", "http", "mcp_tool", and "agent" hooks)',
    ],
    [
      'Stop',
      { ...run, if: 'x' },
      'a hook of Stop with an "if" filter (Verudo Code runs it only on tool events)',
    ],
  ] as const)('%s: %j', (event, entry, notice) => {
    const { hooks, skipped } = hooksOf(sectionOf(event, [run, entry]), FILE);
    expect(hooks).toHaveLength(1);
    expect(skipped).toEqual([notice]);
  });

  test('an event that nobody knows is passed over', () => {
    expect(hooksOf({ hooks: { PermissionRequest: 'x', preToolUse: 1 } }, FILE)).toEqual({
      hooks: [],
      skipped: [],
    });
  });

  test('all of them may be turned off, whatever the section holds', () => {
    expect(hooksOf({ disableAllHooks: true, hooks: 'broken' }, FILE).skipped).toEqual([
      `every hook in ${FILE} (it sets "disableAllHooks")`,
    ]);
    expect(hooksOf({ disableAllHooks: true }, FILE).skipped).toEqual([]);
    expect(hooksOf({ disableAllHooks: 'true', ...sectionOf('Stop', [run]) }, FILE).hooks).toHaveLength(1);
  });
});

describe('one entry that cannot be read voids the file’s hooks', () => {
  let deep: unknown = {};
  for (let level = 0; level < 32; level += 1) deep = { deep };
  const tool = { type: 'mcp_tool', server: 'notes', tool: 'add' };

  test.each([
    ['A hook', 'true'],
    ['A hook type', { command: 'true' }],
    ['An "onFailure"', { ...run, onFailure: null }],
    ['A command', { type: 'command', command: '  ' }],
    ['A command', { type: 'command', command: 'a\0b' }],
    ['An "args" list', { ...run, args: [] }],
    ['An "async" hook', { ...run, async: true }],
    ['A "shell"', { ...run, shell: 'powershell' }],
    ['An "if" filter', { ...run, if: 'Bash(git *)' }],
    ['An "inputShape"', { ...run, inputShape: 'other' }],
    ['A timeout', { ...run, timeout: '5' }],
    ['A timeout', { ...run, timeout: 0 }],
    ['A prompt hook', { type: 'prompt', prompt: 'x', continueOnBlock: 'yes' }],
    ['An HTTP hook', { type: 'http', url: 'https://me:secret@a.example/' }],
    ['An HTTP hook', { type: 'http', url: 'https://a.example/', headers: { 'X-Key': 'a\r\nb' } }],
    ['An MCP tool hook', { ...tool, input: null }],
    ['An MCP tool hook', { ...tool, input: { deep } }],
    ['An MCP tool hook', { ...tool, input: { text: 'é'.repeat(700) } }],
  ])('%s: %j', (where, entry) => {
    expect(hooksOf(sectionOf('PreToolUse', [run, entry]), FILE)).toEqual({
      hooks: [],
      skipped: [],
      error: `${where} of "PreToolUse" in ${FILE} is not a hook list Dovra can read, so none of its hooks ran.`,
    });
  });

  test('so does one hook too many, but not those left out', () => {
    const left = { type: 'python' };
    expect(hooksOf(sectionOf('Stop', [...Array(32).fill(run), left, left]), FILE).hooks).toHaveLength(32);
    expect(hooksOf(sectionOf('Stop', Array(33).fill(run)), FILE)).toMatchObject({
      hooks: [],
      overLimit: true,
    });
  });
});

test('the size of an input is never less than the service’s own text of it', () => {
  const value = { 'a:1,2': [1, -2.5, true, null, 'é\n"\\'], b: { c: '7' } };
  const asPython = '{"a:1,2": [1, -2.5, true, null, "\\u00e9\\n\\"\\\\"], "b": {"c": "7"}}';
  expect(jsonSizeBound(value)).toBe(asPython.length + 2);
});

describe('matchers', () => {
  test.each([
    ['', 'every'],
    [' * ', 'every'],
    ['Edit | Write', 'names'],
    ['Notebook.*', 're2'],
    ['mcp__(?:a|b)__\\w+$', 're2'],
    ['Bash(?=x)', 'bounded'],
    ['(a)\\1', 'bounded'],
    ['[[:alpha:]]', 'bounded'],
    ['a{1000}', 'bounded'],
    ['[\\b]', 'bounded'],
    ['é.*', 'bounded'],
    ['(', 'bounded'],
  ])('%j is of the kind %s', (matcher, kind) => {
    expect(classifyMatcher(matcher).kind).toBe(kind);
  });

  test('a valid one for the bounded engine is told of, and its hooks still run', () => {
    expect(matcherNeedsBoundedRun('(')).toBe(false);
    const { hooks, skipped } = hooksOf(sectionOf('Stop', [run], 'Bash(?=x)'), FILE);
    expect(hooks).toHaveLength(1);
    expect(skipped[0]).toMatch(/^the matcher "Bash\(\?=x\)" of Stop in .* runs under a 50 ms bound/);
    expect(hooksOf(sectionOf('Stop', [], 'Bash(?=x)'), FILE).skipped).toEqual([]);
    expect(hooksOf(sectionOf('Stop', [run], 5), FILE).error).toMatch(/^A matcher of "Stop"/);
  });
});
