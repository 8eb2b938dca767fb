import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import { redactHomePaths } from '../../foundation/redaction/home-paths.ts';

interface Frame {
  function?: string;
  filename: string;
  lineno: number;
  colno: number;
  in_app: boolean;
}

const MAX_CAUSES = 5;
const MAX_FRAMES = 50;

/** A thrown value and what caused it, the deepest cause first, as the reporting service reads them. */
export function describeException(thrown: unknown): Record<string, unknown>[] {
  const values: Record<string, unknown>[] = [];
  for (let error = thrown; values.length < MAX_CAUSES; error = error.cause) {
    if (!(error instanceof Error)) {
      if (values.length === 0) values.push({ type: 'Error', value: describeUnknownError(error) });
      break;
    }
    const frames = framesOf(error.stack);
    values.unshift({
      type: String(error.name),
      value: String(error.message),
      ...(frames.length > 0 && { stacktrace: { frames } }),
    });
  }
  return values;
}

/** The engine names the innermost call first, the service wants it last. */
function framesOf(stack: unknown): Frame[] {
  if (typeof stack !== 'string') return [];
  return stack
    .split('\n', MAX_FRAMES)
    .flatMap(line => frameOf(line) ?? [])
    .reverse();
}

function frameOf(line: string): Frame | null {
  const place = /^\s+at (?:(.*) \()?(.*?):(\d+):(\d+)\)?$/.exec(line);
  if (!place) return null;
  const [, name, filename = '', lineno, colno] = place;
  return {
    ...(name && { function: name }),
    // A copy installed for one person lies below their home folder.
    filename: redactHomePaths(filename),
    lineno: Number(lineno),
    colno: Number(colno),
    in_app: !filename.startsWith('node:') && !filename.includes('node_modules'),
  };
}
