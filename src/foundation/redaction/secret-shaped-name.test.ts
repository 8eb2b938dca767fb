/*
 * Pins `isSecretShapedName` from both sides: names that must count as secrets, then near misses
 * that must not.
 */
import { expect, test } from 'vitest';
import { isSecretShapedName } from './secret-shaped-name.ts';

test.each([
  'API_KEY',
  'publicKey',
  'githubToken',
  '--access-token',
  'DB_PASSWORD_2',
  'TOKEN_PROD',
  'secret-hex',
  'PASSWORD_BASE64',
  'apikey',
  'clientsecret',
  'mytoken',
  'apikeyprod',
  'JWTKey',
  'myKEYs',
  'auth',
  'AUTHS',
  'Connection-String',
  'DSN',
  'authorization_url',
  'session cookie',
])('%s names a secret', name => {
  expect(isSecretShapedName(name)).toBe(true);
});

// The last telling word decides: "token_id" ends on "id", while "KEY_VERSION" loses its variant
// word and leaves a bare "key".
test.each([
  '',
  '--',
  'key',
  'KEYS',
  'key2',
  'KEY_VERSION',
  'key_prod',
  'keyprod',
  'monkey',
  'token_id',
  'SECRET_COUNT',
  'PASSWORD_URL',
  'tokenizer',
  'author',
  'book_authors',
  'authorship',
  'port',
  'base64',
])('%s names none', name => {
  expect(isSecretShapedName(name)).toBe(false);
});
