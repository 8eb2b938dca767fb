import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { HelperProcess } from '../../../platform/contract.ts';

/** The files server gives up a search after half of this: without an answer it is stuck, and is ended. */
const TOOL_CALL_MS = 120_000;
/** Whoever shares a folder waits for the server's start, and for a second one when the first fails. */
const START_MS = 15_000;

export interface ServedRoot {
  /** The folder's file URL. */
  uri: string;
  name: string;
}

/** One running files server. */
export interface FilesChild {
  readonly pid: number | undefined;
  /** Fails when the server ended or does not answer. */
  callTool(name: string, args: Record<string, unknown>): Promise<{ content: unknown[]; isError: boolean }>;
  /** Tells the server to ask for its folders again. */
  rootsChanged(): Promise<void>;
  close(): Promise<void>;
  /** Once; at once when it has ended already. */
  onExit(listener: () => void): void;
}

export type FilesChildSpawner = (roots: () => ServedRoot[]) => Promise<FilesChild>;

export interface FilesChildSpawnerDeps {
  fork(): HelperProcess;
  clientVersion: string;
  /** One line of the server's output. */
  onStderr(line: string): void;
}

/** Starts files servers; each may read exactly the folders that `roots` lists when it asks. */
export function createFilesChildSpawner({
  fork,
  clientVersion,
  onStderr,
}: FilesChildSpawnerDeps): FilesChildSpawner {
  return async roots => {
    // Loaded with the first shared folder: the protocol's schemas take a while, and no window waits for them.
    const [{ Client }, { JSONRPCMessageSchema, ListRootsRequestSchema }] = await Promise.all([
      import('@modelcontextprotocol/sdk/client/index.js'),
      import('@modelcontextprotocol/sdk/types.js'),
    ]);
    const child = fork();
    let ended = false;
    child.onExit(() => {
      ended = true;
    });
    child.onStdout(linesOf(onStderr));
    child.onStderr(linesOf(onStderr));

    const client = new Client(
      { name: 'corvanta-desktop', version: clientVersion },
      { capabilities: { roots: { listChanged: true } } },
    );
    client.setRequestHandler(ListRootsRequestSchema, () => ({ roots: roots() }));
    const parse = (value: unknown) => JSONRPCMessageSchema.parse(value);
    // Ends the server when it does not answer.
    await client.connect(createFilesProcessTransport(child, parse), { timeout: START_MS });
    return {
      get pid() {
        return child.pid;
      },
      async callTool(name, args) {
        const stuck = setTimeout(() => child.killNow(), TOOL_CALL_MS);
        try {
          const options = { timeout: 2 * TOOL_CALL_MS };
          const { content, isError } = await client.callTool({ name, arguments: args }, undefined, options);
          return { content: Array.isArray(content) ? content : [], isError: isError === true };
        } finally {
          clearTimeout(stuck);
        }
      },
      rootsChanged: () => client.sendRootsListChanged(),
      close: () => client.close(),
      onExit(listener) {
        if (ended) listener();
        else child.onExit(listener);
      },
    };
  };
}

/** Carries the protocol's messages over the channel to a process of ours. */
export function createFilesProcessTransport(
  child: HelperProcess,
  parse: (value: unknown) => Parameters<NonNullable<Transport['onmessage']>>[0],
): Transport {
  const transport: Transport = {
    async start() {
      child.onExit(() => transport.onclose?.());
      child.onMessage(value => {
        try {
          transport.onmessage?.(parse(value));
        } catch (failure) {
          transport.onerror?.(failure as Error);
        }
      });
      if (child.pid === undefined) await spawned(child);
    },
    async send(message) {
      child.post(message);
    },
    async close() {
      // It only reads, so it has nothing to finish; one that hangs would keep its callers waiting.
      child.killNow();
    },
  };
  return transport;
}

function spawned(child: HelperProcess): Promise<void> {
  return new Promise((resolve, reject) => {
    child.onSpawn(resolve);
    child.onExit(() => reject(new Error("the files host's utility process exited before it started")));
  });
}

function linesOf(write: (line: string) => void): (chunk: Uint8Array) => void {
  const decoder = new TextDecoder();
  return chunk => {
    for (const line of decoder.decode(chunk, { stream: true }).split(/\r?\n/)) {
      if (line.trim() !== '') write(line);
    }
  };
}
