import { existsSync } from 'node:fs';
import type { Message, MessageBus } from 'dbus-next';
import { boundedCall } from '../../foundation/async/bounded-call.ts';

/** One connection to a message bus of a Linux desktop. */
export interface Bus {
  call(target: BusMember & { to: string }, signature?: string, ...values: unknown[]): Promise<unknown[]>;
  /** Hears a signal that the owner of the name `from` sends, and nobody else's of that name. */
  onSignal(source: BusMember & { from: string }, listener: (...values: unknown[]) => void): Promise<void>;
  emitSignal(source: BusMember, signature?: string, ...values: unknown[]): void;
  /** Offers an object to the other programs on the bus. */
  offer(path: string, object: BusObject): void;
  takeName(name: string): Promise<void>;
  /** Whether somebody answers to the name, or is started when it is called. */
  offers(name: string): Promise<boolean>;
  variant(signature: string, value: unknown): unknown;
  close(): void;
}

export interface BusMember {
  path: string;
  interface: string;
  member: string;
}

export interface BusObject {
  interface: string;
  /** Signature and value by name. */
  properties: Record<string, readonly [signature: string, read: () => unknown]>;
  /** Signatures of what goes in and comes out; several outgoing values are a list. */
  methods: Record<string, readonly [takes: string, gives: string, run: (...values: never[]) => unknown]>;
}

export type OpenBus = () => Promise<Bus>;

const ANSWER_MS = 10_000;
const BUS_ITSELF = {
  to: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};
const SYSTEM_BUS = 'unix:path=/var/run/dbus/system_bus_socket';

export function systemBusAddress(env: NodeJS.ProcessEnv): string {
  return env.DBUS_SYSTEM_BUS_ADDRESS || SYSTEM_BUS;
}

/** Null when this process belongs to no desktop session. */
export function sessionBusAddress(env: NodeJS.ProcessEnv): string | null {
  if (env.DBUS_SESSION_BUS_ADDRESS) return env.DBUS_SESSION_BUS_ADDRESS;
  const usual = env.XDG_RUNTIME_DIR && `${env.XDG_RUNTIME_DIR}/bus`;
  return usual && existsSync(usual) ? `unix:path=${usual}` : null;
}

export async function openBus(address: string | null): Promise<Bus> {
  const socket = address && socketOf(address);
  if (!socket) throw new Error('There is no message bus here.');
  // Loaded late: most of the app starts without it.
  const dbus = await import('dbus-next');
  const connection = dbus.sessionBus({ busAddress: `unix:socket=${socket}` });
  await boundedCall(() => connected(connection), ANSWER_MS, 'connecting to the message bus');
  // Without a listener a broken connection would end the app.
  connection.on('error', () => {});

  async function call(target: BusMember & { to: string }, signature = '', ...values: unknown[]) {
    const { to: destination, path, interface: iface, member } = target;
    const message = new dbus.Message({
      destination,
      path,
      interface: iface,
      member,
      signature,
      body: values,
    });
    const reply = await boundedCall(() => connection.call(message), ANSWER_MS, `${iface}.${member}`);
    return (reply?.body ?? []) as unknown[];
  }

  async function ownerOf(name: string): Promise<unknown> {
    const [owner] = await call({ ...BUS_ITSELF, member: 'GetNameOwner' }, 's', name);
    return owner;
  }

  return {
    call,
    async onSignal({ from, path, interface: iface, member }, listener) {
      const rule = `type='signal',sender='${from}',path='${path}',interface='${iface}',member='${member}'`;
      await call({ ...BUS_ITSELF, member: 'AddMatch' }, 's', rule);
      connection.on('message', (message: Message) => {
        const { type, sender, body } = message;
        const named = message.interface === iface && message.member === member && message.path === path;
        if (type !== dbus.MessageType.SIGNAL || !named) return;
        // Any program may send us a signal of this name directly, past the rule.
        ownerOf(from)
          .then(owner => owner === sender && listener(...body))
          .catch(() => {});
      });
    },
    emitSignal({ path, interface: iface, member }, signature = '', ...values) {
      connection.send(dbus.Message.newSignal(path, iface, member, signature, values));
    },
    offer(path, object) {
      connection.export(path, describedObject(dbus, object));
    },
    async takeName(name) {
      const reply = await connection.requestName(name, dbus.NameFlag.DO_NOT_QUEUE);
      if (reply !== dbus.RequestNameReply.PRIMARY_OWNER) throw new Error(`${name} is taken.`);
    },
    async offers(name) {
      const lists = await Promise.all(
        ['ListNames', 'ListActivatableNames'].map(member => call({ ...BUS_ITSELF, member })),
      );
      return lists.some(([names]) => Array.isArray(names) && names.includes(name));
    },
    variant: (signature, value) => new dbus.Variant(signature, value),
    close: () => connection.disconnect(),
  };
}

function connected(connection: MessageBus): Promise<void> {
  return new Promise((resolve, reject) => {
    connection.on('connect', resolve);
    connection.on('error', reject);
  });
}

/** The socket of a bus address, "\0" before the name of one that is in no folder; null for other transports. */
function socketOf(addresses: string): string | null {
  for (const address of addresses.split(';')) {
    const found = /^unix:(?:.*,)?(path|abstract)=([^,]*)/.exec(address);
    if (found) return (found[1] === 'abstract' ? '\0' : '') + decodeURIComponent(found[2]!);
  }
  return null;
}

function describedObject(dbus: typeof import('dbus-next'), object: BusObject) {
  class Described extends dbus.interface.Interface {}
  const members = Described.prototype as object;
  for (const [name, [, read]] of Object.entries(object.properties)) {
    Object.defineProperty(members, name, { get: read });
  }
  for (const [name, [, , run]] of Object.entries(object.methods)) {
    Object.defineProperty(members, name, { value: run });
  }
  Described.configureMembers({
    properties: mapValues(object.properties, ([signature]) => ({ signature, access: 'read' as const })),
    methods: mapValues(object.methods, ([inSignature, outSignature]) => ({ inSignature, outSignature })),
  });
  return new Described(object.interface);
}

function mapValues<From, To>(record: Record<string, From>, to: (value: From) => To): Record<string, To> {
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, to(value)]));
}
