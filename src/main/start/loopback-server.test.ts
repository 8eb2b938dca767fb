/*
 * Checks which paths belong to the API, then starts a real HTTPS server on a temporary folder and
 * asks it for a page and an API path. The certificate is made first, since the server and the
 * client that trusts it both need it.
 */
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { get } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { getLoopbackCert, isLoopbackCertificate } from './loopback-certificate.ts';
import { createLoopbackServer, isBackendPath } from './loopback-server.ts';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'larkpin-loopback-'));
});
afterAll(() => rmSync(folder, { recursive: true }));

// '/V1/x' shows that case is ignored; '/users' and '/v10' show that a prefix must end at a slash
// or at the end of the path.
test.each([
  ['/V1/x', true],
  ['/user', true],
  ['/users', false],
  ['/v10', false],
  ['/c/123', false],
])('%s belongs to the API: %s', (path, backend) => {
  expect(isBackendPath(path)).toBe(backend);
});

test('serves the web build with its own certificate, and says when the API cannot be reached', async () => {
  const certificate = await getLoopbackCert(folder);
  // The mask drops the file type bits from the mode and leaves the permissions.
  expect(statSync(join(folder, 'loopback-key.pem')).mode & 0o777).toBe(0o600);
  // The second call must read the stored files; a newly made key would differ.
  expect(await getLoopbackCert(folder)).toEqual(certificate);
  expect(isLoopbackCertificate(folder, certificate.cert)).toBe(true);
  // This text does not parse as a certificate, and the failure to parse counts as no match.
  expect(isLoopbackCertificate(folder, 'another')).toBe(false);

  const webBuild = join(folder, 'dist');
  mkdirSync(webBuild);
  writeFileSync(join(webBuild, 'index.html'), 'the workspace');
  // Nothing is expected to listen on port 1, so the proxied request fails at once.
  const server = await createLoopbackServer({ ...certificate, webBuild, apiTarget: 'http://127.0.0.1:1' });
  // Port 0 lets the system pick a free one, which is read back from address().
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const ask = (path: string) =>
    new Promise<{ status?: number; policy?: unknown; body: string }>((resolve, reject) => {
      // Passing the certificate as ca keeps verification on. Without a shared agent no idle
      // connection is left to hold up the server's close.
      get({ host: '127.0.0.1', port, path, ca: certificate.cert, agent: false }, response => {
        let body = '';
        response.on('data', chunk => (body += chunk));
        response.on('end', () => {
          const policy = response.headers['permissions-policy'];
          resolve({ status: response.statusCode ?? 0, policy, body });
        });
      }).on('error', reject);
    });
  try {
    // No such file exists in the build, so index.html answers for the workspace's own route.
    expect(await ask('/c/123')).toMatchObject({ status: 200, body: 'the workspace' });
    expect((await ask('/c/123')).policy).toContain('microphone=(self)');
    expect(await ask('/v1/devices')).toMatchObject({ status: 502, body: 'backend unreachable' });
  } finally {
    server.close();
  }
});
