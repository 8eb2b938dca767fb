/*
 * Parses one address 50,000 times to show that the punycode host never varies, and that
 * scheme-less text gives null.
 */
import { expect, test } from 'vitest';
import { parsedUrl } from './parsed-url.ts';

test('reads an address the same way however often it was read before', () => {
  const hosts = Array.from({ length: 50_000 }, () => parsedUrl('https://café.example/')?.hostname);
  expect(new Set(hosts)).toEqual(new Set(['xn--caf-dma.example']));
  expect(parsedUrl('café.example')).toBeNull();
});
