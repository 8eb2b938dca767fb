/*
 * Checks the settings schema the way a text editor would use it: Ajv compiles it once, and each
 * row feeds one settings object to the compiled validator. The helpers wrap a single hook or
 * server entry in the surrounding settings, so a row shows little more than the field it is about.
 */
import { Ajv } from 'ajv';
import { expect, test } from 'vitest';
import { settingsSchema } from './settings-schema.ts';

const isValid = new Ajv({ strict: false }).compile(settingsSchema());
const hook = (event: string, fields: object) => ({ hooks: { [event]: [{ hooks: [fields] }] } });
const mcp = (entry: object) => ({ mcpServers: { name: entry } });
/**
 * `entry` is spread last, so a row can replace the valid defaults: `extensions: []` takes the
 * place of `['.ts']` and breaks the minimum of one.
 */
const lsp = (entry: object) => ({ lspServers: { name: { command: 'x', extensions: ['.ts'], ...entry } } });

// Timeouts depend on the event: 600 passes for Stop, while 61 is too long for SessionEnd.
test.each([
  [true, { anything: 1, hooks: { Unknown: 5 }, env: { A: '' } }],
  [true, hook('Stop', { type: 'http', url: 'https://a.example/x?y=z', unknown: true })],
  [false, hook('Stop', { type: 'http' })],
  [false, hook('Stop', { type: 'http', url: 'https://ann@a.example/' })],
  [false, hook('Stop', { type: 'agent', prompt: ' ' })],
  [true, hook('Stop', { type: 'command', command: 'x', timeout: 600 })],
  [false, hook('Stop', { type: 'command', command: 'x', timeout: 0 })],
  [false, hook('SessionEnd', { type: 'command', command: 'x', timeout: 61 })],
  [false, hook('Stop', { type: 'command', command: 'x\0' })],
  [true, mcp({ command: 'x', args: [''], env: { A: 'b' } })],
  [true, mcp({ type: 'streamable-http', url: 'http://a.example', headers: { 'X-A': 'é' } })],
  [false, mcp({ type: 'http', url: 'http://a.example', headers: { 'X A': '' } })],
  [false, mcp({ type: 'sse', url: 'https://a.example' })],
  [false, mcp({ command: 'x', other: 1 })],
  [false, { mcpServers: { 'a b': { command: 'x' } } }],
  [true, lsp({ language: 'c++', timeoutMs: 5000 })],
  [false, lsp({ type: 'stdio' })],
  [false, lsp({ extensions: [] })],
  [false, lsp({ timeoutMs: 1.5 })],
  [false, { permissions: { deny: ['x'.repeat(257)] } }],
  [false, { env: { '1A': '' } }],
])('answers %s for %j', (valid, settings) => {
  expect(isValid(settings)).toBe(valid);
});
