/** In the order in which a shortcut's text names them. */
export const SHORTCUT_MODIFIERS = ['Control', 'Alt', 'Shift', 'Command', 'Super'] as const;

export const SHORTCUT_KEY_NAMES: ReadonlySet<string> = new Set([
  ...'ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789',
  ...Array.from({ length: 24 }, (_, index) => `F${index + 1}`),
  ...['Space', 'Up', 'Down', 'Left', 'Right'],
]);

const MAX_SHORTCUT_CHARS = 64;

/** A global shortcut as the system takes it ("Control+Shift+Space"), or null. Shift alone would take a letter away. */
export function shortcutFrom(raw: unknown): string | null {
  if (typeof raw !== 'string' || raw.length > MAX_SHORTCUT_CHARS) return null;
  const modifiers = raw.split('+');
  const key = modifiers.pop();
  if (key === undefined || !SHORTCUT_KEY_NAMES.has(key)) return null;
  const inOrder = SHORTCUT_MODIFIERS.filter(name => modifiers.includes(name));
  if (inOrder.join('+') !== modifiers.join('+')) return null;
  return inOrder.some(name => name !== 'Shift') ? raw : null;
}
