/*
 * Checks what a page gets to see of the app, how requests and pushes cross between them, and how
 * the app can stop a page from going elsewhere. The tests share a shell, on which they register
 * request handlers, but each opens contents of its own and drives them with scripts run in the
 * page. The servers record the paths they were asked for, which shows whether a refused navigation
 * got through. Two tests also measure how long the main process was held up.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { once, serve, startTestShell, type TestShell, until } from './shell-under-test.ts';

let shell: TestShell;
let site: Awaited<ReturnType<typeof serve>>;

beforeAll(async () => {
  shell = await startTestShell();
  site = await serve({
    '/first': `<script>
      first = [typeof desk, typeof tellDesktop, typeof pageShell, Object.isFrozen(desk) && Object.isFrozen(desk.parts)];
      desk.ask('where');
    </script>`,
    '/second': '<title>second</title>',
    '/moved': (_request, response) => response.writeHead(302, { location: '/second' }).end(),
    '/guarded': `<script>addEventListener('beforeunload', event => event.preventDefault())</script>`,
  });
});
afterAll(async () => {
  site.close();
  await shell.end();
});

test('the page’s object is there before its first script, and nothing else of the shell is', async () => {
  const { contents } = shell.open();
  const seenFrom: string[] = [];
  // Both this handler and the listener below must be in place before the load, since the page's
  // inline script asks 'where' while it is still loading. `void` makes the answer undefined
  // instead of the array's new length.
  shell.requests.handle('where', ({ senderFrame }) => void seenFrom.push(senderFrame!.url));
  const committed = once(contents.onNavigated);

  await contents.load(`${site.origin}/first`);

  expect(await contents.runScript('first')).toEqual(['object', 'undefined', 'undefined', true]);
  expect(await committed).toEqual({ url: `${site.origin}/first`, status: 200 });
  // Even the very first request is judged by the document that it came from.
  await until(() => seenFrom.length === 1);
  expect(seenFrom).toEqual([`${site.origin}/first`]);
});

test('there is no way back from the first document to the empty window', async () => {
  const { contents } = shell.open();
  await contents.load(`${site.origin}/second`);

  await contents.runScript('history.back()');
  // A step back that does not happen gives no event to wait for, so it gets 300 ms to show itself.
  await new Promise(resolve => setTimeout(resolve, 300));

  expect(await contents.runScript('document.title')).toBe('second');
});

test('requests answer in any order, failures and type errors reach the page, pushes come in order', async () => {
  const { contents } = shell.open();
  await contents.load(`${site.origin}/second`);
  let finishSlow = () => {};
  // The handler puts the promise's resolver into `finishSlow`, and the 'finish' request calls it
  // later. So 'slow' is asked first yet answered last, and the requests in between must not wait
  // for it.
  shell.requests.handle('slow', () => new Promise<string>(resolve => (finishSlow = () => resolve('slow'))));
  shell.requests.handle('echo', (_request, ...values) => values);
  shell.requests.handle('broken', () => {
    throw new Error('/home/ada/secret');
  });

  // Not awaited yet: the script depends on the 'finish' handler registered below. That happens in
  // the same turn, before any request from the page can be handled.
  const answers = contents.runScript(`(async () => {
    const slow = desk.ask('slow');
    const echo = await desk.ask('echo', 'half \\ud800', null, undefined);
    await desk.ask('finish').catch(() => {});
    const broken = await desk.ask('broken').catch(error => error.message);
    let thrown;
    try { desk.listen('news', 3) } catch (error) { thrown = [error instanceof TypeError, error.message] }
    heard = [];
    stop = desk.listen('news', item => heard.push(item));
    return [echo.length, echo[0].charCodeAt(5), broken, thrown, await slow];
  })()`);
  shell.requests.handle('finish', () => finishSlow());

  // Three values went out and two are counted, without the trailing undefined. Index 5 of the
  // echoed string, just after 'half ', must still be the lone surrogate 0xd800 and no replacement
  // character. The handler's own error text, with its path, gives way to a fixed sentence.
  expect(await answers).toEqual([
    2,
    0xd800,
    'The desktop app could not answer this request.',
    [true, 'listen(channel, listener) requires a function'],
    'slow',
  ]);
  for (let item = 0; item < 50; item++) contents.send('news', { item });
  await until(async () => (await contents.runScript('heard.length')) === 50);
  expect(await contents.runScript('heard.every(({ item }, at) => item === at)')).toBe(true);
  await contents.runScript('stop()');
  contents.send('news', { item: 50 });
  // The round trip gives the last push time to arrive; a listener that was still active would
  // bring the count to 51.
  await contents.runScript('desk.ask("echo")');
  expect(await contents.runScript('heard.length')).toBe(50);
});

test('a byte array of 50 MiB crosses both ways, and the app goes on meanwhile', async () => {
  const { contents } = shell.open();
  await contents.load(`${site.origin}/second`);
  let received = new Uint8Array();
  shell.requests.handle('file', (_request, file) => {
    received = (file as { bytes: Uint8Array<ArrayBuffer> }).bytes;
    return { bytes: received };
  });

  const late = watchLateness();
  // The page compares the bytes itself, so only a boolean has to return as the script's result.
  // The pattern repeats every 253 bytes, which no power of two is a multiple of, so blocks of such
  // a size that were swapped or shifted would show.
  const back = await contents.runScript(`(async () => {
    const bytes = new Uint8Array(50 * 1024 * 1024).map((_, at) => at % 253);
    const answer = (await desk.ask('file', { bytes })).bytes;
    return answer.length === bytes.length && answer.every((byte, at) => byte === at % 253);
  })()`);

  expect(back).toBe(true);
  expect(received.length).toBe(50 * 1024 * 1024);
  expect(received.every((byte, at) => byte === at % 253)).toBe(true);
  // No timer can fire between the script's answer and this line, so the long byte comparison above
  // does not count as lateness.
  expect(late.stop()).toBeLessThan(500);
});

test('a page that floods the bridge leaves the app its time', async () => {
  const { contents } = shell.open();
  await contents.load(`${site.origin}/second`);
  let heard = 0;
  shell.requests.handle('flood', () => void heard++);

  const late = watchLateness();
  // The final `1` is the script's result; without it that would be the promise of the last request
  // in the loop.
  await contents.runScript(`for (let i = 0; i < 50_000; i++) desk.ask('flood', i); 1`);
  await new Promise(resolve => setTimeout(resolve, 1_000));

  expect(heard).toBeGreaterThan(100);
  expect(late.stop()).toBeLessThan(200);
});

test('a cancelled navigation or redirect leaves the old document and asks the server nothing', async () => {
  const { contents } = shell.open();
  await contents.load(`${site.origin}/first`);
  // This global lives as long as its document, so finding it at the end proves that the page was
  // not replaced.
  await contents.runScript('mark = 1');
  const asked: string[] = [];
  contents.onWillNavigate(event => {
    asked.push(event.url);
    // '/moved' is let through here, because its redirect can only be refused once the server has
    // answered.
    if (event.url.endsWith('/second') || event.url.startsWith('com.')) event.preventDefault();
  });
  contents.onWillRedirect(event => {
    asked.push(`redirect ${event.url}`);
    event.preventDefault();
  });
  // Earlier tests used the same server, so their paths are dropped before the log is compared.
  site.asked.length = 0;

  await contents.runScript(`location.href = '/second'; 1`);
  await until(() => asked.length === 1);
  await contents.runScript(`location.href = 'com.corvanta.larkpin:/oauth?code=1'; 1`);
  await until(() => asked.length === 2);
  await contents.runScript(`location.href = '/moved'; 1`);
  // The count rises by two, once for '/moved' itself and once for its redirect.
  await until(() => asked.length === 4);
  // A request that is not made leaves nothing to wait for, so a stray one gets 200 ms to reach the
  // log.
  await new Promise(resolve => setTimeout(resolve, 200));

  expect(asked).toEqual([
    `${site.origin}/second`,
    'com.corvanta.larkpin:/oauth?code=1',
    `${site.origin}/moved`,
    `redirect ${site.origin}/second`,
  ]);
  expect(site.asked).toEqual(['/moved']);
  expect(await contents.runScript('mark')).toBe(1);
  expect(contents.url()).toBe(`${site.origin}/first`);
});

test.each([
  ['a script', `<script>location.href = '/refused'</script>`],
  ['a form', `<form action="/refused" method="post"></form><script>document.forms[0].submit()</script>`],
  ['a refresh', `<meta http-equiv="refresh" content="0; url=/refused">`],
  ['another program’s address', `<script>location.href = 'com.corvanta.larkpin:/refused'</script>`],
])('a page that leads elsewhere while it loads is stopped as well: by %s', async (_, page) => {
  // Each case has a server of its own, so its log must hold the start page and nothing else.
  const leading = await serve({ '/': `<title>leading</title>${page}` });
  const { contents } = shell.open();
  const refused = new Promise<void>(resolve => {
    contents.onWillNavigate(event => {
      event.preventDefault();
      resolve();
    });
  });

  // The page may have been cut short.
  await contents.load(leading.origin).catch(error => expect(error.code).toBe('ERR_ABORTED'));
  await refused;
  await until(() => !contents.isLoading());

  expect(await contents.runScript('document.title')).toBe('leading');
  expect(leading.asked).toEqual(['/']);
  leading.close();
});

test.each(['localhost', '127.0.0.1'])(
  'a redirect to %s is asked for also when a service worker of 127.0.0.1 has followed it',
  async host => {
    // The '/away' route reads `target` only when it is asked, by which time the constant below has
    // been set from this server's origin.
    const own = await serve({
      '/': '<title>own</title>',
      '/away': (_request, response) => response.writeHead(302, { location: target }).end(),
      // As far away as any server: a page from this very computer could be there before it is stopped.
      '/second': (_request, response) => void setTimeout(() => response.end('second'), 100),
      '/worker.js': (_request, response) =>
        response.writeHead(200, { 'content-type': 'text/javascript' }).end(`
          onactivate = event => event.waitUntil(clients.claim());
          onfetch = event => event.respondWith(fetch(event.request));`),
    });
    const target = `${own.origin.replace('127.0.0.1', host)}/second`;
    const { contents } = shell.open();
    await contents.load(`${own.origin}/`);
    // The worker claims the open page when it activates, which fires `controllerchange`. Waiting
    // for that makes sure the worker is there to fetch '/away'. The listener is set before
    // registering, so the event cannot be missed.
    await contents.runScript(`new Promise(resolve => {
      navigator.serviceWorker.oncontrollerchange = resolve;
      navigator.serviceWorker.register('/worker.js');
    }).then(() => 1)`);
    const redirect = new Promise<string>(resolve => {
      contents.onWillRedirect(event => {
        event.preventDefault();
        resolve(event.url);
      });
    });

    await contents.runScript(`location.href = '/away'; 1`);

    expect(await redirect).toBe(target);
    await until(() => !contents.isLoading());
    expect(await contents.runScript('document.title')).toBe('own');
    // Within its site the worker has asked already when the app hears of it.
    if (host === 'localhost') expect(own.asked).not.toContain('/second');
    own.close();
  },
);

/** How late the main process's timers came at worst, in milliseconds. */
function watchLateness() {
  let worst = 0;
  let last = performance.now();
  const timer = setInterval(() => {
    // Ticks are due 10 ms apart, so one that comes 130 ms after the last counts as 120 ms late.
    // Starting from 0 keeps early ticks from giving a negative result.
    worst = Math.max(worst, performance.now() - last - 10);
    last = performance.now();
  }, 10);
  return {
    stop() {
      clearInterval(timer);
      return worst;
    },
  };
}
