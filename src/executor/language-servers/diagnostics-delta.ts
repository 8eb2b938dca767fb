import { cappedText } from '../../foundation/text/text.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import type { DiagnosticsDelta, ShownDiagnostic } from './contract.ts';

const MAX_SHOWN_DIAGNOSTICS = 20;
const MAX_DIAGNOSTIC_MESSAGE_CHARS = 500;
const MAX_DIAGNOSTIC_FIELD_CHARS = 64;

/** An error as a server publishes it. */
export interface PublishedError {
  message: string;
  /** Both count from 0. */
  line: number;
  character: number;
  source?: string;
  code?: string;
}

const ERROR_SEVERITY = 1;

/** The errors among the diagnostics of a server. Those without a severity count; what is no diagnostic does not. */
export function errorsIn(diagnostics: readonly unknown[]): PublishedError[] {
  return diagnostics.flatMap(diagnostic => {
    if (!isRecord(diagnostic) || typeof diagnostic.message !== 'string') return [];
    const { message, severity = ERROR_SEVERITY, range, source, code } = diagnostic;
    const start = isRecord(range) ? range.start : undefined;
    if (severity !== ERROR_SEVERITY || !isRecord(start)) return [];
    const { line, character } = start;
    if (typeof line !== 'number' || typeof character !== 'number') return [];
    return {
      message,
      line,
      character,
      ...(typeof source === 'string' && { source }),
      ...((typeof code === 'string' || typeof code === 'number') && { code: String(code) }),
    };
  });
}

/** What a change did to a file's errors, wherever in the file they stand now. */
export function diagnosticsDelta(
  before: readonly PublishedError[],
  after: readonly PublishedError[],
  withhold: (text: string) => string,
): DiagnosticsDelta {
  const isNew = newlyShown(before, after, ({ message, code = '', source = '' }) =>
    JSON.stringify([message, code, source]),
  );
  const added = after.filter((_, at) => isNew[at]);
  return {
    new: added.slice(0, MAX_SHOWN_DIAGNOSTICS).map(error => shown(error, withhold)),
    new_count: added.length,
    fixed_count: before.length - (after.length - added.length),
  };
}

/** Tells for each item of the second list whether the first has none like it left to pair it with. */
export function newlyShown<Item>(
  before: readonly Item[],
  after: readonly Item[],
  keyOf: (item: Item) => string,
): boolean[] {
  const left = new Map<string, number>();
  for (const item of before) left.set(keyOf(item), (left.get(keyOf(item)) ?? 0) + 1);
  return after.map(item => {
    const key = keyOf(item);
    const partners = left.get(key) ?? 0;
    if (partners > 0) left.set(key, partners - 1);
    return partners === 0;
  });
}

function shown(
  { line, character, message, source, code }: PublishedError,
  withhold: (text: string) => string,
): ShownDiagnostic {
  const field = (text: string) => cappedText(withhold(text), MAX_DIAGNOSTIC_FIELD_CHARS);
  return {
    line: line + 1,
    column: character + 1,
    message: cappedText(withhold(message), MAX_DIAGNOSTIC_MESSAGE_CHARS),
    ...(source !== undefined && { source: field(source) }),
    ...(code !== undefined && { code: field(code) }),
  };
}
