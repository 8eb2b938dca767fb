import { desktopAppText } from '../bridge/device-switches/desktop-control-apps.ts';
import {
  DESKTOP_SWITCH_NAMES,
  type DesktopAnswer,
  type DesktopRefusal,
  type DesktopRequest,
  type DesktopWindow,
} from './contract/desktop.ts';
import { type DeviceEnvelope, fail } from './contract/envelope.ts';
import type { CallArgs, Operation } from './operation.ts';

/** Null when the arguments make no request. */
type RequestOf = (args: CallArgs, session: string) => DesktopRequest | null;

const requests = {
  desktop_list_windows: () => ({ op: 'list_windows' }),

  desktop_read_window({ window_id: windowId, screenshot = false, menus = false }, session) {
    if (typeof windowId !== 'string') return null;
    if (typeof screenshot !== 'boolean' || typeof menus !== 'boolean') return null;
    return { op: 'read_window', windowId, screenshot, ...(menus && { menus }), session };
  },

  desktop_press({ window_id: windowId, token }) {
    if (typeof windowId !== 'string' || typeof token !== 'string') return null;
    return { op: 'press', windowId, token };
  },

  desktop_type({ window_id, text }) {
    const windowId = idText(window_id);
    return windowId === null ? null : { op: 'type', windowId, text };
  },

  desktop_key({ window_id, key, shift }) {
    const windowId = idText(window_id);
    return windowId === null ? null : { op: 'key', windowId, key, shift };
  },

  desktop_click_point({ window_id, x, y }, session) {
    const windowId = idText(window_id);
    return windowId === null ? null : { op: 'click', windowId, x, y, session };
  },

  desktop_request_app({ app }, session) {
    const name = desktopAppText(app)?.trim();
    return name ? { op: 'request_app', app: name, session } : null;
  },

  desktop_request_switch({ switch: named }, session) {
    const name = DESKTOP_SWITCH_NAMES.find(known => known === named);
    return name ? { op: 'request_switch', switch: name, session } : null;
  },
} satisfies Record<string, RequestOf>;

export type DesktopOperationName = keyof typeof requests;

export interface DesktopControl {
  /** Answers as cancelled once the signal aborts, unless something was pressed already. */
  desktop(request: DesktopRequest, signal?: AbortSignal): Promise<DesktopAnswer | DesktopRefusal>;
}

/** The operations that use the person's apps. The main process carries them out, under the person's own switches. */
export function createDesktopOperations({
  desktop,
}: DesktopControl): Record<DesktopOperationName, Operation> {
  const operation =
    (name: string, requestOf: RequestOf): Operation =>
    async (ctx, sessionId, args) => {
      const request = requestOf(args, sessionId);
      if (request === null) return fail(`invalid ${name} arguments`, { code: 'invalid' });
      return desktopEnvelope(await desktop(request, ctx.signal));
    };
  return Object.fromEntries(
    Object.entries(requests).map(([name, requestOf]) => [name, operation(name, requestOf)]),
  ) as Record<DesktopOperationName, Operation>;
}

export function desktopEnvelope(answer: DesktopAnswer | DesktopRefusal): DeviceEnvelope {
  if (!answer.ok) return fail(answer.refusal, { code: answer.code });
  if ('windows' in answer) return { ok: true, windows: answer.windows.map(windowOnWire) };
  if ('allowed' in answer) return { ok: true, app: answer.allowed, already: answer.already === true };
  if ('switched' in answer) {
    const { switched, already, apps } = answer;
    return { ok: true, switch: switched, already: already === true, ...(apps && { apps }) };
  }
  if ('window' in answer) {
    const { window, elements, truncated, screenshot } = answer;
    const picture = screenshot && { mime_type: screenshot.mimeType, b64: screenshot.dataBase64 };
    return {
      ok: true,
      window: windowOnWire(window),
      elements,
      truncated,
      ...(picture && { screenshot: picture }),
    };
  }
  return fail('Desktop control is not allowed to do that.', { code: 'tool' });
}

function windowOnWire({ windowId, app, title, reach }: DesktopWindow) {
  return { window_id: windowId, app, title, ...(reach && { reach }) };
}

/** The assistant sometimes writes a window's id as a number. */
function idText(windowId: unknown): string | null {
  if (typeof windowId === 'string') return windowId;
  return Number.isSafeInteger(windowId) ? String(windowId) : null;
}
