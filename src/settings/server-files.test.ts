import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { mcpPolicyRefusal } from '../policy/mcp-policy.ts';
import { parseLspServers, readFolderLsp } from './lsp-servers.ts';
import { mcpFileNote, parseMcpServers, readFolderMcp } from './mcp-servers.ts';
import { withoutUserinfo } from './shown-url.ts';

const SHARED = '.larkpin/settings.json';
const LOCAL = '.larkpin/settings.local.json';
const sha = (json: string) => `sha256:${createHash('sha256').update(json).digest('hex')}`;
const mcp = (mcpServers: unknown, scope: 'person' | 'project' = 'project') =>
  parseMcpServers(JSON.stringify({ mcpServers }), SHARED, scope);
const lsp = (entry: object) =>
  parseLspServers(JSON.stringify({ lspServers: { ts: { command: 'tsls', ...entry } } }), SHARED, 'project');

describe('MCP servers of a file', () => {
  test('are read with the digest that trust stands on', () => {
    const { servers } = mcp({
      notes: { command: 'npx', args: ['-y', 'notes'], env: { B: '2', A: '1' } },
      web: { type: 'streamable-http', url: 'https://${HOST}/mcp', headers: { 'X-B': '2', 'X-A': '1' } },
    });
    expect(servers.map(server => server.digest)).toEqual([
      sha('["project","notes","npx",["-y","notes"],[["A","1"],["B","2"]]]'),
      sha('["project","web","http","https://${HOST}/mcp",[["X-A","1"],["X-B","2"]]]'),
    ]);
    expect(mcpPolicyRefusal({ allowed: [[{ url: 'https://*' }]] }, servers[1]!)).not.toBeNull();
  });

  test('of the person have digests that nobody can guess at', () => {
    const { servers } = mcp({ notes: { command: 'npx' } }, 'person');
    expect(servers[0]!.digest).toMatch(/^sha256:/);
    expect(servers[0]!.digest).not.toBe(sha('["person","notes","npx",[],[]]'));
  });

  test('of a transport that this computer does not connect are passed over alone', () => {
    const read = mcp({ old: { type: 'sse', url: 'https://a.example' }, notes: { command: 'npx' } });
    expect(read.servers).toHaveLength(1);
    expect(read.skipped).toEqual([
      {
        name: 'old',
        scope: 'project',
        reason: '"old" is a sse server; Dovra connects only stdio and http servers on this computer.',
      },
    ]);
  });

  const http = { type: 'http', url: 'https://a.example' };
  test.each([
    [[], '"mcpServers"'],
    [{ 'two words': {} }, 'The server name "two words"'],
    [{ ['n'.repeat(90)]: {} }, `The server name "${'n'.repeat(79)}…"`],
    [{ a: 'npx' }, '"a"'],
    [{ a: { command: 'npx', url: 'x' } }, '"a"'],
    [{ a: { ...http, command: 'npx' } }, '"a"'],
    [{ a: { type: 5 } }, 'The type of "a"'],
    [{ a: { command: ' ' } }, 'The command of "a"'],
    [{ a: { command: 'npx', args: null } }, 'The args of "a"'],
    [{ a: { command: 'npx', env: { 'A-B': '' } } }, 'The env of "a"'],
    [{ a: { ...http, url: 'https://me:secret@a.example/' } }, 'The url of "a"'],
    [{ a: { ...http, url: 'https:///me:secret@a.example/' } }, 'The url of "a"'],
    [{ a: { ...http, headers: { 'X-A': '1', 'x-a': '2' } } }, 'The headers of "a"'],
    [{ a: { ...http, headers: { 'MCP-Session-Id': '1' } } }, 'The headers of "a"'],
  ])('one unreadable entry refuses them all: %j', (section, subject) => {
    expect(mcp(section)).toEqual({
      servers: [],
      skipped: [],
      error: `${subject} in ${SHARED} is not an MCP server Dovra can read, so none of its MCP servers started.`,
    });
  });

  test('are too many past 32', () => {
    const section = Object.fromEntries(Array.from({ length: 33 }, (_, i) => [`s${i}`, { command: 'npx' }]));
    expect(mcp(section).error).toBe(
      `${SHARED} sets up more than 32 MCP servers, so none of its MCP servers started.`,
    );
  });

  test('a broken file is left to the reader of hooks to report', () => {
    const read = parseMcpServers('{', SHARED, 'person');
    expect(read.error).toBe(`${SHARED} is not valid JSON, so none of its MCP servers started.`);
    expect(mcpFileNote(read)).toBeUndefined();
    expect(mcpFileNote(mcp([]))).toMatch(/^"mcpServers"/);
  });
});

describe('language servers of a file', () => {
  test('serve their extensions in one spelling', () => {
    expect(lsp({ extensions: ['.TSX', '.ts', '.tsx'], language: 'typescript' }).servers).toEqual([
      {
        name: 'ts',
        scope: 'project',
        command: 'tsls',
        args: [],
        env: {},
        extensions: ['.tsx', '.ts'],
        language: 'typescript',
        timeoutMs: 80,
        digest: sha(`["lsp","${sha('["project","ts","tsls",[],[]]')}",[".ts",".tsx"],"typescript",80]`),
      },
    ]);
  });

  test.each([
    [{}, 'extensions'],
    [{ extensions: [] }, 'extensions'],
    [{ extensions: ['ts'] }, 'extensions'],
    [{ extensions: ['.ts'], language: '' }, 'language'],
    [{ extensions: ['.ts'], timeoutMs: 80.5 }, 'timeoutMs'],
    [{ extensions: ['.ts'], timeoutMs: 5_001 }, 'timeoutMs'],
  ])('one unreadable field refuses them all: %j', (entry, field) => {
    expect(lsp(entry).error).toBe(
      `The ${field} of "ts" in ${SHARED} is not a language server Dovra can read, so none of its language servers started.`,
    );
  });
});

describe('the servers of a folder', () => {
  let root: string;
  beforeEach(() => {
    root = mkdtempSync(path.join(tmpdir(), 'larkpin-servers-'));
    mkdirSync(path.join(root, '.larkpin'));
  });
  afterEach(() => {
    rmSync(root, { recursive: true, force: true });
  });
  const write = (file: string, settings: unknown) =>
    writeFileSync(path.join(root, file), typeof settings === 'string' ? settings : JSON.stringify(settings));

  test('merge by name, the local file last', async () => {
    write(SHARED, {
      mcpServers: { a: { command: 'one' }, b: { command: '${TOOL:-x}', env: { K: '${KEY}$PLAIN' } } },
      lspServers: { ts: { command: 'tsls', extensions: ['.ts'] } },
    });
    write(LOCAL, { mcpServers: { a: { type: 'sse' }, c: { command: 'three' } } });
    const read = await readFolderMcp(root);
    expect(read.servers.map(server => server.name)).toEqual(['b', 'c']);
    expect(read.skipped.map(server => server.name)).toEqual(['a']);
    expect(read.fileOf).toEqual({ a: LOCAL, b: SHARED, c: LOCAL });
    expect(read.variables).toEqual(['KEY', 'TOOL']);
    const digests = read.servers.map(server => server.digest).sort();
    expect(read.digest).toBe(sha(JSON.stringify(digests)));
    expect((await readFolderLsp(root)).digest).toMatch(/^sha256:/);
  });

  test('none of them start when one file is broken, or when they take too many variables', async () => {
    write(SHARED, { mcpServers: { a: { command: 'one' } } });
    write(LOCAL, '{');
    expect(await readFolderMcp(root)).toMatchObject({
      servers: [],
      digest: null,
      saidByHooks: true,
      fileOf: {},
    });

    const args = Array.from({ length: 33 }, (_, i) => `\${V${i}}`);
    write(LOCAL, { mcpServers: { b: { command: 'two', args } } });
    const read = await readFolderMcp(root);
    expect(read).toMatchObject({ servers: [], digest: null });
    expect(read.variables).toHaveLength(33);
    expect(read.error).toBe(
      `${SHARED} reads 33 variables from your environment, too many to review (at most 32), so none of its MCP servers started.`,
    );
  });
});

test.each([
  ['https://a.example/mcp', 'https://a.example/mcp'],
  ['https://${HOST}/mcp?', 'https://${HOST}/mcp?'],
  [
    `https://me:secret@a.example/${'0123456789abcdef'.repeat(2)}/x?key=1&&flag#top`,
    'https://<credentials>@a.example/[redacted]/x?key=<value>&&<value>',
  ],
  ['https:///me:secret@a.example/', 'https:///<credentials>@a.example/'],
  [' https://me:secret@a.example/', ' https://<credentials>@a.example/'],
  ['https://a.example/@scope/pkg', 'https://a.example/@scope/pkg'],
])('%s is shown as %s', (url, shown) => {
  expect(withoutUserinfo(url)).toBe(shown);
});
