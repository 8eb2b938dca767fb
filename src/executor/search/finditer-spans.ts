/** Where each match lies in the text, in UTF-16 units, in the order of Python's finditer. */
export function* finditerSpans(regex: RegExp, text: string): Generator<[start: number, end: number]> {
  const global = new RegExp(regex.source, `${regex.flags}g`);
  for (let at = 0; at <= text.length; ) {
    global.lastIndex = at;
    const match = global.exec(text);
    if (!match) return;
    const start = match.index;
    const end = start + match[0].length;
    yield [start, end];
    // Never into a surrogate pair: the engine would step back and find the same place again.
    at = end > start ? end : start + ((text.codePointAt(start) ?? 0) > 0xffff ? 2 : 1);
  }
}
