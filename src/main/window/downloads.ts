/*
 * Suggests where the save dialog of a download should start. Only downloads from the app's own
 * windows and origins get a suggestion: the proposed name is cleaned, numbered until it is free,
 * and checked to lie directly in the Downloads folder. Names are split into stem and extension, so
 * that shortening and numbering leave the extension whole.
 */
import { extname, join, resolve } from 'node:path';
import { fileSafeName, isWindowsDeviceName } from '../../foundation/text/file-safe-name.ts';
import { utf8Length } from '../../foundation/text/text.ts';
import type { Download, PageContents } from '../../platform/contract.ts';

const FALLBACK_NAME = 'download';
const MAX_NAME_UNITS = 255;
const MAX_NAME_BYTES = 255;
/**
 * The global flag makes `replace` change every match. Use it with `replace` or `search`, since
 * `test` would remember its position between calls.
 */
const FORBIDDEN_CHARACTER = /[^\p{L}\p{M}\p{N} ._()-]/gu;
const SAFE_EXTENSION = /^\.[A-Za-z0-9]{1,16}$/;

export interface DownloadHandlerDeps {
  downloadsDir(): string;
  exists(path: string): boolean;
  isOwnWindow(source: PageContents): boolean;
  isOwnedOrigin(url: string): boolean;
}

/** The app's own downloads start their save dialog in the Downloads folder, under a safe and free name. */
export function createDownloadHandler({
  downloadsDir,
  exists,
  isOwnWindow,
  isOwnedOrigin,
}: DownloadHandlerDeps) {
  return function offer(download: Download): void {
    const { source } = download;
    // Both the page and the download's own address must belong to the app; otherwise no default
    // path is set.
    if (!source || !isOwnWindow(source) || !isOwnedOrigin(source.url()) || !isOwnedOrigin(download.url))
      return;
    const path = downloadDefaultPath(downloadsDir(), safeDownloadName(download.suggestedName), exists);
    if (path !== null) download.setDefaultPath(path);
  };
}

export function safeDownloadName(suggested: string): string {
  // Normalizing comes before splitting, because it can turn a full-width slash into an ordinary
  // one. "../a/report.pdf" leaves "report.pdf".
  const last = suggested.normalize('NFKC').split(/[/\\]/).at(-1) ?? '';
  const name = last.replace(FORBIDDEN_CHARACTER, '_').replace(/^[.\s]+/, '');
  const { stem, extension: suffix } = partsOf(name);
  const safe = fileSafeName(stem, { separator: ' ', suffix, fallback: FALLBACK_NAME }).replace(/[.\s]+$/, '');
  return isSafeDownloadName(safe) ? safe : FALLBACK_NAME;
}

export function availableDownloadPath(dir: string, name: string, taken: (path: string) => boolean): string {
  const { stem, extension } = partsOf(name);
  let path = join(dir, name);
  // If "report.pdf" and "report (1).pdf" are taken, the next try is "report (2).pdf": each number
  // is added to the original stem.
  for (let n = 1; taken(path); n += 1) {
    const suffix = ` (${n})${extension}`;
    path = join(dir, fileSafeName(stem, { separator: ' ', suffix, fallback: FALLBACK_NAME }));
  }
  return path;
}

/** Null when the name would lead anywhere but into the folder itself. */
export function downloadDefaultPath(
  dir: string,
  name: string,
  taken: (path: string) => boolean,
): string | null {
  const path = resolve(availableDownloadPath(dir, name, taken));
  // The parent must be the folder itself, so a name like "a/b" gives null.
  return resolve(path, '..') === resolve(dir) ? path : null;
}

/** What is too long or too odd for an extension belongs to the name, which may be cut. */
function partsOf(name: string) {
  // "archive.tar.gz" splits into "archive.tar" and ".gz". In "notes.my report" the last part
  // contains a space, so the whole name is the stem.
  const last = extname(name);
  const extension = SAFE_EXTENSION.test(last) ? last : '';
  return { stem: name.slice(0, name.length - extension.length), extension };
}

function isSafeDownloadName(name: string): boolean {
  // Length is measured twice because the units differ: 200 times "é" is 200 units, but 400 bytes,
  // which is too long.
  return (
    name !== '' &&
    name.search(FORBIDDEN_CHARACTER) === -1 &&
    !/^[.\s]|[.\s]$/.test(name) &&
    name.length <= MAX_NAME_UNITS &&
    utf8Length(name) <= MAX_NAME_BYTES &&
    !isWindowsDeviceName(name)
  );
}
