import { cappedText } from '../../foundation/text/text.ts';
import { allRebuilt, entriesOf, MAX_ITEMS_READ, membersOf, wellFormed } from '../plain-data.ts';

export const MAX_DESKTOP_CONTROL_APPS = 50;
export const MAX_DESKTOP_CONTROL_TITLES = 20;
export const MAX_APP_TEXT_CHARS = 260;
const MAX_REASON_CHARS = 400;

/** One choice of an app that the assistant may use. */
export interface DesktopControlApp {
  /** The program's full path: a Windows .exe or a macOS app. */
  executable: string;
  name: string;
  /** The window titles that the choice is limited to; without them it is the whole program. */
  titles?: string[];
}

export interface DesktopControlAppsView {
  /** Whether the open apps could be listed. */
  available: boolean;
  open: DesktopControlApp[];
  allowed: DesktopControlApp[];
  /** Why they could not. */
  reason?: string;
}

export const NO_DESKTOP_CONTROL_APPS: DesktopControlAppsView = { available: false, open: [], allowed: [] };

export function desktopAppText(value: unknown): string | null {
  return typeof value === 'string' && value.length <= MAX_APP_TEXT_CHARS && value.trim() !== ''
    ? wellFormed(value)
    : null;
}

/** Windows programs compare without regard to letter case, macOS apps with it. */
export function desktopProgramKey(executable: string): string {
  return executable.startsWith('/') ? executable : executable.toLowerCase();
}

/** Two choices with the same key are the same choice. */
export function desktopControlChoiceKey({ executable, titles }: DesktopControlApp): string {
  const limit = titles ? `titles\n${JSON.stringify(titles)}` : 'whole';
  return `${desktopProgramKey(executable)}\n${limit}`;
}

/** The usable choices of a list. */
export function desktopControlAppsFrom(value: unknown): DesktopControlApp[] {
  const apps = new Map<string, DesktopControlApp>();
  for (const entry of entriesOf(value, MAX_ITEMS_READ) ?? []) {
    const app = desktopControlAppFrom(entry);
    if (!app) continue;
    const key = desktopControlChoiceKey(app);
    if (!apps.has(key)) apps.set(key, app);
    if (apps.size === MAX_DESKTOP_CONTROL_APPS) break;
  }
  return [...apps.values()];
}

/**
 * The list, or null unless it is one and every entry counts: what is saved replaces the person's allowed apps,
 * so a request that is no list must never pass for an empty one.
 */
export function desktopControlAppsWhole(value: unknown): DesktopControlApp[] | null {
  const entries = entriesOf(value, MAX_DESKTOP_CONTROL_APPS + 1);
  if (!entries || entries.length > MAX_DESKTOP_CONTROL_APPS) return null;
  const apps = desktopControlAppsFrom(entries);
  return apps.length === entries.length ? apps : null;
}

export function desktopControlAppsViewFrom(value: unknown): DesktopControlAppsView {
  const view = membersOf(value, 'available', 'open', 'allowed', 'reason');
  if (!view) return NO_DESKTOP_CONTROL_APPS;
  const allowed = desktopControlAppsFrom(view.allowed);
  if (view.available === true) return { available: true, open: desktopControlAppsFrom(view.open), allowed };
  const reason = typeof view.reason === 'string' ? cappedText(view.reason.trim(), MAX_REASON_CHARS) : '';
  return { available: false, open: [], allowed, ...(reason !== '' && { reason }) };
}

function desktopControlAppFrom(value: unknown): DesktopControlApp | null {
  const app = membersOf(value, 'executable', 'name', 'titles');
  const executable = desktopAppText(app?.executable);
  const name = desktopAppText(app?.name);
  if (!app || executable === null || name === null) return null;
  if (app.titles === undefined) return { executable, name };
  const entries = entriesOf(app.titles, MAX_DESKTOP_CONTROL_TITLES + 1);
  if (!entries || entries.length === 0 || entries.length > MAX_DESKTOP_CONTROL_TITLES) return null;
  const titles = allRebuilt(entries, desktopAppText);
  return titles && { executable, name, titles };
}
