import { join } from 'node:path';
import { parse } from 'yaml';
import { argumentHintLine } from '../../bridge/folder-trust/contract.ts';
import { createKeyedSingleFlight } from '../../foundation/async/single-flight.ts';
import { readTextPrefix } from '../../foundation/files/bounded-read.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import { linkOrUnknown } from '../../policy/person-definitions.ts';
import { readInFolder } from '../../policy/read-in-folder.ts';
import { skillDirectoryName } from './definition-names.ts';
import { frontmatterLineValue, splitLeadingFrontmatter } from './front-matter.ts';

/** In code points. A definition's body never leaves the computer on the app's own account. */
const MAX_DEFINITION_HEADER_CHARS = 8_192;
const HINT_KEY = 'argument-hint';

export interface DefinitionText {
  text: string;
  truncated: boolean;
}

export interface DefinitionHeader {
  path: string;
  /** Empty when the file opens with no closed header. */
  text: string;
}

const headerReads = createKeyedSingleFlight<DefinitionText | null>();

/** Null when the file cannot be read, or only through a link. */
export async function readDefinitionHeader(folder: string, path: string): Promise<DefinitionHeader | null> {
  const read = await headerReads(join(folder, path), () =>
    readLinkFree(folder, path, MAX_DEFINITION_HEADER_CHARS),
  );
  return read && { path, text: splitLeadingFrontmatter(read.text)?.header ?? '' };
}

/** The start of a file to which no link leads, neither before the read nor after it. */
export async function readLinkFree(
  folder: string,
  relative: string,
  maxChars: number,
): Promise<DefinitionText | null> {
  if (await linkOrUnknown(folder, relative)) return null;
  const read = await readInFolder(folder, relative, file =>
    readTextPrefix(file, maxChars, 4 * maxChars),
  ).catch(() => null);
  return (await linkOrUnknown(folder, relative)) ? null : read;
}

// ── Argument hints ──────────────────────────────────────────────────────────────────────────────────────

/** What to write behind each skill and command, by its name, for those whose header says so. */
export async function readSkillHints(
  folder: string,
  skills: readonly string[],
): Promise<Record<string, string>> {
  const hints = new Map<string, string>();
  for (const path of skills) {
    const header = await readDefinitionHeader(folder, path);
    const hint = header && argumentHint(header.text);
    if (hint) hints.set(skillDirectoryName(path), hint);
  }
  return Object.fromEntries(hints);
}

export function argumentHint(header: string): string | null {
  const inner = splitLeadingFrontmatter(header)?.inner;
  const hint = inner === undefined ? null : (yamlText(inner, HINT_KEY) ?? lineText(inner, HINT_KEY));
  return hint === null ? null : argumentHintLine(hint);
}

function yamlText(inner: string, key: string): string | null {
  try {
    // Nobody reads the errors, and a picture of the place for each of thousands takes long.
    const values: unknown = parse(inner, { logLevel: 'error', prettyErrors: false });
    const value = isRecord(values) && Object.hasOwn(values, key) ? values[key] : null;
    return typeof value === 'string' ? value : null;
  } catch {
    return null;
  }
}

/** People write hints such as [file], which YAML takes for a list. */
function lineText(inner: string, key: string): string | null {
  const value = frontmatterLineValue(inner, key);
  return value === null || /^[|>]/.test(value) ? null : value;
}
