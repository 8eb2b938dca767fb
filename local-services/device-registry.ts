/*
 * Ties each computer's public key to a person and checks that whoever registers or connects holds
 * the matching private key. Both follow the same pattern: a one-time text is fetched, signed by
 * the computer and handed in, where it is used up before the signature is checked. Device records
 * live in the kept state and outlast a restart if a state file is used, while the one-time texts
 * exist only in memory. The stream of calls relies on the connect and owner checks made here.
 */
import { createHash, createPublicKey, verify } from 'node:crypto';
import { DEVICE_ID } from '../src/bridge/device/contract.ts';
import type { AccessTokens } from './access-tokens.ts';
import { type Kept, type RegisteredDevice, randomToken } from './kept-state.ts';
import type { Person } from './people.ts';
import { ROUTES } from './routes.ts';
import { done, type Handlers, json, Refused, type WebRequest } from './web-server.ts';

/**
 * The two prefixes differ, so a signature made for registering cannot serve for connecting. The
 * computer must sign exactly the same bytes, newline included.
 */
const REGISTER_PREFIX = 'larkpin-device-register-v1\n';
const CONNECT_PREFIX = 'larkpin-device-connect-v1\n';
const CHALLENGE_LIFETIME_MS = 5 * 60_000;
const NONCE_LIFETIME_MS = 60_000;

export interface DeviceRegistryDeps {
  kept: Kept;
  tokens: AccessTokens;
}

export type DeviceRegistry = ReturnType<typeof createDeviceRegistry>;

/** Computers become devices of a person by proving that they hold their key, and prove it again to connect. */
export function createDeviceRegistry({ kept, tokens }: DeviceRegistryDeps) {
  // The same object as in the kept state, so changes made through it are what save() writes.
  const { devices } = kept.state;
  // Removed for as long as these services run: nobody who only tries it out loses their computer for good.
  for (const [id, { removed }] of Object.entries(devices)) if (removed) delete devices[id];
  const challenges = createOneTimeTexts(CHALLENGE_LIFETIME_MS);
  const nonces = createOneTimeTexts(NONCE_LIFETIME_MS);

  // An unknown, malformed or removed id gets one and the same refusal.
  function device(id: string | undefined): RegisteredDevice {
    const found = DEVICE_ID.test(id ?? '') ? devices[id!] : undefined;
    if (!found || found.removed) throw new Refused(401, 'unknown_device', 'No such device is registered.');
    return found;
  }

  /** The device of the path, when the request names its owner. */
  function ownedDevice({ params, headers }: WebRequest): RegisteredDevice {
    const found = device(params.device);
    const customer = headers['x-larkpin-customer'];
    const user = headers['x-larkpin-user'];
    if (!customer || !user) throw new Refused(400, 'owner_missing', 'The owner headers are missing.');
    // Header values are text, so the stored ids are turned into strings before the strict
    // comparison.
    if (customer !== String(found.customerId) || user !== String(found.userId)) {
      throw new Refused(403, 'wrong_owner', 'This device belongs to somebody else.');
    }
    return found;
  }

  function checkConnect(request: WebRequest): void {
    const id = request.params.device!;
    const { publicKey } = ownedDevice(request);
    const nonce = String(request.headers['x-larkpin-nonce']);
    const signature = String(request.headers['x-larkpin-signature']);
    // Comes after the owner check, so a request with wrong owner headers does not spend the nonce.
    // A wrong signature does, and the computer then has to fetch a new one.
    if (!nonces.take(nonce, id)) {
      throw new Refused(401, 'wrong_nonce', 'The nonce is unknown, used, expired or of another device.');
    }
    if (!isSigned(`${CONNECT_PREFIX}${id}\n${nonce}`, signature, publicKey)) {
      throw new Refused(401, 'wrong_signature', "The nonce was not signed with this device's key.");
    }
  }

  const handlers: Handlers = {
    [ROUTES.challenge](request) {
      return json({ value: challenges.give(tokens.bearerOf(request, 'desktop').key) });
    },

    async [ROUTES.registerDevice](request) {
      const person = tokens.bearerOf(request, 'desktop');
      const { publicKey, challenge, signature } = JSON.parse(await request.text());
      // Given to this person's key, so a challenge that somebody else fetched is refused here, and
      // is spent by the attempt.
      if (!challenges.take(challenge, person.key)) {
        throw new Refused(
          400,
          'wrong_challenge',
          'The challenge is unknown, used, expired or of another person.',
        );
      }
      if (!isSigned(REGISTER_PREFIX + challenge, signature, publicKey)) {
        throw new Refused(400, 'wrong_signature', 'The challenge was not signed with this key.');
      }
      // The id follows from the raw key bytes, as 64 hex digits. Registering the same key again
      // therefore finds the earlier record instead of making a second one.
      const id = createHash('sha256').update(Buffer.from(publicKey, 'base64url')).digest('hex');
      const { userId, organization } = person;
      const earlier = devices[id];
      if (earlier?.removed) throw new Refused(409, 'removed', 'This device was removed by its owner.');
      if (earlier && earlier.userId !== userId) {
        throw new Refused(403, 'wrong_owner', 'This key belongs to somebody else.');
      }
      // For a repeated registration by the same person this renews the record, including the
      // customer, and the id stays as it was.
      devices[id] = { publicKey, userId, customerId: organization.customerId };
      kept.save();
      return json({ id }, 201);
    },

    [ROUTES.nonce]({ params }) {
      // Called only for its refusal: unknown and removed devices get no nonce.
      device(params.device);
      return json({ value: nonces.give(params.device!) });
    },
  };

  return {
    handlers,
    ownedDevice,
    checkConnect,
    /** The devices of a person, by id. */
    of: (person: Person) =>
      Object.keys(devices).filter(id => !devices[id]!.removed && devices[id]!.userId === person.userId),
    /** A removed device cannot be registered again. */
    remove(id: string) {
      // Marked instead of deleted, because registerDevice needs the record to answer 409. The loop
      // at the next start clears it away.
      device(id).removed = true;
      kept.save();
      return done;
    },
  };
}

/** Texts that prove something once, for whom they were given, within their time. */
function createOneTimeTexts(lifetimeMs: number) {
  const given = new Map<string, { to: string; expiresAt: number }>();
  return {
    give(to: string): string {
      // Expired texts are swept whenever a new one is given, so no timer is needed.
      for (const [text, { expiresAt }] of given) if (expiresAt < Date.now()) given.delete(text);
      const text = randomToken();
      given.set(text, { to, expiresAt: Date.now() + lifetimeMs });
      return text;
    },
    take(text: string, from: string): boolean {
      const entry = given.get(text);
      // Deleted before the checks, so a second attempt finds nothing, even when the first one
      // failed. With a lifetime of 60,000 ms, a text given at 0 is good up to and including
      // 60,000.
      given.delete(text);
      return entry !== undefined && entry.to === from && entry.expiresAt >= Date.now();
    },
  };
}

/** Ed25519, with the raw public key and the signature in base64url. */
function isSigned(text: string, signature: string, publicKey: string): boolean {
  try {
    // Node takes a raw Ed25519 key as the x of a JWK. The null below names no digest, since
    // Ed25519 does its own hashing.
    const key = createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: 'Ed25519', x: publicKey } });
    return verify(null, Buffer.from(text), key, Buffer.from(signature, 'base64url'));
  } catch {
    // A malformed key throws; the caller then refuses it like a wrong signature.
    return false;
  }
}
