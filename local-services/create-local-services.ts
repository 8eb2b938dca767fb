import { createAccessTokens } from './access-tokens.ts';
import { createAssistantApi } from './assistant-api.ts';
import { createAuthorizationServer } from './authorization-server.ts';
import { createDeviceCalls } from './device-calls.ts';
import { createDeviceRegistry } from './device-registry.ts';
import { createFaults } from './faults.ts';
import { openKeptState } from './kept-state.ts';
import { startWebServer } from './web-server.ts';
import { createWorkspaceServer } from './workspace-server.ts';

export interface LocalServicesOptions {
  /** 0, as by default, takes a free port. */
  ports?: { auth?: number; api?: number; workspace?: number };
  /** Keeps sign-ins and registered computers over a restart. */
  stateFile?: string;
}

export type LocalServices = Awaited<ReturnType<typeof createLocalServices>>;

/**
 * The services that the app talks to, on this computer and with nobody's account: the authorization server, the
 * API and the workspace, each on an origin of its own.
 */
export async function createLocalServices({ ports = {}, stateFile }: LocalServicesOptions = {}) {
  const kept = openKeptState(stateFile);
  const tokens = createAccessTokens(kept.state.tokenSecret);
  const faults = createFaults();
  const registry = createDeviceRegistry({ kept, tokens });
  const calls = createDeviceCalls({ registry });

  const urls = { auth: '', api: '', workspace: '' };
  const authorization = createAuthorizationServer({ kept, tokens, workspaceUrl: () => urls.workspace });
  const api = { ...registry.handlers, ...calls.handlers, ...createAssistantApi({ tokens, registry, calls }) };
  const workspace = createWorkspaceServer(() => urls);

  const start = (port = 0, handlers = {}) =>
    startWebServer(port, { handlers, faults, pageOrigin: () => urls.workspace });
  const servers = await allOrNone([
    start(ports.auth, authorization),
    start(ports.api, api),
    start(ports.workspace, workspace),
  ]);
  [urls.auth, urls.api, urls.workspace] = servers.map(server => server.url) as [string, string, string];

  return {
    urls,
    /** What a development build of the app takes its services from. */
    env: {
      LARKPIN_AUTH_SERVER_URL: urls.auth,
      LARKPIN_LOGIN_APP_URL: urls.auth,
      LARKPIN_API_BASE_URL: urls.api,
      DESKTOP_TARGET_URL: urls.workspace,
    },
    /** Makes requests fail, and tells which ones arrived. */
    faults,
    /** The assistant's side: calls to registered computers, and what can happen to their streams. */
    calls,
    async close(): Promise<void> {
      calls.close();
      faults.clear();
      await Promise.all(servers.map(server => server.close()));
    },
  };
}

/** When one port is taken, the other services end too. */
async function allOrNone(starting: ReturnType<typeof startWebServer>[]) {
  const results = await Promise.allSettled(starting);
  const failed = results.find(result => result.status === 'rejected');
  const servers = results.flatMap(result => (result.status === 'fulfilled' ? [result.value] : []));
  if (!failed) return servers;
  await Promise.all(servers.map(server => server.close()));
  throw failed.reason;
}
