/*
 * Checks what a browser session does for the app: cookies, requests made outside a page,
 * downloads, permissions and certificates. Most tests share one shell and one loopback site, so
 * cookies and handlers set by one are still there for the next. The cookie-flushing test kills its
 * browser and therefore starts shells of its own, handing one data folder from each to the next.
 */
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { generate } from 'selfsigned';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Cookie, Download } from '../../src/platform/contract.ts';
import { pressIn } from './person.ts';
import { once, serve, startTestShell, type TestShell, until } from './shell-under-test.ts';

let shell: TestShell;
let site: Awaited<ReturnType<typeof serve>>;

beforeAll(async () => {
  shell = await startTestShell();
  site = await serve({
    '/page': '<title>page</title>',
    '/sign-in': (request, response) => {
      // Hands back what arrived as a cookie, since the caller of `request` sees just the status
      // and location. Encoding keeps separators in the header from cutting the value short:
      // `theme=dark|yes` travels as `theme%3Ddark%7Cyes`.
      const { cookie = '', 'x-own': own = '' } = request.headers;
      response
        .writeHead(302, {
          location: 'com.corvanta.larkpin:/oauth?code=7',
          'set-cookie': [
            'session=new; Path=/; HttpOnly; SameSite=Strict; Max-Age=3600',
            `seen=${encodeURIComponent(`${cookie}|${own}`)}; Path=/`,
          ],
        })
        .end('ignored');
    },
    '/file': (_request, response) =>
      response
        .writeHead(200, { 'content-disposition': 'attachment; filename="report.txt"' })
        .end('the report'),
  });
});
afterAll(async () => {
  site.close();
  await shell.end();
});

test('cookie changes are told with their causes, whoever makes them', async () => {
  const { contents } = shell.open();
  await contents.load(`${site.origin}/page`);
  const told: string[] = [];
  const stop = shell.session.onCookieChanged(({ name, value }, cause, removed) => {
    if (name === 'kind') told.push(`${value} ${cause}${removed ? ' removed' : ''}`);
  });

  // Three writes make four events, because an overwrite is told twice: first the old value's
  // removal, then the new value. Deleting through `max-age=0` is told once, with the value that
  // went, `b`.
  await contents.runScript(`document.cookie = 'kind=a; max-age=60'`);
  await contents.runScript(`document.cookie = 'kind=b; max-age=60'`);
  await contents.runScript(`document.cookie = 'kind=; max-age=0'`);
  await until(() => told.length === 4);
  stop();

  expect(told).toEqual(['a explicit', 'a overwrite removed', 'b explicit', 'b expired-overwrite removed']);
});

test('a request goes with the session’s cookies and keeps a redirect’s, without following it', async () => {
  const { contents } = shell.open();
  await contents.load(`${site.origin}/page`);
  await contents.runScript(`document.cookie = 'theme=dark'`);

  const answer = await shell.session.request({
    url: `${site.origin}/sign-in`,
    method: 'POST',
    headers: { 'X-Own': 'yes' },
    body: 'a=1',
  });

  expect(answer).toEqual({ status: 302, location: 'com.corvanta.larkpin:/oauth?code=7' });
  const cookies = await shell.session.cookiesFor(`${site.origin}/page`);
  const value = (name: string) => cookies.find(cookie => cookie.name === name)?.value;
  expect(value('session')).toBe('new');
  // The whole cookie header is compared, so an earlier test that left a cookie on this host would
  // break this one.
  expect(decodeURIComponent(value('seen')!)).toBe('theme=dark|yes');
  // `Max-Age=3600` makes it a lasting cookie, hence `session: false`.
  expect(cookies.find(({ name }) => name === 'session')).toMatchObject({ httpOnly: true, session: false });
  await expect(shell.session.request({ url: 'http://127.0.0.1:11111', method: 'GET' })).rejects.toMatchObject(
    {
      code: 'ECONNREFUSED',
    },
  );
});

test('flushed cookies survive a browser that is killed, and removed ones stay away', async () => {
  const first = await startTestShell();
  const window = first.open();
  await window.contents.load(`${site.origin}/page`);
  await window.contents.runScript(
    `document.cookie = 'kept=1; max-age=600'; document.cookie = 'over=1; max-age=600'`,
  );
  // The first flush stores both cookies. The second must store the removal too, or `over` would
  // come back after the kill.
  await first.session.flushCookies();
  await window.contents.runScript(`document.cookie = 'over=; max-age=0'`);
  await first.session.flushCookies();
  // Listening starts before the kill, so the loss cannot be missed.
  const lost = once(first.onShellLost);
  first.killBrowser();
  await lost;

  // `first` is not ended through `end()`, as that would remove the folder which the next two
  // shells start from.
  const second = await startTestShell({ folder: first.folder });
  const names = (cookies: Cookie[]) => cookies.map(({ name }) => name);
  expect(names(await second.session.cookiesFor(site.origin))).toEqual(['kept']);
  second.quit();
  await until(() => second.exits.length === 1);
  // After an orderly quit no sealed copy remains. The third shell, whose `unseal` throws, can
  // therefore still find `kept`.
  expect(existsSync(join(first.folder, 'cookies.sealed'))).toBe(false);

  const third = await startTestShell({
    folder: first.folder,
    sealing: { available: () => false, backend: () => 'basic_text', seal: fail, unseal: fail },
  });
  expect(names(await third.session.cookiesFor(site.origin))).toEqual(['kept']);
  // Without a keychain nothing is kept, and nobody is told that it was.
  await expect(third.session.flushCookies()).rejects.toThrow('keychain');
  // Removes the folder that all three shells shared.
  await third.end();
});

test('a download asks where it goes and lands there whole', async () => {
  const window = shell.open();
  await window.contents.load(`${site.origin}/page`);
  const target = join(shell.folder, 'saved.txt');
  // The listener has to be in place before the page starts the download, and it sets the path at
  // once so that the dialog already offers it.
  const download = new Promise<Download>(resolve => {
    shell.session.onDownload(started => {
      started.setDefaultPath(target);
      resolve(started);
    });
  });

  await window.contents.runScript(`location.href = '/file'; 1`);
  expect(await download).toMatchObject({ suggestedName: 'report.txt', source: window.contents });
  // Return accepts the path that the dialog offers.
  await pressIn('Save', 'Return');

  await until(() => existsSync(target));
  // The file is read as soon as its name exists, so one that appeared there half written would
  // fail here.
  expect(readFileSync(target, 'utf8')).toBe('the report');
  // Going to `/file` became a download, so the page itself stayed where it was.
  expect(await window.contents.runScript('document.title')).toBe('page');
});

test('a page gets the permissions that the app grants, without a question', async () => {
  const asked: string[] = [];
  // `check` refuses everything, so the `granted` below has to come from `request`. The microphone
  // is asked for under the name `media`.
  shell.session.setPermissionHandlers({
    request: (_page, { permission }) => {
      asked.push(permission);
      return permission === 'notifications';
    },
    check: () => false,
  });
  const { contents } = shell.open();
  await contents.load(`${site.origin}/page`);
  const states = await contents.runScript(
    `Promise.all(['notifications', 'geolocation', 'microphone'].map(name => navigator.permissions.query({ name }).then(({ state }) => state)))`,
  );

  expect(states).toEqual(['granted', 'denied', 'denied']);
  expect(asked).toContain('media');
  const picture = `navigator.mediaDevices.getDisplayMedia({ video: true }).catch(error => error.name)`;
  expect(await contents.runScript(picture)).toBe('NotAllowedError');
});

test('a doubtful certificate counts only when the app accepts that very one', async () => {
  const made = await generate([{ name: 'commonName', value: 'localhost' }], { keySize: 2048 });
  const server = createServer({ key: made.private, cert: made.cert }, (_request, response) =>
    response.end('safe'),
  );
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  // Uses the name the certificate carries, not the address the server listens on.
  const url = `https://localhost:${(server.address() as AddressInfo).port}/`;
  let accepts = false;
  const shown: string[] = [];
  shell.session.setCertificateHandler(({ certificatePem }) => {
    shown.push(certificatePem.trim());
    return accepts;
  });
  const { contents } = shell.open();

  // The handler is asked and says no, so the load fails. The same address loads once `accepts` is
  // true, which shows that the refusal was not kept.
  await expect(contents.load(url)).rejects.toMatchObject({ code: 'ERR_CERT_AUTHORITY_INVALID', errno: -202 });
  accepts = true;
  await contents.load(url);

  expect(await contents.runScript('document.body.textContent')).toBe('safe');
  // Both texts are trimmed and brought to `\n` line ends, so that the certificate alone is
  // compared.
  expect(shown[0]).toBe(made.cert.trim().replaceAll('\r\n', '\n'));
  // An idle connection kept by the browser would otherwise hold the server open.
  server.closeAllConnections();
  server.close();
});

/**
 * Returning `never` lets the one function stand in for both `seal` and `unseal`.
 */
function fail(): never {
  throw new Error('There is no keychain.');
}
