import type { PlatformName, Tray, TrayMaker } from '../contract.ts';
import { createSignal } from '../signal.ts';
import type { Bus, OpenBus } from './message-bus.ts';
import { createTrayMenu } from './tray-menu.ts';

export interface TrayDeps {
  platform: PlatformName;
  openSessionBus: OpenBus;
  /** The name under which the desktop remembers where the person wants the icon. */
  id: string;
  processId: number;
}

const WATCHER = 'org.kde.StatusNotifierWatcher';
const WATCHER_OBJECT = { path: '/StatusNotifierWatcher', interface: WATCHER };
const ITEM = { path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' };
const MENU_PATH = '/MenuBar';

/** Icons in the notification area of a Linux desktop. */
export function createTrayMaker({ platform, openSessionBus, id, processId }: TrayDeps): TrayMaker {
  let made = 0;
  return {
    async create(iconPath) {
      if (platform !== 'linux') throw new Error('This system has no place for an icon of ours.');
      const bus = await openSessionBus();
      try {
        if (!(await hasPlace(bus))) throw new Error('This desktop has no place for an icon.');
        const busName = `${ITEM.interface}-${processId}-${++made}`;
        return await placeIcon(bus, busName, id, iconPath);
      } catch (error) {
        bus.close();
        throw error;
      }
    },
  };
}

/** A watcher may run without a panel that shows what it gathers. */
async function hasPlace(bus: Bus): Promise<boolean> {
  if (!(await bus.offers(WATCHER))) return false;
  const [shown] = await bus.call(
    { to: WATCHER, path: WATCHER_OBJECT.path, interface: 'org.freedesktop.DBus.Properties', member: 'Get' },
    'ss',
    WATCHER,
    'IsStatusNotifierHostRegistered',
  );
  return (shown as { value?: unknown } | undefined)?.value === true;
}

async function placeIcon(bus: Bus, busName: string, id: string, firstIcon: string): Promise<Tray> {
  const click = createSignal();
  const pointerEnter = createSignal();
  // There is no word of the pointer over the icon: the menu's opening is the moment to bring it up to date.
  const menu = createTrayMenu(bus, MENU_PATH, pointerEnter.emit);
  let iconPath = firstIcon;
  let toolTip = '';
  let destroyed = false;

  const announce = (member: string) => {
    if (!destroyed) bus.emitSignal({ ...ITEM, member });
  };
  bus.offer(ITEM.path, {
    interface: ITEM.interface,
    properties: {
      Category: ['s', () => 'ApplicationStatus'],
      Id: ['s', () => id],
      Title: ['s', () => toolTip || id],
      Status: ['s', () => 'Active'],
      WindowId: ['i', () => 0],
      // A full path is taken as the picture's file.
      IconName: ['s', () => iconPath],
      IconThemePath: ['s', () => ''],
      IconPixmap: ['a(iiay)', () => []],
      OverlayIconName: ['s', () => ''],
      OverlayIconPixmap: ['a(iiay)', () => []],
      AttentionIconName: ['s', () => ''],
      AttentionIconPixmap: ['a(iiay)', () => []],
      AttentionMovieName: ['s', () => ''],
      ToolTip: ['(sa(iiay)ss)', () => ['', [], toolTip, '']],
      ItemIsMenu: ['b', () => false],
      Menu: ['o', () => MENU_PATH],
    },
    methods: {
      Activate: ['ii', '', () => click.emit()],
      SecondaryActivate: ['ii', '', () => {}],
      // The panel shows the menu itself.
      ContextMenu: ['ii', '', () => {}],
      Scroll: ['is', '', () => {}],
    },
  });
  const register = () =>
    bus.call({ to: WATCHER, ...WATCHER_OBJECT, member: 'RegisterStatusNotifierItem' }, 's', busName);
  await bus.takeName(busName);
  await register();
  // A panel that starts anew has forgotten its icons.
  await bus.onSignal(
    {
      from: 'org.freedesktop.DBus',
      path: '/org/freedesktop/DBus',
      interface: 'org.freedesktop.DBus',
      member: 'NameOwnerChanged',
    },
    (name, _before, owner) => {
      if (name === WATCHER && owner !== '' && !destroyed) register().catch(() => {});
    },
  );

  return {
    setToolTip(text) {
      toolTip = text;
      announce('NewToolTip');
      announce('NewTitle');
    },
    setContextMenu: items => menu.set(items),
    setIcon(path) {
      iconPath = path;
      announce('NewIcon');
    },
    onClick: click.on,
    onPointerEnter: pointerEnter.on,
    displayBalloon() {},
    destroy() {
      if (destroyed) return;
      destroyed = true;
      // The panel takes the icon away when its name leaves the bus.
      bus.close();
    },
    isDestroyed: () => destroyed,
  };
}
