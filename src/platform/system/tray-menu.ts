/*
 * Keeps a menu as a numbered tree and serves it on the bus, where the panel asks for lines and
 * reports clicks. `set` rebuilds the tree and its index; the bus methods read that shared state
 * when they are called, so they answer from the latest `set`. `revision` rises when the look
 * changes, and `openLine` compares it before and after the callback to learn whether the menu was
 * changed.
 */
import type { MenuItem } from '../contract.ts';
import type { Bus } from './message-bus.ts';

const MENU = 'com.canonical.dbusmenu';

/** One line of the menu as the panel knows it. Line 0 is the menu itself. */
interface Line {
  id: number;
  item: MenuItem;
  children: Line[];
}

/** A menu that the panel draws: it asks for the lines and says which one the person chose. */
export function createTrayMenu(bus: Bus, path: string, aboutToShow: () => void) {
  let root: Line = { id: 0, item: { submenu: [] }, children: [] };
  let lines = new Map([[0, root]]);
  let revision = 1;
  let lastId = 0;

  function set(items: readonly MenuItem[]) {
    const before = root;
    const firstId = sameLook(before.item, { submenu: items }) ? (before.children[0]?.id ?? 1) : lastId + 1;
    // A new look gets new numbers, so that a click on a line that has gone chooses no other. The same look keeps
    // them: the panel need not draw it again.
    let nextId = firstId;
    const lineOf = (item: MenuItem): Line => {
      // The parent takes its number before its submenu is mapped, so trees of equal shape are
      // numbered alike from the same start.
      const id = nextId++;
      return { id, item, children: (item.submenu ?? []).map(lineOf) };
    };
    root = { id: 0, item: { submenu: items }, children: items.map(lineOf) };
    // Setting an empty menu twice makes `nextId - 1` 0 the second time; the maximum keeps `lastId`
    // from falling back to numbers already used.
    lastId = Math.max(lastId, nextId - 1);
    lines = new Map([root, ...descendants(root)].map(line => [line.id, line]));
    // Tree and index are replaced by now even for an equal look, since the new items may carry
    // other click handlers.
    if (sameLook(before.item, root.item)) return;
    revision++;
    bus.emitSignal({ path, interface: MENU, member: 'LayoutUpdated' }, 'ui', revision, 0);
  }

  function choose(id: number, event: string) {
    const item = lines.get(id)?.item;
    // An unknown number is passed over, and an item that leaves `enabled` out counts as enabled.
    if (event === 'clicked' && item && item.enabled !== false) item.click?.();
  }

  /** Whether the panel has to ask for the lines again. */
  function openLine(id: number): boolean {
    const before = revision;
    // The callback has to call `set` before it returns for its change to count in the answer.
    if (id === 0) aboutToShow();
    return revision !== before;
  }

  // A depth of 1 gives the line's direct children without theirs; -1 never counts down to 0 and so
  // gives the whole tree.
  const layoutOf = (line: Line, depth: number, names: readonly string[]): unknown => [
    line.id,
    lookOf(line, names),
    depth === 0
      ? []
      : line.children.map(child => bus.variant('(ia{sv}av)', layoutOf(child, depth - 1, names))),
  ];

  function lookOf({ id, item }: Line, names: readonly string[]): Record<string, unknown> {
    const look = id === 0 ? { 'children-display': 'submenu' } : propertiesOf(item);
    return Object.fromEntries(
      Object.entries(look)
        .filter(([name]) => names.length === 0 || names.includes(name))
        .map(([name, value]) => [name, bus.variant(signatureOf(value), value)]),
    );
  }

  bus.offer(path, {
    interface: MENU,
    properties: {
      Version: ['u', () => 3],
      TextDirection: ['s', () => 'ltr'],
      Status: ['s', () => 'normal'],
      IconThemePath: ['as', () => []],
    },
    methods: {
      GetLayout: [
        'iias',
        'u(ia{sv}av)',
        (id: number, depth: number, names: string[]) => [
          revision,
          layoutOf(lines.get(id) ?? root, depth, names),
        ],
      ],
      GetGroupProperties: [
        'aias',
        'a(ia{sv})',
        (ids: number[], names: string[]) =>
          [...lines.values()]
            .filter(({ id }) => ids.length === 0 || ids.includes(id))
            .map(line => [line.id, lookOf(line, names)]),
      ],
      GetProperty: [
        'is',
        'v',
        (id: number, name: string) => lookOf(lines.get(id) ?? root, [name])[name] ?? bus.variant('s', ''),
      ],
      Event: ['isvu', '', (id: number, event: string) => choose(id, event)],
      EventGroup: [
        'a(isvu)',
        'ai',
        (events: [number, string][]) => {
          for (const [id, event] of events) choose(id, event);
          return events.map(([id]) => id).filter(id => !lines.has(id));
        },
      ],
      AboutToShow: ['i', 'b', openLine],
      AboutToShowGroup: [
        'ai',
        'aiai',
        (ids: number[]) => [ids.filter(openLine), ids.filter(id => !lines.has(id))],
      ],
    },
  });
  return { set };
}

function descendants({ children }: Line): Line[] {
  return children.flatMap(child => [child, ...descendants(child)]);
}

function sameLook(one: MenuItem, other: MenuItem): boolean {
  // Only what the panel is sent counts: items that differ just in `click` look the same.
  const look = (item: MenuItem): unknown => [propertiesOf(item), (item.submenu ?? []).map(look)];
  return JSON.stringify(look(one)) === JSON.stringify(look(other));
}

function propertiesOf({ type, label = '', enabled, checked, submenu }: MenuItem) {
  if (type === 'separator') return { type };
  return {
    // An underscore marks the next letter as the line's key.
    label: label.replaceAll('_', '__').replaceAll('\0', ''),
    enabled: enabled !== false,
    ...(type === 'checkbox' && { 'toggle-type': 'checkmark', 'toggle-state': checked ? 1 : 0 }),
    ...(submenu && { 'children-display': 'submenu' }),
  };
}

function signatureOf(value: unknown): string {
  return typeof value === 'string' ? 's' : typeof value === 'boolean' ? 'b' : 'i';
}
