/*
 * Drives the device switches group through a recorded transport and calls its coercers directly.
 * The first two tables share one pattern: each row holds a call, and the recorded requests show
 * what left the page, or that nothing did. The later tests feed raw values to the coercers and pin
 * their limits, mostly with one value that just fits and one that is just too large.
 */
import { describe, expect, test } from 'vitest';
import { recordedTransport } from '../testing/recorded-transport.ts';
import { DEVICE_SWITCH_CHANNELS, deviceSwitchesFrom } from './contract.ts';
import { desktopControlAppsFrom, desktopControlAppsViewFrom } from './desktop-control-apps.ts';
import { createDeviceSwitchesGroup } from './group.ts';
import { MAX_MARK_ICON_CHARS, markIconFrom } from './mark-look.ts';

/**
 * Without the second argument the member is left out, which stands for the whole program; an empty
 * list is passed on as it is, because the coercer must refuse it.
 */
const app = (n: number, titles?: unknown) => ({
  executable: `C:\\Apps\\${n}.exe`,
  name: `App ${n}`,
  ...(titles !== undefined && { titles }),
});
const apps = (count: number) => Array.from({ length: count }, (_, n) => app(n));
const texts = (count: number) => Array.from({ length: count }, (_, n) => `Title ${n}`);

type Switches = ReturnType<typeof createDeviceSwitchesGroup>;
type Call = (switches: Switches) => unknown;

// Each expected row starts with a key of DEVICE_SWITCH_CHANNELS, not with the channel's text; the
// values after it must match the sent ones exactly.
test.each<[string, Call, unknown[]]>([
  ['a switch', s => s.set('keep-awake', false), ['set', 'keep-awake', false]],
  ['a theme', s => s.setMarkTheme('dark'), ['setMarkTheme', 'dark']],
  ['an allowance that is not exactly true', s => s.allowMark('true'), ['allowMark', false]],
  ['a broken icon', s => s.setMarkIcon('x'), ['markIcon', { light: null, dark: null }]],
  [
    'apps, known members alone',
    s => s.setDesktopControlApps([{ ...app(1), x: 1 }]),
    ['setDesktopControlApps', [app(1)]],
  ],
  ['no apps at all', s => s.setDesktopControlApps([]), ['setDesktopControlApps', []]],
])('the page sends %s', async (_, call, [key, ...values]) => {
  const { transport, sent } = recordedTransport();
  await call(createDeviceSwitchesGroup(transport));
  expect(sent).toEqual([[DEVICE_SWITCH_CHANNELS[key as keyof typeof DEVICE_SWITCH_CHANNELS], ...values]]);
});

// The doubled app differs in letter case alone: both paths become the key `c:\apps\1.exe` with
// `whole`, so two entries yield one app and the entire list is refused.
test.each<[string, Call]>([
  ['an unknown switch', s => s.set('bypass', true)],
  ['a switch set to a word', s => s.set('keep-awake', 'on')],
  ['an unknown theme', s => s.setMarkTheme('blue')],
  // Taken for an empty list, either would erase the apps that the person allowed.
  ['apps that are no list', s => s.setDesktopControlApps({})],
  ['no word on the apps', s => s.setDesktopControlApps(undefined)],
  ['one bad app among good ones', s => s.setDesktopControlApps([app(1), { name: 'x' }])],
  ['an app twice', s => s.setDesktopControlApps([app(1), { ...app(1), executable: 'c:\\apps\\1.EXE' }])],
  ['51 apps', s => s.setDesktopControlApps(apps(51))],
])('%s is answered false and never sent', async (_, call) => {
  const { transport, sent } = recordedTransport();
  expect(await call(createDeviceSwitchesGroup(transport))).toBe(false);
  expect(sent).toEqual([]);
});

// With no answers recorded each request fails, yet no call rejects: the coercers turn the missing
// answer into these values.
test('a main process that does not answer leaves the page with neutral values', async () => {
  const switches = createDeviceSwitchesGroup(recordedTransport().transport);
  expect(await switches.list()).toEqual([]);
  expect(await switches.set('commands', true)).toBe(false);
  expect(await switches.markTheme()).toBe('system');
  expect(await switches.desktopControlApps()).toEqual({ available: false, open: [], allowed: [] });
});

test('the change notice carries nothing', () => {
  const { transport, push } = recordedTransport();
  const heard: unknown[][] = [];
  createDeviceSwitchesGroup(transport).onChanged((...values: unknown[]) => heard.push(values));
  push(DEVICE_SWITCH_CHANNELS.changed, { id: 'commands' });
  // One call with no arguments: the pushed object was dropped on the way to the listener.
  expect(heard).toEqual([[]]);
});

test('a switch is listed once, and whole', () => {
  const view = { id: 'commands', label: 'x'.repeat(130), on: true, enabled: false };
  // Each of these falls to a different rule: a repeated id loses to the first one, `constructor`
  // is inherited by plain objects but is no switch, and a label of spaces counts as empty.
  const others = [
    { ...view, on: false },
    { ...view, id: 'constructor' },
    { ...view, id: 'keep-awake', label: ' ' },
  ];
  expect(deviceSwitchesFrom([{ ...view, click: 1 }, ...others])).toEqual([
    { ...view, label: 'x'.repeat(120) },
  ]);
});

describe('apps that the assistant may use', () => {
  test.each<[string, unknown]>([
    ['no titles', app(1, [])],
    ['21 titles', app(1, texts(21))],
    ['a blank title', app(1, ['a', ' '])],
    ['a blank name', { ...app(1), name: '\t' }],
    ['a path of 261 characters', { ...app(1), executable: 'x'.repeat(261) }],
  ])('%s makes no choice', (_, choice) => {
    // A bad choice is dropped alone and its neighbour stays, unlike in `setDesktopControlApps`,
    // where one bad entry refuses the list. The neighbour's 20 titles are exactly the limit.
    expect(desktopControlAppsFrom([choice, app(2, texts(20))])).toEqual([app(2, texts(20))]);
  });

  test('letter case tells macOS apps apart, and titles make another choice', () => {
    const choices = [
      { executable: '/Applications/A.app', name: 'A' },
      { executable: '/Applications/a.app', name: 'A' },
      app(1),
      app(1, ['Inbox']),
    ];
    // Eight entries with four distinct keys: the second round adds nothing, and the order of first
    // appearance is kept.
    expect(desktopControlAppsFrom([...choices, ...choices])).toEqual(choices);
  });

  test('a view holds 50 apps, or the reason why there are none', () => {
    const seen = desktopControlAppsViewFrom({ available: true, open: apps(60), allowed: null, reason: 'x' });
    expect(seen).toEqual({ available: true, open: apps(50), allowed: [] });
    const unavailable = { available: false, open: [], allowed: [app(1)] };
    // Without `available: true` the view counts as unavailable, so the open app given here is
    // discarded while the allowed one is kept.
    const given = { open: apps(1), allowed: [app(1)] };
    expect(desktopControlAppsViewFrom({ ...given, reason: '  ' })).toEqual(unavailable);
    // The limit of 400 includes the ellipsis, which leaves 399 characters of the text.
    expect(desktopControlAppsViewFrom({ ...given, reason: 'x'.repeat(500) })).toEqual({
      ...unavailable,
      reason: `${'x'.repeat(399)}…`,
    });
  });
});

test('an icon is a picture of limited size, and the light one serves in the dark', () => {
  const start = 'data:image/png;base64,';
  // Exactly as long as the limit allows; the dark icon below has one character more, is refused,
  // and falls back to the light one.
  const largest = start + 'A'.repeat(MAX_MARK_ICON_CHARS - start.length);
  expect(markIconFrom({ light: largest, dark: `${largest}A` })).toEqual({ light: largest, dark: largest });
  // An image type outside the list, a quote sign within the base64 part, and a web address: each
  // fails the pattern, and with no light icon the dark one has nothing to fall back on.
  for (const url of ['data:image/svg+xml;base64,AAAA', `${start}AA"onload=`, 'https://x.test/a.png'])
    expect(markIconFrom({ light: url })).toEqual({ light: null, dark: null });
});
