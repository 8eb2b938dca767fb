/*
 * Pins down how names become safe for one file or folder, with tables of inputs and expected
 * results. The stem rows share one separator and one fallback, so they differ only in stem and
 * suffix.
 */
import { expect, test } from 'vitest';
import { fileSafeName, isImageFileName, isWindowsDeviceName } from './file-safe-name.ts';

const named = (stem: string, suffix: string) =>
  fileSafeName(stem, { separator: ' ', suffix, fallback: 'download' });

// The suffix takes 4 of the 255 bytes and leaves 251. "日" takes 3 bytes, so 83 of them (249) fit
// and an 84th would not.
test.each([
  ['report: Q1/Q2?', '.pdf', 'report Q1 Q2.pdf'],
  ['CON', '.txt', '_CON.txt'],
  ['???', '.txt', 'download.txt'],
  ['a\u202egpj', '.exe', 'a gpj.exe'],
  ['..', '', 'download'],
  ['.', '', 'download'],
  ['..', ' (1)', '.. (1)'],
  ['$&', '.txt', '$&.txt'],
  ['日'.repeat(300), '.txt', `${'日'.repeat(83)}.txt`],
  ['a'.repeat(300), '.txt', `${'a'.repeat(251)}.txt`],
])('fileSafeName(%j, %j)', (stem, suffix, expected) => {
  expect(named(stem, suffix)).toBe(expected);
});

test.each([
  ['nul.tar.gz', true],
  ['COM1 .txt', true],
  ['lpt²', true],
  ['conin$', true],
  ['com0', false],
  ['.con', false],
  ['console.txt', false],
])('isWindowsDeviceName(%j) is %j', (name, expected) => {
  expect(isWindowsDeviceName(name)).toBe(expected);
});

test('isImageFileName goes by the last extension', () => {
  expect(['photo.JPG', 'a.b.heic', 'png', 'notes.txt', 'x.png.txt'].filter(isImageFileName)).toEqual([
    'photo.JPG',
    'a.b.heic',
  ]);
});
