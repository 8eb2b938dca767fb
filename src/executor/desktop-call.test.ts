import { expect, test } from 'vitest';
import type { DesktopAnswer, DesktopRefusal, DesktopRequest } from './contract/desktop.ts';
import { createDesktopOperations, type DesktopOperationName, desktopEnvelope } from './desktop-call.ts';
import type { CallArgs } from './operation.ts';

const INVALID = null;
const session = 'conversation-1';

test.each<[DesktopOperationName, CallArgs, DesktopRequest | null]>([
  ['desktop_list_windows', {}, { op: 'list_windows' }],
  [
    'desktop_read_window',
    { window_id: '7', menus: true },
    { op: 'read_window', windowId: '7', screenshot: false, menus: true, session },
  ],
  ['desktop_read_window', { window_id: 7 }, INVALID],
  ['desktop_read_window', { window_id: '7', screenshot: 'yes' }, INVALID],
  ['desktop_press', { window_id: '7' }, INVALID],
  ['desktop_type', { window_id: 7, text: 'hello' }, { op: 'type', windowId: '7', text: 'hello' }],
  ['desktop_click_point', { window_id: 7.5, x: 1, y: 1 }, INVALID],
  ['desktop_request_app', { app: ' Notes ' }, { op: 'request_app', app: 'Notes', session }],
  ['desktop_request_app', { app: ' ' }, INVALID],
  [
    'desktop_request_switch',
    { switch: 'show_bixle' },
    { op: 'request_switch', switch: 'show_bixle', session },
  ],
  ['desktop_request_switch', { switch: 'commands' }, INVALID],
])('%s %j', async (name, args, expected) => {
  const asked: DesktopRequest[] = [];
  const operations = createDesktopOperations({
    async desktop(request) {
      asked.push(request);
      return { ok: true, windows: [] };
    },
  });
  const answer = await operations[name]({ used: [] }, session, args);
  expect(asked).toEqual(expected ? [expected] : []);
  const invalid = { ok: false, retryable: false, error: `invalid ${name} arguments`, code: 'invalid' };
  expect(answer).toEqual(expected ? { ok: true, windows: [] } : invalid);
});

const window = { windowId: '7', app: 'Notes', title: '' };
const windowSent = { window_id: '7', app: 'Notes', title: '' };

test.each<[DesktopAnswer | DesktopRefusal, object]>([
  [
    { ok: true, windows: [{ ...window, reach: 'hidden' }] },
    { ok: true, windows: [{ ...windowSent, reach: 'hidden' }] },
  ],
  [
    {
      ok: true,
      window,
      elements: [],
      truncated: false,
      screenshot: { mimeType: 'image/png', dataBase64: 'AA==' },
    },
    {
      ok: true,
      window: windowSent,
      elements: [],
      truncated: false,
      screenshot: { mime_type: 'image/png', b64: 'AA==' },
    },
  ],
  [
    { ok: true, allowed: 'Notes' },
    { ok: true, app: 'Notes', already: false },
  ],
  [
    { ok: true, open: ['what else is open'] },
    { ok: false, code: 'tool' },
  ],
  [
    { ok: false, refusal: 'No.', code: 'app' },
    { ok: false, error: 'No.', code: 'app' },
  ],
])('the assistant is told %j', (answer, expected) => {
  expect(desktopEnvelope(answer)).toMatchObject(expected);
});
