import { createHash, randomBytes } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import type { DeviceRegistry } from './device-registry.ts';
import { randomToken } from './kept-state.ts';
import { ROUTES } from './routes.ts';
import { done, type Handlers, Refused, type WebRequest } from './web-server.ts';

const HEARTBEAT_MS = 15_000;
/** How long the service waits past a call's deadline: the computer still tells what became of the call. */
const LATE_RESULT_MS = 15_000;
const MAX_RESULT_BYTES = 16 * 1024 * 1024;
/** A computer names at most this many calls that it carries; of others nothing can be told. */
const MAX_CARRIED_CALLS = 16;
const MAX_KEPT_FRAMES = 256;

export interface DeviceCallRequest {
  device: string;
  /** The conversation. */
  sessionId: string;
  name: string;
  args: Record<string, unknown>;
  /** From now to the call's deadline. */
  seconds?: number;
  signal?: AbortSignal;
}

type Ending =
  | { outcome: 'answered'; envelope: Record<string, unknown> }
  /** Nobody took it in time, it was cancelled before, or the computer forgot it. */
  | { outcome: 'expired' | 'cancelled' | 'lost' };
export type DeviceCallOutcome = Ending & { ms: number };

interface Call {
  id: string;
  device: string;
  state: 'waiting' | 'accepted' | 'ended';
  end(ending: Ending): void;
}

interface Frame {
  id: number;
  text: string;
  /** Sent again until the call is taken. Other frames are sent once. */
  call?: Call;
}

interface Connection {
  token: string;
  stream: ServerResponse;
  /** Open, but nothing comes any more. */
  isSilent?: true;
}

interface Line {
  /** It outlasts its stream, until the computer connects again. */
  connection: Connection | null;
  frames: Frame[];
  lastFrame: number;
  report: { sequence: number; text: string } | null;
}

export type DeviceCalls = ReturnType<typeof createDeviceCalls>;

/** Carries the assistant's calls to the computers, over the stream that each of them holds open. */
export function createDeviceCalls({ registry }: { registry: DeviceRegistry }) {
  const lines = new Map<string, Line>();
  const calls = new Map<string, Call>();

  function lineOf(device: string): Line {
    const line = lines.get(device) ?? { connection: null, frames: [], lastFrame: 0, report: null };
    lines.set(device, line);
    return line;
  }

  function isConnected(device: string): boolean {
    const stream = lines.get(device)?.connection?.stream;
    return stream !== undefined && !stream.destroyed && !stream.writableEnded;
  }

  // ── The assistant's side ──────────────────────────────────────────────────────────────────────────────

  function call(request: DeviceCallRequest): Promise<DeviceCallOutcome> {
    const { device, sessionId, name, seconds = 60, signal } = request;
    const id = randomBytes(16).toString('hex');
    const started = performance.now();
    const expiresAt = Math.floor(Date.now() / 1000) + seconds;
    const args = { ...decidedUnder(device), ...request.args };
    return new Promise(resolve => {
      const timers = [
        setTimeout(() => entry.state === 'waiting' && entry.end({ outcome: 'expired' }), seconds * 1000),
        setTimeout(() => entry.end({ outcome: 'expired' }), seconds * 1000 + LATE_RESULT_MS),
      ];
      const entry: Call = {
        id,
        device,
        state: 'waiting',
        end(ending) {
          if (entry.state === 'ended') return;
          entry.state = 'ended';
          // The entry is remembered, the answer must not be: it may be large.
          entry.end = hasEnded;
          for (const timer of timers) clearTimeout(timer);
          signal?.removeEventListener('abort', cancel);
          resolve({ ...ending, ms: Math.round(performance.now() - started) });
        },
      };
      const cancel = () => cancelCall(entry);
      calls.set(id, entry);
      const meta = { call_id: id, session_id: sessionId, expires_at: expiresAt };
      const params = { name, arguments: args, _meta: meta };
      sendFrame(device, { jsonrpc: '2.0', id, method: 'tools/call', params }, entry);
      if (signal?.aborted) cancel();
      else signal?.addEventListener('abort', cancel, { once: true });
    });
  }

  /** A turn names the settings that it was decided under; the computer refuses it when they have changed. */
  function decidedUnder(device: string): { managed_reports?: string[] } {
    const text = lineOf(device).report?.text;
    return text === undefined ? {} : { managed_reports: [createHash('sha256').update(text).digest('hex')] };
  }

  /** A call that was taken already still brings its answer. */
  function cancelCall(entry: Call): void {
    const method = 'notifications/cancelled';
    sendFrame(entry.device, { jsonrpc: '2.0', method, params: { requestId: entry.id } });
    if (entry.state === 'waiting') entry.end({ outcome: 'cancelled' });
  }

  function notify(device: string, params: unknown): void {
    sendFrame(device, { jsonrpc: '2.0', method: 'notifications/larkpin/attention', params });
  }

  function sendFrame(device: string, message: object, entry?: Call): void {
    const line = lineOf(device);
    line.lastFrame += 1;
    const frame: Frame = { id: line.lastFrame, text: JSON.stringify(message), ...(entry && { call: entry }) };
    line.frames = [...line.frames.filter(({ call }) => call?.state !== 'ended'), frame].slice(
      -MAX_KEPT_FRAMES,
    );
    write(line, eventText(frame));
  }

  function write(line: Line, text: string): void {
    const { stream, isSilent } = line.connection ?? {};
    if (stream && !isSilent && !stream.destroyed && !stream.writableEnded) stream.write(text);
  }

  // ── The computer's side ───────────────────────────────────────────────────────────────────────────────

  function connect(request: WebRequest, stream: ServerResponse): void {
    const line = lineOf(request.params.device!);
    line.connection?.stream.end();
    line.connection = { token: randomToken(), stream };
    // Each connection counts its reports afresh.
    if (line.report) line.report.sequence = 0;
    forgetDropped(request);

    stream.write(`event: connected\ndata: ${JSON.stringify({ connectionToken: line.connection.token })}\n\n`);
    const lastSeen = Number(request.headers['last-event-id'] ?? Number.POSITIVE_INFINITY);
    for (const frame of line.frames) {
      if (frame.call ? frame.call.state === 'waiting' : frame.id > lastSeen) stream.write(eventText(frame));
    }
    const heartbeat = setInterval(() => write(line, ': still here\n\n'), HEARTBEAT_MS);
    stream.once('close', () => clearInterval(heartbeat));
  }

  /** Calls that the computer took before, and no longer carries, will never be answered. */
  function forgetDropped({ params, headers }: WebRequest): void {
    const carried = String(headers['x-larkpin-carried-calls'] ?? '').split(',');
    if (carried.length >= MAX_CARRIED_CALLS) return;
    for (const entry of calls.values()) {
      const isDropped =
        entry.device === params.device && entry.state === 'accepted' && !carried.includes(entry.id);
      if (isDropped) entry.end({ outcome: 'lost' });
    }
  }

  function checkConnection(request: WebRequest): void {
    registry.ownedDevice(request);
    const token = lineOf(request.params.device!).connection?.token;
    if (!token || request.headers['x-larkpin-connection'] !== token) {
      throw new Refused(401, 'wrong_connection', 'This is not the current connection of the device.');
    }
  }

  function openCall({ params }: WebRequest): Call {
    const entry = calls.get(params.call!);
    if (entry?.device !== params.device)
      throw new Refused(404, 'unknown_call', 'No such call was sent here.');
    if (entry!.state === 'ended') throw new Refused(409, 'call_ended', 'The call has ended.');
    return entry!;
  }

  const handlers: Handlers = {
    [ROUTES.callStream](request) {
      registry.checkConnect(request);
      return {
        status: 200,
        headers: { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' },
        stream: stream => connect(request, stream),
      };
    },

    /** Answered alike when it is repeated: the first answer may have been lost on its way. */
    [ROUTES.accept](request) {
      checkConnection(request);
      openCall(request).state = 'accepted';
      return done;
    },

    async [ROUTES.result](request) {
      const text = await request.text(MAX_RESULT_BYTES);
      checkConnection(request);
      const entry = openCall(request);
      if (entry.state !== 'accepted') throw new Refused(409, 'not_accepted', 'The call was not accepted.');
      entry.end({ outcome: 'answered', envelope: envelopeIn(text, entry.id) });
      return done;
    },

    async [ROUTES.managedSettings](request) {
      const text = await request.text();
      checkConnection(request);
      const sequence = Number(request.headers['x-larkpin-report-sequence']);
      if (!Number.isSafeInteger(sequence) || sequence < 1) {
        throw new Refused(400, 'wrong_sequence', 'A report needs its number.');
      }
      const line = lineOf(request.params.device!);
      checkReport(text);
      // Of two reports that overtook each other, the newer one holds.
      if (!line.report || sequence >= line.report.sequence) line.report = { sequence, text };
      return done;
    },
  };

  return {
    handlers,
    call,
    notify,
    isConnected,
    /** The managed settings that a computer reported last, as text. */
    reportOf: (device: string): string | null => lines.get(device)?.report?.text ?? null,
    disconnect: (device: string): void => void lines.get(device)?.connection?.stream.end(),
    /** For tests: the stream stays open, and neither frames nor heartbeats come. */
    silence(device: string): void {
      const { connection } = lineOf(device);
      if (connection) connection.isSilent = true;
    },
    /** For tests: writes to a computer's stream as it is, whole or broken. */
    writeRaw: (device: string, text: string): void => write(lineOf(device), text),
    close(): void {
      for (const entry of calls.values()) entry.end({ outcome: 'lost' });
    },
  };
}

/** Out here, where it can hold nothing of the call. */
const hasEnded = () => {};

const eventText = ({ id, text }: Frame) => `id: ${id}\ndata: ${text}\n\n`;

function envelopeIn(text: string, callId: string): Record<string, unknown> {
  const { jsonrpc, id, result } = JSON.parse(text);
  const envelope = result?.structuredContent;
  if (jsonrpc !== '2.0' || id !== callId || typeof envelope?.ok !== 'boolean') {
    throw new Refused(400, 'wrong_result', 'This is not the result of the call.');
  }
  return envelope;
}

const REPORT_FIELDS = [
  'outsideSandboxOff',
  'bypassOff',
  'forbiddenCommandPrefixes',
  'promptedCommandPrefixes',
  'unreadable',
];

/** The digest is taken of the text, so a report in another order or spacing would never match. */
function checkReport(text: string): void {
  const report = JSON.parse(text);
  if (Object.keys(report).join() !== REPORT_FIELDS.join() || JSON.stringify(report) !== text) {
    throw new Refused(400, 'wrong_report', 'The report is not in its exact form.');
  }
}
