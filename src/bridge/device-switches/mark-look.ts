import { isOneOf, membersOf } from '../plain-data.ts';

export const MARK_THEMES = ['system', 'light', 'dark'] as const;
export type MarkTheme = (typeof MARK_THEMES)[number];

export const MARK_THEME_LABELS: Record<MarkTheme, string> = {
  system: 'Match my computer',
  light: 'Light',
  dark: 'Dark',
};

export function isMarkTheme(value: unknown): value is MarkTheme {
  return isOneOf(MARK_THEMES, value);
}

export function markThemeFrom(value: unknown): MarkTheme {
  return isMarkTheme(value) ? value : 'system';
}

/** A picture of 5 MiB, and the words of a data URL around it. */
export const MAX_MARK_ICON_CHARS = 5 * 1024 * 1024 + 64;
const IMAGE_DATA_URL = /^data:image\/(?:png|jpe?g|webp|gif);base64,[A-Za-z0-9+/]+=*$/;

/** The signed-in company's own icon on the floating mark; a neutral figure stands where there is none. */
export interface MarkIcon {
  light: string | null;
  dark: string | null;
}

export function markIconUrl(value: unknown): string | null {
  return typeof value === 'string' && value.length <= MAX_MARK_ICON_CHARS && IMAGE_DATA_URL.test(value)
    ? value
    : null;
}

export function markIconFrom(value: unknown): MarkIcon {
  const icon = membersOf(value, 'light', 'dark');
  const light = markIconUrl(icon?.light);
  return { light, dark: markIconUrl(icon?.dark) ?? light };
}
