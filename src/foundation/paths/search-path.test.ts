/*
 * Checks the order, the duplicates and the empty entries of merged search paths.
 */
import { expect, test } from 'vitest';
import { mergePath, putFirstOnPath, withLoginPath } from './search-path.ts';

test('search paths are joined without empty entries, which mean the current folder', () => {
  expect(mergePath('/opt/bin:/usr/bin', '/usr/bin::/bin')).toBe('/opt/bin:/usr/bin:/bin');
  const env = { PATH: '/bin', HOME: '/home/ann' };
  expect(withLoginPath(env, '/opt/bin')).toEqual({ PATH: '/opt/bin:/bin', HOME: '/home/ann' });
  // With nothing to add, the same object comes back, not a copy.
  expect(withLoginPath(env, '')).toBe(env);
  expect(withLoginPath({}, '/opt/bin')).toEqual({ PATH: '/opt/bin' });
});

// "c:\py\" counts as "C:\Py", since case and closing backslashes are ignored, and the variable
// keeps the spelling it had.
test.each([
  [{ Path: 'C:\\Windows;c:\\py\\;C:\\Tools' }, { Path: 'C:\\Py;C:\\Windows;C:\\Tools' }],
  [{ path: '' }, { path: 'C:\\Py' }],
  [{}, { PATH: 'C:\\Py' }],
])('on Windows folders lead the search path once: %j', (env: NodeJS.ProcessEnv, after) => {
  putFirstOnPath(env, ['C:\\Py']);
  expect(env).toEqual(after);
});
