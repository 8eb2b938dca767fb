/*
 * Answers the calls that write text, write bytes or make a folder. Content is checked for type and
 * size before the disk is touched; the change itself then goes through `writeIn`, or through
 * `makeFolder` under a hold. `orFailed` stands around each change and turns errors of the disk
 * into answers, while refusals pass through it. When diagnostics are asked for, the old text is
 * caught at the moment of the replacement, and both texts are handed on once the new file is in
 * place.
 */
import { readBoundedFile } from '../../foundation/files/bounded-read.ts';
import { isAbsence } from '../../foundation/paths/file-probes.ts';
import { grantPath } from '../../policy/path-verdict.ts';
import { type DeviceEnvelope, failedWith, Refusal, refuse } from '../contract/envelope.ts';
import type { DiagnosticsCheck } from '../language-servers/contract.ts';
import type { CallArgs, OpContext, Operation, OperationServices } from '../operation.ts';
import { createHeldWrite, type HeldWriteServices } from './held-write.ts';
import { namedPath } from './named-path.ts';
import type { WriteDiagnostics } from './write-diagnostics.ts';
import { createWriteIn } from './write-in.ts';

/**
 * Also the most that is read of the old text for diagnostics.
 */
const MAX_WRITE_BYTES = 8 * 1024 * 1024;

export interface WriteServices extends Pick<OperationServices, 'folders'>, HeldWriteServices {
  writeDiagnostics: WriteDiagnostics;
}

export function createWriteOperations(services: WriteServices) {
  const { folders, writeDiagnostics } = services;
  const held = createHeldWrite(services);
  const writeIn = createWriteIn({ folders, held });

  const writeText =
    (name: 'fs_write' | 'fs_create'): Operation =>
    async (ctx, sessionId, args) => {
      held.refuseStale(args);
      const { content } = args;
      if (typeof content !== 'string') return refuse('content must be a string');
      // Measured on the string, so a text that is too long is refused before a buffer is made for
      // it.
      mustFit(Buffer.byteLength(content, 'utf8'));
      const bytes = Buffer.from(content, 'utf8');
      const { area, rel_path: wrote } = args;
      return orFailed(name, async () => {
        if (name === 'fs_create') {
          return { ok: true, wrote, created: await writeIn(ctx, sessionId, args, bytes, { create: true }) };
        }
        // Anything but a plain true, or a write outside the shared folders' area, is an ordinary
        // write without diagnostics.
        if (args.diagnose !== true || area !== 'root' || typeof wrote !== 'string') {
          await writeIn(ctx, sessionId, args, bytes);
          return { ok: true, wrote };
        }
        return {
          ok: true,
          wrote,
          diagnostics: await writeDiagnosed(ctx, sessionId, args, bytes, wrote, content),
        };
      });
    };

  async function writeDiagnosed(
    ctx: OpContext,
    sessionId: string,
    args: CallArgs,
    bytes: Buffer,
    relPath: string,
    after: string,
  ): Promise<DiagnosticsCheck> {
    let replaced: { file: string; before: string | null } | undefined;
    await writeIn(ctx, sessionId, args, bytes, {
      async beforeReplace(target, file) {
        // Runs inside the commit, so this is the text that is really being replaced and not the
        // one from the start of the call.
        replaced = { file, before: await textOf(target) };
      },
    });
    // The old content was no text or could not be read. The write stands, and only its diagnostics
    // have failed.
    if (typeof replaced?.before !== 'string') return { status: 'failed' };
    const { file, before } = replaced;
    // The file is already written here. An error thrown from this call would make `orFailed`
    // report the whole write as failed, so the function has to answer with a status instead.
    return writeDiagnostics(ctx, sessionId, { folder: args.folder, relPath, file, before, after });
  }

  const fs_write_bytes_b64: Operation = async (ctx, sessionId, args) => {
    held.refuseStale(args);
    const { b64_content: text, exclusive, rel_path: wrote } = args;
    // Checked beforehand because Node's decoder does not fail on wrong characters but skips them,
    // which would write other bytes than were meant.
    const size = typeof text === 'string' ? decodedSize(text) : null;
    if (typeof text !== 'string' || size === null) return refuse('b64_content is not valid base64');
    mustFit(size);
    return orFailed('fs_write_bytes_b64', async () => {
      const created = await writeIn(ctx, sessionId, args, Buffer.from(text, 'base64'));
      return { ok: true, wrote, bytes: size, ...(exclusive === true && { created }) };
    });
  };

  const fs_ensure_dir: Operation = async (ctx, sessionId, args) => {
    held.refuseStale(args);
    const path = args.rel_path;
    const { root, inside } = await namedPath(folders, ctx, sessionId, args, path);
    const written = grantPath(root, inside);
    // A path such as 'a/..' means the shared folder itself. There is nothing to make, so no hold
    // is taken.
    if (written.ok && written.inside.length === 0) return { ok: true, path };

    return orFailed(
      'fs_ensure_dir',
      async () => {
        await held.asWrite(args.area, root, () => makeFolder(ctx, sessionId, args, root, inside));
        return { ok: true, path };
      },
      { path },
    );
  };

  async function makeFolder(ctx: OpContext, sessionId: string, args: CallArgs, root: string, inside: string) {
    const { absolute } = await held.admit(args.area, root, inside, 'absent-or-dir');
    const current = () => folders.stillCurrent(ctx, sessionId, args);
    await current();
    // `current` is passed along so that the question can be asked again while the folders are
    // being made.
    await folders.mkdirChecked(absolute, current);
  }

  return {
    fs_write: writeText('fs_write'),
    fs_create: writeText('fs_create'),
    fs_write_bytes_b64,
    fs_ensure_dir,
  };
}

/** The disk's own failures are told by their code: the assistant may well know what to do about a full disk. */
export async function orFailed(
  name: string,
  change: () => Promise<DeviceEnvelope>,
  extra: Partial<DeviceEnvelope> = {},
): Promise<DeviceEnvelope> {
  try {
    return await change();
  } catch (failure) {
    // A refusal has its own envelope and code, which must reach the caller unchanged.
    if (failure instanceof Refusal) throw failure;
    return { ...failedWith(name, failure), ...extra };
  }
}

/** What a file holds: nothing when it is not there, null when that is no text. */
async function textOf(file: string): Promise<string | null> {
  try {
    // Strict decoding makes bytes that are no UTF-8 an error; otherwise they would turn into
    // replacement characters and pass for the old text.
    return (await readBoundedFile(file, MAX_WRITE_BYTES, { strictUtf8: true })).text;
  } catch (failure) {
    return isAbsence(failure) ? '' : null;
  }
}

function mustFit(size: number): void {
  if (size <= MAX_WRITE_BYTES) return;
  refuse(
    `that write is ${size} bytes, more than the person's computer takes in one write (at most ${MAX_WRITE_BYTES}); write it in parts`,
  );
}

/** Null for a text that is no Base64. */
function decodedSize(text: string): number | null {
  const padding = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0;
  const digits = text.length - padding;
  // Looking for a wrong character goes through a long text once; matching all the right ones would not.
  const wrong = text.search(/[^A-Za-z0-9+/]/);
  // The search also stops at '=', which is fine from `digits` onwards, where the padding begins.
  // In 'Q=Q=' the padding is 1 and `digits` is 3, so the sign at index 1 makes the text invalid.
  if (text.length % 4 !== 0 || (wrong !== -1 && wrong < digits)) return null;
  return (text.length / 4) * 3 - padding;
}
