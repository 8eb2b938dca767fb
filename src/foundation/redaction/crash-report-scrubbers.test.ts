/*
 * Checks the scrubbers for events, headers, breadcrumbs and log records by comparing whole
 * results, so a field that is lost or left readable by mistake fails as well. Inputs pair
 * sensitive values with harmless neighbours that must survive. The later tests cover cost, cycles
 * and depth, where a walk could run too long or exhaust the stack.
 */
import { expect, test } from 'vitest';
import { scrubBreadcrumb, scrubHeaders, scrubSentryEvent, scrubSentryLog } from './crash-report-scrubbers.ts';

const HIDDEN = '[redacted]';

test('an event of a sign-in loses code, body, cookies and credentials, and stays itself otherwise', () => {
  const event = {
    event_id: '1',
    user: { id: 7 },
    request: {
      url: 'https://a.example/cb?code=abc&n=1',
      method: 'POST',
      headers: { AUTHORIZATION: 'Bearer a', Cookie: 'b', Referer: '/a?token=b', Accept: '*' },
      cookies: { a: 'b' },
      query_string: 'code=abc',
    },
    transaction: '/entry/abc',
    exception: {
      values: [{ type: 'Error', value: "open '/Users/Jane Doe/a': mail jane@a.example", stacktrace: {} }, 5],
    },
    message: 'password=abc',
    logentry: { message: 'token=abc', params: ['/home/jane/x', { secret: 1 }] },
    spans: [{ description: 'GET /a?sig=b', data: { url: '/a?sig=b' } }, 5],
    contexts: { trace: { data: { query: 'q=a' } }, os: { name: 'x' } },
    breadcrumbs: [null, 'text', { category: 'a', message: 'read /home/jane/x' }],
  };
  // The comparison at the end shows that scrubbing works on copies: the caller's event, nested
  // records included, must stay as it was.
  const before = structuredClone(event);
  // The body is marked hidden although the request had none, and the cookies vanish altogether.
  // The null breadcrumb is dropped while the text stays, and a home path is cut in event texts but
  // not in a breadcrumb's message.
  expect(scrubSentryEvent(event)).toEqual({
    event_id: '1',
    user: { id: 7 },
    request: {
      url: `https://a.example/cb?code=${HIDDEN}&n=1`,
      method: 'POST',
      headers: { AUTHORIZATION: HIDDEN, Cookie: HIDDEN, Referer: `/a?token=${HIDDEN}`, Accept: '*' },
      query_string: `code=${HIDDEN}`,
      data: HIDDEN,
    },
    transaction: `/entry/${HIDDEN}`,
    exception: {
      values: [{ type: 'Error', value: `open '/Users/${HIDDEN}/a': mail ${HIDDEN}`, stacktrace: {} }, 5],
    },
    message: `password=${HIDDEN}`,
    logentry: { message: `token=${HIDDEN}`, params: [`/home/${HIDDEN}/x`, { secret: HIDDEN }] },
    spans: [{ description: `GET /a?sig=${HIDDEN}`, data: { url: `/a?sig=${HIDDEN}` } }, 5],
    contexts: { trace: { data: { query: `q=${HIDDEN}` } }, os: { name: 'x' } },
    breadcrumbs: ['text', { category: 'a', message: 'read /home/jane/x' }],
  });
  expect(event).toEqual(before);
});

// The query value is hidden even here, but the address marks no sensitive request, so body and
// cookies stay. Breadcrumbs come in their other shape, a record with values.
test('a plain page keeps body and cookies', () => {
  const request = { url: '/list?q=jane', data: 'a', cookies: 'b' };
  expect(scrubSentryEvent({ request, breadcrumbs: { values: [undefined, 7] } })).toEqual({
    request: { url: `/list?q=${HIDDEN}`, data: 'a', cookies: 'b' },
    breadcrumbs: { values: [7] },
  });
  expect(scrubSentryEvent(null)).toBeNull();
});

// The name may stand first in a pair, or under name or key. An entry without a name, such as the
// bare text, is returned unchanged.
test('header lists hide their values in place', () => {
  expect(
    scrubHeaders([['Cookie', 'a'], { name: 'x-api-key', value: 'b' }, { key: 'accept', value: 'c' }, 'd']),
  ).toEqual([['Cookie', HIDDEN], { name: 'x-api-key', value: HIDDEN }, { key: 'accept', value: 'c' }, 'd']);
});

test.each([
  [
    {
      url: '/upload',
      method: 'POST',
      status_code: 500,
      request_body: 'a',
      response_body: 'b',
      filename: 'c',
      size: 3,
    },
    { url: '/upload', method: 'POST', status_code: 500, body: HIDDEN, filename: HIDDEN, size: HIDDEN },
  ],
  [
    { from: '/book/abc', to: '/list?page=1' },
    { from: `/book/${HIDDEN}`, to: '/list?page=1' },
  ],
  [
    { arguments: ['password=a b', { token: 'a', body: 'b' }, ['secret', 'c']] },
    { arguments: [`password=${HIDDEN}`, { token: HIDDEN, body: 'b' }, ['secret', HIDDEN]] },
  ],
  [
    { arguments: ['POST /v1/messages', { body: 'b' }] },
    { arguments: ['POST /v1/messages', { body: HIDDEN }] },
  ],
])('breadcrumb data %#', (data, expected) => {
  // The last two rows differ in the route: a body beside a mere password text stays, while one
  // logged after a sensitive route is hidden, though the route stands in another argument.
  expect(scrubBreadcrumb({ category: 'x', data })).toEqual({ category: 'x', data: expected });
});

test('a log message that names a secret hides what was filled in', () => {
  const attributes = {
    'sentry.message.parameter.0': 'abc',
    clientSecret: 1,
    note: 'mail jane@a.example',
    n: 1,
  };
  const hidden = { clientSecret: HIDDEN, note: `mail ${HIDDEN}`, n: 1 };
  // The message names a token, so its parameter is hidden although that key looks harmless.
  expect(scrubSentryLog({ message: 'got token: abc', attributes })).toEqual({
    message: `got token:${HIDDEN}`,
    attributes: { 'sentry.message.parameter.0': HIDDEN, ...hidden },
  });
  // A String object with a template stands for a parameterized message. It comes back as a plain
  // string, and as it names no secret the parameter stays.
  const message = Object.assign(new String('got abc'), { __sentry_template_string__: 'got %s' });
  expect(scrubSentryLog({ message, attributes })).toEqual({
    message: 'got abc',
    attributes: { 'sentry.message.parameter.0': 'abc', ...hidden },
  });
});

test('a record of thousands of bodies is searched for its route once', () => {
  // Each key ends in the segment "body", so each asks whether this one record carries a sensitive
  // route.
  const bodies = Object.fromEntries(Array.from({ length: 20_000 }, (_, at) => [`step${at}.body`, at]));
  // Searched for each body, this would go on for minutes.
  expect(scrubSentryLog({ attributes: bodies })).toEqual({ attributes: bodies });
});

test('cycles, deep and odd records are copied', () => {
  // Parsing JSON makes "__proto__" an ordinary own field, where an object literal would set the
  // prototype instead.
  const loop: Record<string, unknown> = JSON.parse(
    '{"__proto__":{"token":"a"},"list":[{"name":"cookie","value":"a"}]}',
  );
  loop.self = loop;
  const { attributes } = scrubSentryLog({ attributes: loop }) as { attributes: Record<string, unknown> };
  // The cycle must lead to the copy, not back to the unscrubbed input. It is replaced by 0 below
  // because JSON cannot express it.
  expect(attributes.self).toBe(attributes);
  expect(JSON.stringify({ ...attributes, self: 0 })).toBe(
    `{"__proto__":{"token":"${HIDDEN}"},"list":[{"name":"cookie","value":"${HIDDEN}"}],"self":0}`,
  );

  const nested = (levels: number) => JSON.parse(`${'{"a":'.repeat(levels)}{"body":"b"}${'}'.repeat(levels)}`);
  // With 8 levels the body's record lies at depth 8, the last one the route search enters. With 9
  // the search gives up and assumes a sensitive route, so the body is hidden.
  expect(JSON.stringify(scrubSentryLog({ attributes: nested(8) }))).toContain('"body":"b"');
  expect(JSON.stringify(scrubSentryLog({ attributes: nested(9) }))).toContain(`"body":"${HIDDEN}"`);
  // The copy stops descending after 500 levels, long before the stack would run out.
  expect(() => scrubSentryLog({ attributes: nested(50_000) })).not.toThrow();
});
