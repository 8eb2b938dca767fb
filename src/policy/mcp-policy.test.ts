import { describe, expect, test } from 'vitest';
import {
  companyMcpOf,
  type JudgedServer,
  MCP_SERVERS_COMPANY_OFF,
  MCP_SERVERS_COMPANY_UNREAD,
  MCP_SERVERS_OFF,
  MCP_SERVERS_UNREAD,
  mcpPolicyOf,
  mcpPolicyRefusal,
  withCompanyMcp,
} from './mcp-policy.ts';
import { mcpRulesOf } from './mcp-rules.ts';
import { HELD_POLICY } from './policy-views.ts';

const stdio = (argv: string[], more: { name?: string; scope?: 'project'; env?: object } = {}) =>
  ({
    name: 'tools',
    scope: 'person',
    env: {},
    command: argv[0],
    args: argv.slice(1),
    ...more,
  }) as JudgedServer;
const http = (url: string, scope: 'person' | 'project' = 'person'): JudgedServer => ({
  name: 'tools',
  scope,
  url,
});

const denied = (entries: unknown[], server: JudgedServer) =>
  mcpPolicyRefusal({ denied: mcpRulesOf(entries, true)! }, server) !== null;
const allowed = (entries: unknown[], server: JudgedServer) =>
  mcpPolicyRefusal({ allowed: [mcpRulesOf(entries, false)!] }, server) === null;

describe('reading the organization’s rules', () => {
  test.each([
    ['a name', 'tools', { name: 'tools' }],
    ['a command as JSON text', '["npx","-y","pkg"]', { command: ['npx', '-y', 'pkg'] }],
    ['a record as JSON text', '{"serverUrl":"https://a.example"}', { url: 'https://a.example' }],
    [
      'a command with its environment',
      { serverEnv: ['TOKEN'], serverCommand: ['npx', ''] },
      { command: ['npx', ''], env: ['TOKEN'] },
    ],
  ])('%s', (_, entry, rule) => {
    expect(mcpRulesOf([entry], false)).toEqual([rule]);
  });

  test.each([
    ['no list', 'tools', false],
    ['everything, in an allow list', ['*'], false],
    ['a name with a blank', ['my tools'], false],
    ['a command without a program', ['["","-y"]'], false],
    ['a list in place of its JSON text', [['npx']], false],
    ['two kinds in one record', [{ serverName: 'tools', serverUrl: 'https://a.example' }], false],
    ['a URL that is no pattern', [{ serverUrl: 'a.example' }], false],
    ['an environment in a deny list', [{ serverCommand: ['npx'], serverEnv: [] }], true],
    ['broken JSON', ['{"serverName"'], true],
    ['a number', [1], true],
  ])('one unreadable entry spoils the list: %s', (_, value, deny) => {
    expect(mcpRulesOf(value, deny)).toBeNull();
  });
});

describe('verdicts on local MCP servers', () => {
  test('the first switch that stands says why', () => {
    const server = stdio(['npx']);
    const held = mcpPolicyOf(HELD_POLICY);
    expect(held).toEqual({ unread: true, off: true });
    expect(mcpPolicyRefusal(held, server)).toBe(MCP_SERVERS_UNREAD);
    expect(mcpPolicyRefusal(mcpPolicyOf({ localMcp: 'off' }), server)).toBe(MCP_SERVERS_OFF);
    expect(mcpPolicyRefusal(mcpPolicyOf({}), server)).toBeNull();
    expect(mcpPolicyRefusal(undefined, server)).toBeNull();

    expect(withCompanyMcp(held, companyMcpOf(undefined))).toBe(held);
    expect(mcpPolicyRefusal(withCompanyMcp(held, companyMcpOf('off')), server)).toBe(MCP_SERVERS_COMPANY_OFF);
    expect(mcpPolicyRefusal(withCompanyMcp(undefined, companyMcpOf(null)), server)).toBe(
      MCP_SERVERS_COMPANY_UNREAD,
    );
  });

  test.each([
    ['every server by "*"', ['*'], http('https://a.example/')],
    ['a name in other letters', ['TOOLS'], stdio(['npx'], { scope: 'project' })],
    ['a scoped package', ['["pkg"]'], stdio(['npx', '-y', '@scope/pkg'])],
    ['words inside a script', ['["npx","evil"]'], stdio(['bash', '-c', 'npx evil'])],
    ['words behind escaped blanks', ['["npx","evil"]'], stdio(['env', '-S', 'npx\\_evil'])],
    ['a program by its path and ending', ['["evil"]'], stdio(['C:\\tools\\EVIL.cmd'])],
    ['a package in an option', ['["evil"]'], stdio(['npx', '--package=evil'])],
    ['a package joined to a short option', ['["evil"]'], stdio(['npx', '-pevil'])],
    ['a command line with a variable', ['["other"]'], stdio(['bash', '-c', '$TOOL'])],
    ['a command line with a pipe', ['["other"]'], stdio(['bash', '-c', 'cat a | sh'])],
    ['a word with a comma', ['["other"]'], stdio(['npx', 'a,b'])],
    ['a URL', [{ serverUrl: 'https://*.evil.example' }], http('https://a.evil.example/mcp')],
    ['a URL with a variable', [{ serverUrl: 'https://evil.example' }], http('https://${HOST}/')],
    [
      'a URL with an ambiguous path',
      [{ serverUrl: 'https://evil.example' }],
      http('https://a.example/a%2Fb'),
    ],
  ])('denies %s', (_, rules, server) => {
    expect(denied(rules, server)).toBe(true);
  });

  test.each([
    ['nothing by an empty list', [], stdio(['npx', '$X'])],
    ['no command that goes on after the rule', ['["npx","evil"]'], stdio(['npx', 'evil', '--flag'])],
    ['no word in other letters', ['["npx","Evil"]'], stdio(['npx', 'evil'])],
    ['no URL by a command', ['["evil"]'], http('https://evil/${X}')],
    ['no command by a URL', [{ serverUrl: 'https://*' }], stdio(['npx', 'https://a.example'])],
  ])('denies %s', (_, rules, server) => {
    expect(denied(rules, server)).toBe(false);
  });

  const npx = '["npx","-y","pkg"]';
  const npxWithToken = { serverCommand: ['npx', '-y', 'pkg'], serverEnv: ['TOKEN'] };
  test.each([
    ['its exact command', [npx], stdio(['npx', '-y', 'pkg']), true],
    ['a further argument', [npx], stdio(['npx', '-y', 'pkg', 'x']), false],
    ['a variable that the rule lacks', [npx], stdio(['npx', '-y', 'pkg'], { env: { TOKEN: 'x' } }), false],
    ['a variable of the rule', [npxWithToken], stdio(['npx', '-y', 'pkg'], { env: { TOKEN: 'x' } }), true],
    ['a name beside a command rule', ['tools', npx], stdio(['evil']), false],
    ['a name, for a URL beside a command rule', ['tools', npx], http('https://a.example/'), true],
    ['a name in other letters', ['Tools'], stdio(['npx']), false],
    ['a name that a folder took', ['tools'], stdio(['npx'], { scope: 'project' }), false],
    [
      'its URL, in a folder too',
      [{ serverUrl: 'https://a.example' }],
      http('https://a.example/', 'project'),
      true,
    ],
    ['a URL with a variable', [{ serverUrl: 'https://*' }], http('https://${HOST}/'), false],
    ['nothing', [], stdio(['npx']), false],
  ])('an allow list admits by %s: %#', (_, rules, server, admitted) => {
    expect(allowed(rules, server)).toBe(admitted);
  });

  test('every source must admit a server', () => {
    const both = { allowed: [mcpRulesOf(['tools'], false)!, mcpRulesOf(['other'], false)!] };
    expect(mcpPolicyRefusal(both, stdio(['npx']))).toMatch(/allows only certain MCP servers/);
  });
});
