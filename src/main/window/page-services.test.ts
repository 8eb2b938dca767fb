import { describe, expect, test } from 'vitest';
import type { ContextMenuParams, MenuItem } from '../../platform/contract.ts';
import { contextMenuTemplate } from './context-menu.ts';
import { availableDownloadPath, downloadDefaultPath, safeDownloadName } from './downloads.ts';
import { buildErrorSurfaceHtml } from './error-surface-page.ts';
import {
  describeLoadFailure,
  describeLoadUrlRejection,
  isTransientNetworkError,
} from './load-failure-texts.ts';

// The long name shows that bytes are counted, not characters: 125 times "ä" at two bytes in UTF-8
// plus ".pdf" makes 254, and one more would make 256, over a limit of 255.
test.each([
  ['../../evil.sh', 'evil.sh'],
  ['con.txt', '_con.txt'],
  ['...', 'download'],
  ['   ', 'download'],
  ['archive.tar.gz', 'archive.tar.gz'],
  ['a\tb:c.pdf', 'a_b_c.pdf'],
  ['Übersicht – März.pdf', 'Übersicht _ März.pdf'],
  ['C:\\Windows\\win.ini', 'win.ini'],
  [`${'ä'.repeat(300)}.pdf`, `${'ä'.repeat(125)}.pdf`],
])('a download suggested as %j is saved as %j', (suggested, safe) => {
  expect(safeDownloadName(suggested)).toBe(safe);
});

test('a taken download name counts up, and never leaves the folder', () => {
  const taken = new Set(['/d/report.pdf', '/d/report (1).pdf']);
  expect(availableDownloadPath('/d', 'report.pdf', path => taken.has(path))).toBe('/d/report (2).pdf');
  // This name is already 255 characters long, so the counter fits only if the name is shortened;
  // the result must come to 255 again after the folder.
  const long = `v1.${'x'.repeat(252)}`;
  expect(availableDownloadPath('/d', long, path => path === `/d/${long}`)).toHaveLength('/d/'.length + 255);
  // A suggestion that points out of the folder gives no path at all, even with nothing taken.
  expect(downloadDefaultPath('/d', '../x', () => false)).toBeNull();
});

describe('the context menu', () => {
  const params: ContextMenuParams = {
    x: 0,
    y: 0,
    editable: false,
    misspelledWord: '',
    suggestions: [],
    linkUrl: '',
    selectionText: '',
    canCut: true,
    canCopy: true,
    canPaste: true,
    canSelectAll: true,
  };
  // Reduces an item to the first thing it has of label, role and type, so separators can be
  // compared as well.
  const shown = (items: MenuItem[]) => items.map(({ label, role, type }) => label ?? role ?? type);

  test.each([
    ['plain text', {}, []],
    ['a selection', { selectionText: 'word' }, ['copy']],
    ['a file link', { linkUrl: 'file:///etc/passwd' }, []],
    ['a link', { linkUrl: 'https://a.test/' }, ['Copy link address']],
    [
      'a misspelled word that nobody knows',
      { editable: true, misspelledWord: 'wrod' },
      ['No suggestions', 'Add to dictionary', 'separator', 'cut', 'copy', 'paste', 'separator', 'selectAll'],
    ],
  ])('on %s', (_what, change, labels) => {
    const actions = { replaceMisspelling() {}, addToDictionary() {}, copyText() {} };
    expect(shown(contextMenuTemplate({ ...params, ...change }, actions))).toEqual(labels);
  });
});

test('the error page shows outside text literally, cut to size', () => {
  // The detail is 500 characters of markup, enough to force the cut that the ellipsis below
  // proves.
  const html = buildErrorSurfaceHtml('A <b>message</b>', `"${'<img>'.repeat(100)}`);
  expect(html).toContain('A &lt;b&gt;message&lt;/b&gt;');
  expect(html).not.toContain('<img>');
  expect(html).toContain('…');
});

test.each([
  [describeLoadFailure(-7, 'no name'), 'Network error -7'],
  [
    describeLoadFailure(-118, 'net::ERR_CONNECTION_TIMED_OUT'),
    'The connection timed out (ERR_CONNECTION_TIMED_OUT)',
  ],
  [
    describeLoadUrlRejection(new Error('TypeError: net::ERR_NETWORK_IO_SUSPENDED x')),
    'ERR_NETWORK_IO_SUSPENDED',
  ],
  [
    describeLoadUrlRejection({
      toString: () => {
        // Turning this value into text throws, and the description must still come out as the
        // general sentence.
        throw new Error();
      },
    }),
    'The workspace could not be reached.',
  ],
])('%s', (text, expected) => {
  expect(text).toBe(expected);
});

// The last case holds a transient name, but not at the start of the message, so it does not count.
test.each([
  ['Error: net::ERR_NETWORK_CHANGED', true],
  ['net::ERR_CONNECTION_REFUSED', false],
  ['the page said ERR_NETWORK_CHANGED', false],
])('%s passes by itself: %s', (message, passes) => {
  expect(isTransientNetworkError(new Error(message))).toBe(passes);
});
