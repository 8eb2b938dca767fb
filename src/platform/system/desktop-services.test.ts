/*
 * Checks the tray, notifications and power services against a private message bus, on which the
 * tests themselves play the panel, the notification service and the login service. Calls and
 * signals cross that bus for real, so results that arrive by signal are awaited with `vi.waitFor`.
 * Each service is tried before its counterpart is there and again afterwards, which makes the
 * order of `takeName`, `start` and `create` part of what is tested. The last test needs no bus and
 * covers a session without one.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import dbus from 'dbus-next';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { MenuItem } from '../contract.ts';
import { openBus, sessionBusAddress } from './message-bus.ts';
import { createNotifications } from './notifications.ts';
import { createPower } from './power.ts';
import { NO_BUS, startPrivateBus } from './testing/private-bus.ts';
import { createTrayMaker } from './tray.ts';

type PrivateBus = Awaited<ReturnType<typeof startPrivateBus>>;
/**
 * One menu entry as it travels over the bus: its properties and its children are each wrapped in a
 * variant, hence the `value` at every level.
 */
type Layout = [id: number, look: Record<string, { value: unknown }>, children: { value: Layout }[]];

describe.skipIf(NO_BUS)(`on a message bus${NO_BUS && ` (skipped: ${NO_BUS})`}`, () => {
  let privateBus: PrivateBus;
  beforeAll(async () => {
    privateBus = await startPrivateBus();
  });
  afterAll(() => privateBus.stop());

  test('the tray icon registers with the panel, shows its menu and runs what the person chose', async () => {
    const { tray: maker, registered, panel, setShown } = await startPanel(privateBus);
    // The watcher is on the bus but says that no host shows icons, so creation fails. The single
    // registration counted below also proves that this first try registered nothing.
    await expect(maker.create('/app/tray.png')).rejects.toThrow('no place');
    setShown(true);
    const tray = await maker.create('/app/tray.png');
    expect(registered).toHaveLength(1);
    const item = { to: registered[0]!, path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' };
    const menu = { to: registered[0]!, path: '/MenuBar', interface: 'com.canonical.dbusmenu' };
    const [all] = await panel.call(
      { ...item, interface: 'org.freedesktop.DBus.Properties', member: 'GetAll' },
      's',
      item.interface,
    );
    expect(all).toMatchObject({ IconName: { value: '/app/tray.png' }, Menu: { value: '/MenuBar' } });

    let clicks = 0;
    tray.onClick(() => clicks++);
    await panel.call({ ...item, member: 'Activate' }, 'ii', 0, 0);
    expect(clicks).toBe(1);

    const chosen: string[] = [];
    const items = (update: boolean): MenuItem[] => [
      ...(update ? [{ label: 'Restart to update', click: () => chosen.push('update') }] : []),
      { label: 'Open my_files', click: () => chosen.push('open') },
      { type: 'separator' },
      {
        label: 'More',
        submenu: [
          { label: 'Keep awake', type: 'checkbox', checked: true, click: () => chosen.push('awake') },
          { label: 'Off', enabled: false, click: () => chosen.push('off') },
        ],
      },
    ];
    const layout = async () => {
      // Asks from the root entry 0 down, with depth -1 for all levels and an empty list for all
      // properties.
      const [revision, root] = await panel.call({ ...menu, member: 'GetLayout' }, 'iias', 0, -1, []);
      return { revision, lines: linesOf(root as Layout) };
    };
    const choose = (id: number) =>
      panel.call({ ...menu, member: 'Event' }, 'isvu', id, 'clicked', panel.variant('s', ''), 0);
    tray.setContextMenu(items(false));
    const before = await layout();
    // The lines come parent first, so the two entries of 'More' follow it directly. The underscore
    // is doubled because a single one in a menu label marks the access key.
    expect(before.lines.map(({ look }) => look)).toEqual([
      { label: 'Open my__files', enabled: true },
      { type: 'separator' },
      { label: 'More', enabled: true, 'children-display': 'submenu' },
      { label: 'Keep awake', enabled: true, 'toggle-type': 'checkmark', 'toggle-state': 1 },
      { label: 'Off', enabled: false },
    ]);
    // Clicks every entry, also the separator, the submenu's parent and the disabled one. Only the
    // two enabled entries with an action may run.
    for (const { id } of before.lines) await choose(id);
    expect(chosen).toEqual(['open', 'awake']);

    // The menu is brought up to date as it opens; the panel asks again only when it looks different.
    let update = false;
    // `AboutToShow` must run this handler before it answers. The first time it sets a menu that
    // looks the same, so the answer is false and the revision and ids stay as they were; the
    // second time a line is added and the answer is true.
    tray.onPointerEnter(() => tray.setContextMenu(items(update)));
    expect(await panel.call({ ...menu, member: 'AboutToShow' }, 'i', 0)).toEqual([false]);
    expect(await layout()).toEqual(before);
    update = true;
    expect(await panel.call({ ...menu, member: 'AboutToShow' }, 'i', 0)).toEqual([true]);
    const after = await layout();
    expect(after.lines[0]?.look.label).toBe('Restart to update');
    // This id comes from the layout before the update. It must not run whatever now stands in
    // first place, or a late click would restart the app, so `chosen` stays unchanged.
    await choose(before.lines[0]!.id);
    expect(chosen).toEqual(['open', 'awake']);

    tray.destroy();
    // A call after `destroy` has to be harmless, since callers may still hold the tray.
    tray.setToolTip('after its end');
    await vi.waitFor(async () => expect(await panel.offers(registered[0]!)).toBe(false));
  });

  test('a notification is shown as text, and tells its click and its end once', async () => {
    const service = await privateBus.open();
    const object = { path: '/org/freedesktop/Notifications', interface: 'org.freedesktop.Notifications' };
    const notes: unknown[][] = [];
    service.offer(object.path, {
      interface: object.interface,
      properties: {},
      methods: {
        GetCapabilities: ['', 'as', () => ['body', 'body-markup', 'actions']],
        Notify: ['susssasa{sv}i', 'u', (...values: unknown[]) => notes.push(values)],
        CloseNotification: [
          'u',
          '',
          (id: number) => service.emitSignal({ ...object, member: 'NotificationClosed' }, 'uu', id, 3),
        ],
      },
    });
    const { notifications, start } = createNotifications({
      platform: 'linux',
      openSessionBus: privateBus.open,
      appName: 'Dovra',
      icon: '',
      log: line => expect.unreachable(line),
    });
    await start();
    // Nobody owns the service's name yet, so showing gives null instead of throwing. The second
    // `start`, after the name is taken, looks again and finds it.
    expect([notifications.supported(), notifications.show({ title: '', body: '' })]).toEqual([false, null]);
    await service.takeName(object.interface);
    await start();

    const heard: string[] = [];
    const show = (title: string) => {
      // The service claims to read markup, so the tags must arrive escaped to be shown as text.
      // The zero character cannot be part of a bus string and is left out.
      const note = notifications.show({ title, body: '<b>1 & 2</b>\0' })!;
      note.onClick(() => heard.push(`${title} clicked`));
      note.onClose(() => heard.push(`${title} closed`));
      return note;
    };
    show('one');
    const two = show('two');
    // The ids follow the order of arrival, so both must be in before the signal for id 1 is sent.
    await vi.waitFor(() => expect(notes).toHaveLength(2));
    expect(notes[0]?.slice(0, 6)).toEqual([
      'Dovra',
      0,
      '',
      'one',
      '&lt;b&gt;1 &amp; 2&lt;/b&gt;',
      ['default', 'Open'],
    ]);
    service.emitSignal({ ...object, member: 'ActionInvoked' }, 'us', 1, 'default');
    two.close();
    // Closing twice must still tell the end once. 'one' is clicked but not closed, so only its
    // click is heard.
    two.close();
    await vi.waitFor(() => expect(heard).toEqual(['one clicked', 'two closed']));
  });

  test('sleep and wake-up are told when the login service says so, not when another program does', async () => {
    const path = mkdtempSync(join(tmpdir(), 'larkpin-power-'));
    const held = join(path, 'held');
    const inhibit = join(path, 'systemd-inhibit');
    // Takes the place of the real program and records which process holds the block. The loop
    // leaves the last argument in `last`, and `exec` runs it under the same process id that was
    // written. The rename makes the file appear complete: an empty file would be read as 0.
    writeFileSync(
      inhibit,
      `#!/bin/sh\nfor last; do :; done\necho $$ > ${held}.new; mv ${held}.new ${held}; exec "$last"\n`,
    );
    chmodSync(inhibit, 0o755);
    const { power, start } = createPower({
      platform: 'linux',
      openSystemBus: privateBus.open,
      env: { PATH: `${path}:${process.env.PATH}` },
      log: line => expect.unreachable(line),
    });
    await start();
    // Without the login service there is nothing to hold sleep back, and the caller is told by an
    // exception.
    expect(() => power.startBlocker()).toThrow();

    const logind = await privateBus.open();
    await logind.takeName('org.freedesktop.login1');
    await start();
    const heard: string[] = [];
    power.onSuspend(() => heard.push('suspend'));
    power.onResume(() => heard.push('resume'));
    const signal = {
      path: '/org/freedesktop/login1',
      interface: 'org.freedesktop.login1.Manager',
      member: 'PrepareForSleep',
    };
    // Comes before the genuine pair. If the forged signal were believed, a second 'suspend' would
    // stand in `heard` and the exact comparison would fail.
    await forgeSignal(privateBus.address, signal);
    logind.emitSignal(signal, 'b', true);
    logind.emitSignal(signal, 'b', false);
    await vi.waitFor(() => expect(heard).toEqual(['suspend', 'resume']));

    const id = power.startBlocker();
    // Reading throws until the script has written its file, and `waitFor` tries again until it
    // succeeds.
    const holder = await vi.waitFor(() => Number(readFileSync(held, 'utf8')));
    power.stopBlocker(id);
    power.stopBlocker(id);
    // Signal 0 delivers nothing and only asks whether the process exists, so the throw means that
    // the holder has ended.
    await vi.waitFor(() => expect(() => process.kill(holder, 0)).toThrow());
    rmSync(path, { recursive: true });
  });
});

test('without a desktop session everything that needs one says so', async () => {
  const env = { XDG_RUNTIME_DIR: '/nowhere' };
  expect(sessionBusAddress(env)).toBeNull();
  await expect(openBus(null)).rejects.toThrow('no message bus');
  await expect(openBus('unix:path=/nowhere/bus')).rejects.toThrow('ENOENT');
  const openSessionBus = () => openBus(null);
  const tray = createTrayMaker({ platform: 'linux', openSessionBus, id: 'larkpin', processId: 1 });
  await expect(tray.create('')).rejects.toThrow();
});

/** A panel that does not show the icons it gathers until it is told to. */
async function startPanel(privateBus: PrivateBus) {
  const panel = await privateBus.open();
  const registered: string[] = [];
  let shown = false;
  panel.offer('/StatusNotifierWatcher', {
    interface: 'org.kde.StatusNotifierWatcher',
    properties: { IsStatusNotifierHostRegistered: ['b', () => shown] },
    methods: { RegisterStatusNotifierItem: ['s', '', (name: string) => void registered.push(name)] },
  });
  await panel.takeName('org.kde.StatusNotifierWatcher');
  const tray = createTrayMaker({
    platform: 'linux',
    openSessionBus: privateBus.open,
    id: 'larkpin',
    processId: process.pid,
  });
  return { panel, registered, tray, setShown: (to: boolean) => void (shown = to) };
}

function linesOf([, , children]: Layout): { id: number; look: Record<string, unknown> }[] {
  // Flattens the tree depth first and takes each property out of its variant. The root itself is
  // left out, and each entry comes before its own children.
  return children.flatMap(({ value }) => {
    const look = Object.fromEntries(Object.entries(value[1]).map(([name, { value }]) => [name, value]));
    return [{ id: value[0], look }, ...linesOf(value)];
  });
}

/** Sends the signal straight to every connection on the bus. */
async function forgeSignal(busAddress: string, signal: { path: string; interface: string; member: string }) {
  const forger = dbus.sessionBus({ busAddress });
  const list = new dbus.Message({
    destination: 'org.freedesktop.DBus',
    path: '/org/freedesktop/DBus',
    interface: 'org.freedesktop.DBus',
    member: 'ListNames',
  });
  const names = ((await forger.call(list))?.body[0] ?? []) as string[];
  // Names that start with ':' are the unique ones, one for each connection. Well-known names would
  // reach the same connections a second time.
  for (const destination of names.filter(name => name.startsWith(':'))) {
    const type = dbus.MessageType.SIGNAL;
    forger.send(new dbus.Message({ type, destination, ...signal, signature: 'b', body: [true] }));
  }
  // The bus has delivered the signals once it answers.
  await forger.call(list);
  forger.disconnect();
}
