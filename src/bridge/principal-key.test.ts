/*
 * Checks that a principal key is made only from three usable numeric ids, and that the parser
 * accepts the key so made.
 */
import { expect, test } from 'vitest';
import { filesPrincipalFromUserInfo, parsePrincipal } from './principal-key.ts';

/**
 * The token's own `id` of 1 is there to be passed over: the key starts with 7.
 */
const userInfo = { tokenIdentity: { userIdentityId: 7, id: 1 }, account: { id: 8 }, customer: { id: 9 } };

test('the key names the identity, the account and the active customer', () => {
  expect(filesPrincipalFromUserInfo(userInfo)).toBe('7:8:9');
  expect(parsePrincipal('7:8:9')).toBe('7:8:9');
});

test.each<[string, unknown]>([
  ['no answer', null],
  ['no customer', { ...userInfo, customer: undefined }],
  ['a list in place of the account', { ...userInfo, account: [{ id: 8 }] }],
  ['an id as text', { ...userInfo, account: { id: '8' } }],
  ['an id that lost digits', { ...userInfo, customer: { id: 2 ** 53 } }],
])('%s names nobody', (_, answer) => {
  expect(filesPrincipalFromUserInfo(answer)).toBeNull();
});
