import { execFileSync } from 'node:child_process';
import { describe, expect, test } from 'vitest';
import { expandedServer, MAX_EXPANDED_BYTES, serverScript } from './expanded-server.ts';
import { parseLspServers } from './lsp-servers.ts';
import { parseMcpServers } from './mcp-servers.ts';
import { answerWithheld } from './withheld-values.ts';

function expansion(entry: object, env: NodeJS.ProcessEnv = {}, caseInsensitive = false) {
  const { servers } = parseMcpServers(JSON.stringify({ mcpServers: { notes: entry } }), 'x.json', 'person');
  return expandedServer(servers[0]!, env, caseInsensitive);
}

function expanded(entry: object, env?: NodeJS.ProcessEnv) {
  const answer = expansion(entry, env);
  if (!('server' in answer)) throw new Error(`not expanded: ${JSON.stringify(answer)}`);
  return answer.server;
}

describe('the variables of a server', () => {
  test('are filled in once, and a default only where one has no value', () => {
    const entry = {
      command: '${RUN}',
      args: ['${A}-${NONE:-x${A}}', '${EMPTY:-z}${EMPTY}', '$A'],
      env: { MODE: '${B:-b}' },
    };
    expect(expanded(entry, { RUN: 'npx', A: '${B}$&', B: 'strict', EMPTY: '' })).toMatchObject({
      command: 'npx',
      args: ['${B}$&-x${A}', 'z', '$A'],
      env: { MODE: 'strict' },
      substituted: ['npx', '${B}$&', '', 'strict'],
    });
    const web = { type: 'http', url: 'https://${HOST}/mcp', headers: { Accept: '${KIND}' } };
    expect(expanded(web, { HOST: 'a.example', KIND: 'text/plain' })).toMatchObject({
      url: 'https://a.example/mcp',
      headers: { Accept: 'text/plain' },
      substituted: ['a.example', 'text/plain'],
    });
  });

  test('that are not set are named, each once', () => {
    const entry = { command: '${B}', args: ['${A}', '${B}', '${Path}'] };
    expect(expansion(entry, { PATH: 'x' })).toEqual({ missing: ['B', 'A', 'Path'] });
    expect(expansion(entry, { PATH: 'x' }, true)).toEqual({ missing: ['B', 'A'] });
  });

  test.each([
    ['an argument', { args: ['${BIG}'] }, MAX_EXPANDED_BYTES - 2, true],
    ['an argument', { args: ['${BIG}'] }, MAX_EXPANDED_BYTES - 1, false],
    ['a variable, which the script names twice', { env: { A: '${BIG}' } }, MAX_EXPANDED_BYTES / 2 - 2, true],
    ['a variable, which the script names twice', { env: { A: '${BIG}' } }, MAX_EXPANDED_BYTES / 2 - 1, false],
  ])('fit in %s: %j with %i characters: %s', (_, fields, length, fits) => {
    const answer = expansion({ command: 'x', ...fields }, { BIG: 'b'.repeat(length) });
    if (fits) expect(answer).toHaveProperty('server');
    else expect(answer).toEqual({ tooLarge: true });
  });

  test('reach the program of a language server as they are, whatever they hold', () => {
    const value = `it's "$HOME" \`id\` \\ \n;`;
    const entry = { command: 'printf', args: ['%s|', '${V}'], env: { SET: '${V}' }, extensions: ['.py'] };
    const { servers } = parseLspServers(JSON.stringify({ lspServers: { py: entry } }), 'x.json', 'project');
    const answer = expandedServer(servers[0]!, { V: value });
    const script = 'server' in answer ? serverScript(answer.server) : '';
    const printed = execFileSync('/bin/bash', ['-c', `${script} "$SET"`], { encoding: 'utf8' });
    expect(printed).toBe(`${value}|${value}|`);
  });
});

describe('an answer shows nothing', () => {
  const stdio = {
    command: 'server',
    args: ['--user', '${USER_NAME}', 'plain-argument'],
    env: { API_KEY: 'k%2Fdeclared', HOST: 'visible-host', Password: 'abc' },
  };
  const web = {
    type: 'http',
    url: 'https://host.example/mcp/0123456789abcdef0123456789abcdef?user=ann%2Bb&plainentry&x=#top-part',
    headers: { Authorization: 'Bearer xyz', Accept: 'application/json' },
  };

  test.each([
    [stdio, 'ann.lee: k%2Fdeclared or k/declared', '…: … or …'],
    [stdio, 'server plain-argument visible-host abc', 'server plain-argument visible-host abc'],
    [web, 'Bearer xyz, ann%2Bb, ann+b, plainentry', '…, …, …, …'],
    [web, '/mcp/0123456789abcdef0123456789abcdef', '/mcp/…'],
    [web, 'host.example user= application/json top-part', 'host.example user= application/json top-part'],
  ])('of what was filled in or is a credential: %j', (entry, said, shown) => {
    expect(answerWithheld(said, expanded(entry, { USER_NAME: 'ann.lee' }))).toBe(shown);
  });

  test('in names and numbers either', () => {
    const server = expanded({ command: 'x', args: ['${PIN}', '${ON}'] }, { PIN: '4711', ON: 'true' });
    const said = { list: [4711, 47, null, 'pin 4711'], '4711': { on: true, off: false } };
    expect(answerWithheld(said, server)).toEqual({
      list: ['…', 47, null, 'pin …'],
      '…': { on: '…', off: false },
    });
  });
});
