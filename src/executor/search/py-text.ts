/** A file's bytes as Python reads text: malformed ones replaced, and one "\n" for every kind of line end. */
export function pyText(bytes: Buffer): string {
  const text = bytes.toString('utf8');
  return text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text;
}

/** The lines of a text, counted from 0, each with its line feed. */
export interface TextLines {
  count: number;
  start(line: number): number;
  /** The line that holds this character; the last one beyond the end. */
  at(position: number): number;
  /** The text from the first line to the last. */
  from(first: number, last: number): string;
}

export function linesOf(text: string): TextLines {
  const starts: number[] = [];
  for (let start = 0; start < text.length; ) {
    starts.push(start);
    const end = text.indexOf('\n', start);
    start = end === -1 ? text.length : end + 1;
  }
  return {
    count: starts.length,
    start: line => starts[line]!,
    at(position) {
      let low = 0;
      let high = starts.length - 1;
      while (low < high) {
        const middle = (low + high + 1) >>> 1;
        if (starts[middle]! <= position) low = middle;
        else high = middle - 1;
      }
      return low;
    },
    from: (first, last) => text.slice(starts[first], starts[last + 1] ?? text.length),
  };
}
