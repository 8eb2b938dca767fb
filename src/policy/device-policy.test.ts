/*
 * Checks how one source's raw values become a policy, and how several such policies become one.
 * The table and the macOS case compare the whole result of policyFrom, so an extra field with a
 * value fails them too. The last test builds two policies with that same function and merges them
 * in both orders, which shows where order matters.
 */
import { describe, expect, test } from 'vitest';
import { mergePolicies, policyFrom } from './device-policy.ts';
import { CLOSED_HTTP_POLICY } from './http-hook-policy.ts';

describe('one source’s values', () => {
  // A value that is present but unreadable takes its strictest form: the text '1' is not on, so
  // commands go off, and an unreadable deny list becomes a rule for everything. startAtSignIn can
  // only be forced on, so 0 leaves no field.
  test.each([
    [{ commandsEnabled: 1 }, {}],
    [{ commandsEnabled: true }, {}],
    [{ commandsEnabled: 0 }, { commands: 'off' }],
    [{ commandsEnabled: 2 }, { commands: 'off' }],
    [{ commandsEnabled: '1' }, { commands: 'off' }],
    [{ COMMANDSENABLED: 0 }, { commands: 'off' }],
    [
      {
        outsideSandboxEnabled: 0,
        folderAccessEnabled: 0,
        bypassEnabled: 0,
        repositoryHooksEnabled: 0,
        localMcpServersEnabled: 0,
      },
      { outsideSandbox: 'off', folders: 'off', bypass: 'off', repositoryHooks: 'off', localMcp: 'off' },
    ],
    [{ startAtSignIn: 0 }, {}],
    [{ startAtSignIn: 1 }, { startAtSignIn: 'on' }],
    [{ keepAwakeEnabled: 1 }, { keepAwake: 'on' }],
    [{ keepAwakeEnabled: 'yes' }, { keepAwake: 'off' }],
    [
      { forbiddenCommandPrefixes: 'git push', promptCommandPrefixes: ['  git   push ', ' \t'] },
      { commandRules: 'unreadable', promptCommands: [['git', 'push']] },
    ],
    [{ allowedFolders: ['C:\\Work', 'relative', '/rooted'] }, { allowedFolders: [['C:\\Work', '/rooted']] }],
    [{ allowedFolders: 'C:\\Work' }, { allowedFolders: [[]] }],
    [
      { networkAllowedDomains: 'a.example', networkDeniedDomains: 'b.example' },
      { networkAllowedDomains: [], networkDeniedDomains: ['*'] },
    ],
    [
      { allowedMcpServers: ['*'], deniedMcpServers: ['two words'] },
      { allowedMcpServers: [[]], deniedMcpServers: [{ name: '*' }] },
    ],
    [{ allowedHttpHookUrls: 'unreadable' }, { httpHooks: CLOSED_HTTP_POLICY }],
    [
      { kavroMode: 'collector', kavroTrayIcon: 'hidden', kavroLinkCode: 'abc' },
      { kavroMode: 'collector', kavroTrayIcon: 'hidden', kavroLinkCode: 'abc' },
    ],
    [{ kavroMode: 'Collector', kavroTrayIcon: 1, kavroLinkCode: '' }, {}],
  ])('on Windows %j reads %j', (values, policy) => {
    expect(policyFrom(values, 'win32')).toEqual(policy);
  });

  test('macOS compares names exactly and leaves the fleet’s values to the collector', () => {
    const values = {
      COMMANDSENABLED: false,
      folderAccessEnabled: false,
      allowedFolders: ['C:\\Work', '/Users/a'],
      kavroMode: 'collector',
    };
    // C:\Work is dropped because POSIX rules do not see it as absolute.
    expect(policyFrom(values, 'darwin')).toEqual({ folders: 'off', allowedFolders: [['/Users/a']] });
  });
});

test('sources only add restrictions and entries, and neither outranks the other', () => {
  const machine = policyFrom(
    {
      keepAwakeEnabled: 1,
      allowedFolders: ['/a'],
      networkDeniedDomains: ['x'],
      allowedMcpServers: ['one'],
      allowedHttpHookUrls: ['*'],
      kavroMode: 'collector',
      kavroLinkCode: 'first',
    },
    'win32',
  );
  const user = policyFrom(
    {
      keepAwakeEnabled: 0,
      commandsEnabled: 0,
      allowedFolders: ['/b'],
      networkDeniedDomains: ['y'],
      allowedMcpServers: ['two'],
      httpHookAllowedEnvVars: ['TOKEN'],
      kavroMode: 'full',
      kavroLinkCode: 'second',
    },
    'win32',
  );
  // Allowed folders and servers keep one inner list for each source, because an entry must pass
  // all of them; denied domains simply join into one flat list.
  const merged = {
    commands: 'off',
    keepAwake: 'off',
    allowedFolders: [['/a'], ['/b']],
    networkDeniedDomains: ['x', 'y'],
    allowedMcpServers: [[{ name: 'one' }], [{ name: 'two' }]],
    httpHooks: { urls: ['*'], envVars: ['TOKEN'] },
    kavroMode: 'collector',
    kavroLinkCode: 'first',
  };
  expect(mergePolicies([machine, user])).toEqual(merged);
  // Here 'off' and 'full' come first: 'off' stays and 'full' gives way to 'collector'. The link
  // code does depend on order, since the first source that has one supplies it.
  expect(mergePolicies([user, machine])).toMatchObject({ keepAwake: 'off', kavroMode: 'collector' });
  // Merging must build new lists: appending in place would make /b show up in the machine's own
  // policy.
  expect(machine.allowedFolders).toEqual([['/a']]);
  expect(mergePolicies([])).toEqual({});
});
