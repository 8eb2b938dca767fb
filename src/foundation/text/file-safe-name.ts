import { utf8Length } from './text.ts';

/** The longest name of one file or folder, in UTF-16 units and in UTF-8 bytes: file systems count either. */
export const MAX_FILENAME_COMPONENT_LENGTH = 255;
const UNSAFE_FILENAME_CHARACTERS = /[<>:"/\\|?*]/g;
const WINDOWS_DEVICE_NAME = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[1-9¹²³])$/i;

const IMAGE_EXTENSIONS = new Set([
  'png',
  'jpg',
  'jpeg',
  'gif',
  'webp',
  'bmp',
  'svg',
  'heic',
  'heif',
  'avif',
  'tif',
  'tiff',
]);

export interface FileSafeNameOptions {
  /** Stands where an unsafe character or a run of white space stood. */
  separator: string;
  /** What must survive whole: an extension, a counter, an id. */
  suffix: string;
  /** The name when nothing of the input survives. */
  fallback: string;
}

/** A name for one file or folder that every file system takes and that stays where it is put. */
export function fileSafeName(name: string | null | undefined, options: FileSafeNameOptions): string {
  const { separator, suffix, fallback } = options;
  const cleaned = (name ?? '')
    .normalize('NFKC')
    .replace(/[\p{Cc}\p{Cf}]/gu, () => separator)
    .trim()
    .replace(UNSAFE_FILENAME_CHARACTERS, () => separator)
    .replace(/\s+/g, () => separator)
    .trim();
  // "." and ".." name folders that exist already, so a download by that name would leave its folder.
  const wanted = cleaned === '' || /^\.{1,2}$/.test(cleaned + suffix) ? fallback : cleaned;
  const safe = (truncateToBudget(wanted, suffix) || fallback) + suffix;
  return isWindowsDeviceName(safe) ? `_${truncateToBudget(wanted, `_${suffix}`)}${suffix}` : safe;
}

/** The longest start of the value, in whole characters, that fits beside the suffix. */
export function truncateToBudget(value: string, suffix: string): string {
  let units = MAX_FILENAME_COMPONENT_LENGTH - suffix.length;
  let bytes = MAX_FILENAME_COMPONENT_LENGTH - utf8Length(suffix);
  let end = 0;
  for (const character of value) {
    units -= character.length;
    bytes -= utf8Length(character);
    if (units < 0 || bytes < 0) break;
    end += character.length;
  }
  return value.slice(0, end).trim();
}

/** Windows opens the device whatever the extension: "nul.tar.gz" is one too. */
export function isWindowsDeviceName(fileName: string): boolean {
  const dot = fileName.indexOf('.');
  return WINDOWS_DEVICE_NAME.test((dot < 0 ? fileName : fileName.slice(0, dot)).trimEnd());
}

export function isImageFileName(name: string): boolean {
  const dot = name.lastIndexOf('.');
  return dot >= 0 && IMAGE_EXTENSIONS.has(name.slice(dot + 1).toLowerCase());
}
