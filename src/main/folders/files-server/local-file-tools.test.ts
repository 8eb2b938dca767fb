/*
 * Checks that shapeContent leaves no full path in what the page sees, with POSIX and Windows rules
 * on whichever system runs the tests.
 */
import { posix, win32 } from 'node:path';
import { expect, test } from 'vitest';
import { shapeContent } from './local-file-tools.ts';

const [APP, DRIVE] = ['/home/ada/app', 'C:\\Users\\Ada\\app'];

// In the first row the file becomes "src/a.ts", the outside path is dropped, the folder itself
// reads ".", and the closing remark stays. The Windows rows differ in letter case and slashes.
test.each([
  [
    'desktop_search_files',
    APP,
    '/home/ada/app/src/a.ts\r\n/etc/passwd\n/home/ada/app\nNo more.',
    'src/a.ts\n.\nNo more.',
  ],
  ['desktop_search_files', DRIVE, 'c:\\users\\ADA\\app\\src\\a.ts\nC:\\Users\\Ben\\a.ts', 'src/a.ts'],
  ['desktop_list_directory', APP, 'Listing of /home/ada/app/src', 'Listing of ./src'],
  ['desktop_list_directory', DRIVE, 'Not in c:/users/ada/APP or C:\\Users\\Ada\\app', 'Not in . or .'],
] as const)('%s in %s shows no path of this computer', (tool, root, text, shown) => {
  const rules = root === DRIVE ? win32 : posix;
  expect(shapeContent(tool, root, [{ type: 'text', text }], rules)).toEqual([{ type: 'text', text: shown }]);
});

test('files in an answer are named within the folder, and what is no known block is left out', () => {
  // The number 7 is no valid mimeType, so `shown` expects the field to be gone.
  const resource = (uri: string) => ({ type: 'resource', resource: { uri, blob: 'AA==', mimeType: 7 } });
  const shown = (uri: string) => ({ type: 'resource', resource: { uri, blob: 'AA==' } });
  const blocks = [
    resource('file:///home/ada/app/a%20b.png'),
    resource('file:///etc/shadow'),
    resource('https://elsewhere.example/home/ada/app/x'),
    { type: 'resource', resource: { uri: 'file:///home/ada/app/a', text: 'no blob' } },
    { type: 'image', data: 'AA==' },
    { type: 'link', uri: APP },
    null,
  ];
  // Files outside the folder and web addresses shrink to ".", while a resource without a blob, an
  // unknown type and null vanish. The image gets a general type.
  expect(shapeContent('desktop_list_directory', APP, blocks, posix)).toEqual([
    shown('file-grant:a b.png'),
    shown('file-grant:.'),
    shown('file-grant:.'),
    { type: 'image', data: 'AA==', mimeType: 'application/octet-stream' },
  ]);
  expect(
    shapeContent('desktop_list_directory', DRIVE, [resource('file:///C:/Users/Ada/app/x')], win32),
  ).toEqual([shown('file-grant:x')]);
});
