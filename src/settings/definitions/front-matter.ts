/** A line of three hyphens, with nothing but blanks behind them. */
const FENCE = /^---[ \t\r]*$/;
const BYTE_ORDER_MARK = '\ufeff';

/** A file that opens with a header between two fences. */
export interface FrontMatter {
  /** With both fences, without the line end behind the closing one. */
  header: string;
  /** The lines between the fences, without the last line end. */
  inner: string;
  rest: string;
}

export function opensLeadingFrontmatter(text: string): boolean {
  const start = startOf(text);
  return FENCE.test(text.slice(start, lineEnd(text, start)));
}

/** Null when the text does not open with a fence, or the fence is never closed. */
export function splitLeadingFrontmatter(text: string): FrontMatter | null {
  if (!opensLeadingFrontmatter(text)) return null;
  const start = startOf(text);
  const innerStart = lineEnd(text, start) + 1;
  for (let at = innerStart; at <= text.length; at = lineEnd(text, at) + 1) {
    const end = lineEnd(text, at);
    if (!FENCE.test(text.slice(at, end))) continue;
    const headerEnd = end < text.length && text[end - 1] === '\r' ? end - 1 : end;
    return {
      header: text.slice(start, headerEnd),
      inner: text.slice(innerStart, at).replace(/\r?\n$/, ''),
      rest: text.slice(headerEnd),
    };
  }
  return null;
}

/** The value of a key that stands on one line, for a header that is not read as YAML. Escapes stay as written. */
export function frontmatterLineValue(inner: string, key: string): string | null {
  const line = inner.split(/\r?\n/).find(candidate => candidate.startsWith(`${key}:`));
  const value = line?.slice(key.length + 1).trim() ?? '';
  const quoted = /^(?:"([^"]*)"|'([^']*)')\s*(?:#.*)?$/s.exec(value);
  if (quoted) return quoted[1] || quoted[2] || null;
  if (value.startsWith('#')) return null;
  return value.replace(/\s#.*$/s, '').trimEnd() || null;
}

const startOf = (text: string) => (text.startsWith(BYTE_ORDER_MARK) ? 1 : 0);

function lineEnd(text: string, from: number): number {
  const end = text.indexOf('\n', from);
  return end < 0 ? text.length : end;
}
