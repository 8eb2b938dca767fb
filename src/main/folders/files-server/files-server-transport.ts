/*
 * Joins the protocol's server to the port of the parent process: incoming values are checked
 * against the message schema before they reach the server, and outgoing ones are posted as they
 * are.
 */
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { JSONRPCMessageSchema } from '@modelcontextprotocol/sdk/types.js';
import { openParentPort, type ParentPort } from '../../../foundation/processes/parent-port.ts';

/** Carries the files server's messages over the channel to the app that started it. */
export function createFilesServerTransport(open: () => ParentPort = openAppPort): Transport {
  let port: ParentPort | null = null;

  const transport: Transport = {
    async start() {
      port = open();
      port.onMessage(value => {
        // The listener stays on the port after close, so a late message is dropped here.
        if (port === null) return;
        const message = JSONRPCMessageSchema.safeParse(value);
        if (message.success) transport.onmessage?.(message.data);
        else transport.onerror?.(message.error);
      });
    },
    async send(message) {
      port?.post(message);
    },
    async close() {
      port = null;
      transport.onclose?.();
    },
  };
  return transport;
}

function openAppPort(): ParentPort {
  // Node sets process.send only in a process started with a message channel.
  if (process.send === undefined) {
    throw new Error('The files server runs only as a process that the app started.');
  }
  return openParentPort();
}
