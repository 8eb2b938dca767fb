import type { MenuItem } from '../contract.ts';
import type { DialogDesk } from './dialog-window.ts';

/** A line of a menu as its window shows it; `id` tells which one was picked. */
export interface MenuLine {
  id: number;
  kind: 'item' | 'separator';
  label: string;
  enabled: boolean;
  checked: boolean;
  depth: number;
}

const ROLE_LABELS: Record<NonNullable<MenuItem['role']>, string> = {
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  selectAll: 'Select all',
};

/** The menu from top to bottom, a submenu's items indented below its own line, and the item behind each line. */
export function menuLines(items: readonly MenuItem[]): { lines: MenuLine[]; items: MenuItem[] } {
  const lines: MenuLine[] = [];
  const behind: MenuItem[] = [];
  function add(items: readonly MenuItem[], depth: number) {
    for (const item of items) {
      const id = behind.push(item) - 1;
      lines.push({
        id,
        kind: item.type === 'separator' ? 'separator' : 'item',
        label: item.label ?? (item.role ? ROLE_LABELS[item.role] : ''),
        enabled: item.enabled !== false && !item.submenu,
        checked: item.checked === true,
        depth,
      });
      if (item.submenu) add(item.submenu, depth + 1);
    }
  }
  add(items, 0);
  return { lines, items: behind };
}

/** Runs in a menu's window. */
export function runMenu(lines: MenuLine[], { make, answer }: DialogDesk) {
  const rows = lines.map(({ id, kind, label, enabled, checked, depth }) =>
    kind === 'separator'
      ? make('hr', {})
      : make(
          'button',
          { disabled: !enabled, onclick: () => answer(id), style: `padding-left: ${12 + depth * 16}px` },
          checked ? `✓ ${label}` : label,
        ),
  );
  document.body.append(make('main', { className: 'menu' }, ...rows));
  const choices = rows.filter(row => row.matches('button:enabled'));
  choices[0]?.focus();
  addEventListener('keydown', event => {
    const at = choices.indexOf(document.activeElement as HTMLElement);
    const step = { ArrowDown: 1, ArrowUp: choices.length - 1 }[event.key];
    if (event.key === 'Escape') answer(null);
    if (step === undefined || choices.length === 0) return;
    event.preventDefault();
    choices[(at + step) % choices.length]!.focus();
  });
}
