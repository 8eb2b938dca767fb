import type { AccessTokens } from './access-tokens.ts';
import type { DeviceCalls } from './device-calls.ts';
import type { DeviceRegistry } from './device-registry.ts';
import { ROUTES } from './routes.ts';
import { done, type Handlers, json, Refused, type WebRequest } from './web-server.ts';

export interface AssistantApiDeps {
  tokens: AccessTokens;
  registry: DeviceRegistry;
  calls: DeviceCalls;
}

/** What the workspace page asks of the API: here the person plays the assistant, and sends its calls. */
export function createAssistantApi({ tokens, registry, calls }: AssistantApiDeps): Handlers {
  function ownDevice(request: WebRequest): string {
    const id = request.params.device!;
    if (registry.of(tokens.bearerOf(request, 'dovra')).includes(id)) return id;
    throw new Refused(404, 'unknown_device', 'This computer is not registered for you.');
  }

  return {
    [ROUTES.devices](request) {
      const devices = registry.of(tokens.bearerOf(request, 'dovra'));
      return json(
        devices.map(id => ({ id, connected: calls.isConnected(id), managedSettings: calls.reportOf(id) })),
      );
    },

    [ROUTES.removeDevice](request) {
      const id = ownDevice(request);
      calls.disconnect(id);
      return registry.remove(id);
    },

    /** Answers when the computer has. Hanging up cancels the call. */
    async [ROUTES.callDevice](request) {
      const device = ownDevice(request);
      const { sessionId, name, args, seconds } = JSON.parse(await request.text(MAX_CALL_BYTES));
      return json(await calls.call({ device, sessionId, name, args, seconds, signal: request.signal }));
    },

    async [ROUTES.notifyDevice](request) {
      const device = ownDevice(request);
      calls.notify(device, JSON.parse(await request.text()));
      return done;
    },
  };
}

/** Room for a written file and its base64. */
const MAX_CALL_BYTES = 32 * 1024 * 1024;
