import { X509Certificate } from 'node:crypto';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const KEY_FILE = 'loopback-key.pem';
const CERT_FILE = 'loopback-cert.pem';
const VALID_YEARS = 10;

export interface LoopbackCertificate {
  key: string;
  cert: string;
}

/** The developer server's own certificate, made on first use and kept in the app's data folder. */
export async function getLoopbackCert(userDataDir: string): Promise<LoopbackCertificate> {
  return readCertificate(userDataDir) ?? makeCertificate(userDataDir);
}

/** Whether a page presented exactly the developer server's certificate. */
export function isLoopbackCertificate(userDataDir: string, presentedPem: string): boolean {
  const own = readCertificate(userDataDir);
  if (!own) return false;
  try {
    return new X509Certificate(own.cert).raw.equals(new X509Certificate(presentedPem).raw);
  } catch {
    return false;
  }
}

function readCertificate(folder: string): LoopbackCertificate | null {
  try {
    const read = (name: string) => readFileSync(join(folder, name), 'utf8');
    return { key: read(KEY_FILE), cert: read(CERT_FILE) };
  } catch {
    return null;
  }
}

async function makeCertificate(folder: string): Promise<LoopbackCertificate> {
  // Every start of the app would wait for this library, which only a developer's first one needs.
  const { generate } = await import('selfsigned');
  const notBeforeDate = new Date();
  const notAfterDate = new Date(notBeforeDate);
  notAfterDate.setFullYear(notAfterDate.getFullYear() + VALID_YEARS);
  const made = await generate([{ name: 'commonName', value: 'localhost' }], {
    keySize: 2048,
    algorithm: 'sha256',
    notBeforeDate,
    notAfterDate,
    extensions: [
      {
        name: 'subjectAltName',
        altNames: [
          { type: 2, value: 'localhost' },
          { type: 7, ip: '127.0.0.1' },
        ],
      },
    ],
  });
  const files = [join(folder, KEY_FILE), join(folder, CERT_FILE)] as const;
  try {
    // Removed first: an existing file would keep its own, perhaps wider, mode.
    for (const file of files) rmSync(file, { force: true });
    writeFileSync(files[0], made.private, { mode: 0o600 });
    writeFileSync(files[1], made.cert);
  } catch (error) {
    for (const file of files) {
      try {
        rmSync(file, { force: true });
      } catch {
        // The write's own failure is the one to tell.
      }
    }
    throw new Error(`Failed to write loopback certificate files: ${error}`);
  }
  return { key: made.private, cert: made.cert };
}
