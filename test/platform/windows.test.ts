/*
 * Opens real windows and checks what reaches the screen, what a page may open, and what closing,
 * crashing and reloading do. One shell and one loopback site serve all the tests. Scripts run in a
 * page tell its state, while pixel colours, clicks and keys go through the X display as a person's
 * would. `site.asked` collects paths over the whole run, which lets a test show that an address
 * was not fetched.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openX11Display } from '../../src/platform/chromium/x11-display.ts';
import { clickAt, pressIn, screenColor } from './person.ts';
import { once, serve, startTestShell, type TestShell, until } from './shell-under-test.ts';

let shell: TestShell;
let site: Awaited<ReturnType<typeof serve>>;

beforeAll(async () => {
  shell = await startTestShell();
  // The link in `/link` fills its page, so a click anywhere on it hits. `/guarded` objects to
  // every unload.
  site = await serve({
    '/plain': '<title>plain</title><body style="background: #00ff00">',
    '/link': '<a href="/sneaked" target="_blank" style="position: fixed; inset: 0">link</a>',
    '/guarded': `<title>guarded</title>
      <script>addEventListener('beforeunload', event => event.preventDefault())</script>`,
  });
});
afterAll(async () => {
  site.close();
  await shell.end();
});

test('a window is hidden until it is shown, and its page runs on while it is hidden again', async () => {
  const window = shell.open();
  window.setBounds({ x: 40, y: 30, width: 500, height: 300 });
  await window.contents.load(`${site.origin}/plain`);
  // The point lies inside the window, which spans 40 to 540 across and 30 to 330 down, and the
  // colour is the background of `/plain`.
  const onScreen = async () => (await screenColor(200, 200)) === '00ff00';

  expect(window.isVisible()).toBe(false);
  expect(await onScreen()).toBe(false);
  const focused = once(shell.windows.onFocused);
  window.show();
  await until(onScreen);
  expect(await focused).toBe(window);
  // The page gets the full 500 by 300, so the bounds measure the page's area without a title bar.
  expect(await window.contents.runScript('[innerWidth, innerHeight]')).toEqual([500, 300]);
  window.hide();
  await until(async () => !(await onScreen()));
  // Resolves only if timers run in the hidden page; otherwise the test would run into its time
  // limit.
  await window.contents.runScript('new Promise(resolve => setTimeout(resolve, 50))');
  window.show();
  await until(onScreen);
  window.destroy();
  expect(() => window.show()).toThrow();
});

test('no page opens a window: the app hears the address instead', async () => {
  const window = shell.open();
  const { contents } = window;
  await contents.load(`${site.origin}/plain`);
  const wanted: string[] = [];
  contents.onWindowRequest(url => wanted.push(url));

  await contents.runScript(`open('/elsewhere'); 1`);
  await contents.runScript(
    `Object.assign(document.createElement('a'), { href: '/link', target: '_blank' }).click()`,
  );
  await until(() => wanted.length === 2);

  // Paths arrive as full addresses, resolved against the page that asked.
  expect(wanted).toEqual([`${site.origin}/elsewhere`, `${site.origin}/link`]);
  // Nothing of the page's, not even an unguarded frame's window, gets as far as a request.
  await contents.runScript(`{
    const frame = document.body.appendChild(document.createElement('iframe'));
    Object.assign(frame.contentDocument.createElement('a'), { href: '/sneaked', target: '_blank' }).click();
  }`);
  await until(() => wanted.length === 3);
  // A request that must not come cannot be waited for, so it gets a little time to show up.
  await new Promise(resolve => setTimeout(resolve, 300));
  expect(site.asked).not.toContain('/sneaked');
});

test('a link in another site’s frame is heard too, when it wants a window and when it is asked for its menu', async () => {
  // The same server under another host name, which the browser treats as a different site.
  const away = site.origin.replace('127.0.0.1', 'localhost');
  const window = shell.open();
  await window.contents.load(`${site.origin}/plain`);
  window.show();
  await window.contents.runScript(`new Promise(resolve => {
    const style = 'position: fixed; inset: 0; width: 100%; height: 100%';
    document.body.append(Object.assign(document.createElement('iframe'), { src: '${away}/link', style, onload: () => resolve(1) }));
  })`);
  // Clicks go to a place on the screen, not to a window, so this one has to be in front first.
  await until(() => window.contents.runScript('document.hasFocus()'));
  const { x, y, width, height } = window.bounds();
  /** A frame that just came does not take the first click yet. */
  const clickUntil = async <T>(button: 'left' | 'right', heard: Promise<T>) => {
    // Each round clicks the middle of the window and waits up to half a second. The timer resolves
    // to undefined, which makes `until` click again, so `heard` must bring a truthy value.
    await until(async () => {
      await clickAt(x + width / 2, y + height / 2, button);
      return Promise.race([heard, new Promise(resolve => setTimeout(resolve, 500))]);
    });
    return heard;
  };

  expect(await clickUntil('left', once(window.contents.onWindowRequest))).toBe(`${away}/sneaked`);
  expect(await clickUntil('right', once(window.contents.onContextMenu))).toMatchObject({
    linkUrl: `${away}/sneaked`,
  });
  expect(site.asked).not.toContain('/sneaked');
  window.destroy();
});

test('the browser’s own tools stay closed', async () => {
  const window = shell.open();
  await window.contents.load(`${site.origin}/plain`);
  window.show();
  await pressIn('plain', 'F12');
  // Leaves the tools time to appear before their absence is checked.
  await new Promise(resolve => setTimeout(resolve, 1_000));

  const screen = await openX11Display(process.env.DISPLAY!);
  expect(await screen.windowTitled('DevTools')).toBeNull();
  screen.client.terminate();
  window.destroy();
});

test('a page that refuses to unload keeps its window, unless the app overrules it', async () => {
  const window = shell.open();
  await window.contents.load(`${site.origin}/guarded`);
  let refusals = 0;
  const stop = window.contents.onUnloadRefused(() => void refusals++);

  window.close();
  await until(() => refusals === 1);
  expect(window.isDestroyed()).toBe(false);
  expect(await window.contents.runScript('document.title')).toBe('guarded');

  stop();
  // Here `preventDefault` cancels the refusal itself, so the window closes against the page's
  // wish. Without it, as above, the refusal stands and the window stays.
  window.contents.onUnloadRefused(event => event.preventDefault());
  const closed = once(window.onClosed);
  window.close();
  await closed;
  expect(window.contents.isDestroyed()).toBe(true);
});

test('a crashed page is reported with its reason and comes back with a reload', async () => {
  const { contents } = shell.open();
  await contents.load(`${site.origin}/plain`);
  const gone = once(contents.onProcessGone);

  // This address ends the page's process. The load is not awaited yet because its failure and the
  // crash are told separately; catching at once keeps the rejection from going unhandled.
  const load = contents.load('chrome://kill').catch(error => error.code);

  expect(await gone).toMatchObject({ reason: 'killed' });
  expect(await load).toBe('ERR_ABORTED');
  expect(contents.isCrashed()).toBe(true);
  // Listening begins before the reload, so its end cannot be missed.
  const finished = once(contents.onFinishedLoad);
  contents.reload();
  await finished;
  expect(contents.isCrashed()).toBe(false);
  expect(await contents.runScript('document.title')).toBe('plain');
});

test('neither a place that is there already nor a download needs a window', async () => {
  const { contents } = shell.open();
  await contents.load(`${site.origin}/plain`);
  const wanted: string[] = [];
  contents.onWindowRequest(url => wanted.push(url));

  await contents.runScript(`open('/link', '_self'); 1`);
  // The address may change before the page is ready, so loading must be over too.
  await until(() => contents.url() === `${site.origin}/link` && !contents.isLoading());
  // A name that belongs to an existing frame is a place already there, so `open` loads into it.
  await contents.runScript(
    `document.body.innerHTML = '<iframe name="inner"></iframe>'; open('/plain', 'inner'); 1`,
  );
  await until(() => contents.runScript(`frames[0].document.title === 'plain'`));
  const download = once(shell.session.onDownload);
  await contents.runScript(`{
    const link = document.createElement('a');
    document.body.append(link);
    Object.assign(link, { href: 'data:,text', target: '_blank', download: 'notes.txt' }).click();
  }`);
  expect(await download).toMatchObject({ suggestedName: 'notes.txt' });
  // Dismisses the dialog so that it does not stay open after the test.
  await pressIn('Save', 'Escape');

  // Checked last, when all three attempts have had their effect.
  expect(wanted).toEqual([]);
});
