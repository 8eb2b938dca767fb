import { describe, expect, test } from 'vitest';
import { parseFrame } from './frames.ts';

const id = 'a1'.repeat(16);
const call = {
  jsonrpc: '2.0',
  id,
  method: 'tools/call',
  params: {
    name: 'fs_list_dir',
    arguments: { a: 1 },
    _meta: { call_id: id, session_id: 'c1', expires_at: 9 },
  },
};
const changed = (params: object, meta: object = {}) => ({
  ...call,
  params: { ...call.params, ...params, _meta: { ...call.params._meta, ...meta } },
});

describe('messages of the call stream', () => {
  test('a call carries its conversation, deadline and arguments', () => {
    const read = { id, name: 'fs_list_dir', sessionId: 'c1', expiresAt: 9 };
    expect(parseFrame(JSON.stringify(call))).toEqual({ kind: 'call', call: { ...read, args: { a: 1 } } });
    const withList = parseFrame(JSON.stringify(changed({ arguments: [1] })));
    expect(withList).toEqual({ kind: 'call', call: { ...read, args: {} } });
  });

  test.each([
    ['no JSON', '{'],
    ['another protocol', { ...call, jsonrpc: '1.0' }],
    ['an id that is not the call’s', { ...call, id: 'b2'.repeat(16) }],
    ['an id that is no call id', { ...changed({}, { call_id: '../x' }), id: '../x' }],
    ['a deadline between two seconds', changed({}, { expires_at: 1.5 })],
    ['no conversation', changed({}, { session_id: '' })],
    ['no operation', changed({ name: null })],
    ['no parameters', { ...call, params: null }],
    ['a cancellation that wants an answer', cancellation({ id: 1 })],
    ['a cancellation of nothing', cancellation({ params: {} })],
    ['a notice without its conversation', attention({ kind: 'finished' })],
  ])('%s is ignored', (_case, message) => {
    expect(parseFrame(typeof message === 'string' ? message : JSON.stringify(message))).toBeNull();
  });

  test('cancellations and notices are told apart', () => {
    expect(parseFrame(JSON.stringify(cancellation({})))).toEqual({ kind: 'cancel', id });
    const request = { kind: 'finished', sessionId: 'c1' };
    expect(parseFrame(JSON.stringify(attention(request)))).toEqual({ kind: 'attention', request });
  });
});

function cancellation(changes: object) {
  return { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: id }, ...changes };
}

function attention(params: object) {
  return { jsonrpc: '2.0', method: 'notifications/larkpin/attention', params };
}
