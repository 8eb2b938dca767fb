/** Whether a UTF-16 unit is the first half of a surrogate pair. */
export function isHigh(unit: number): boolean {
  return unit >= 0xd800 && unit <= 0xdbff;
}

/** Whether a UTF-16 unit is the second half of a surrogate pair. */
export function isLow(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff;
}

/** A cut at `end` that answers true here would split a character: move it one unit earlier. */
export function endsOnHighSurrogate(text: string, end: number): boolean {
  return end > 0 && isHigh(text.charCodeAt(end - 1));
}

/** The text in at most `max` UTF-16 units, the ellipsis of a cut included. */
export function cappedText(text: string, max: number): string {
  if (text.length <= max) return text;
  if (max <= 0) return '';
  const end = max - 1;
  return `${text.slice(0, endsOnHighSurrogate(text, end) ? end - 1 : end)}…`;
}

/** The index just after the first `count` code points, or the text's length when it has fewer. */
export function codePointIndex(text: string, count: number): number {
  let index = 0;
  for (let left = count; left > 0 && index < text.length; left--) index += unitsAt(text, index);
  return index;
}

/** The first `max` code points, without an ellipsis. */
export function firstCodePoints(text: string, max: number): string {
  return text.length <= max ? text : text.slice(0, codePointIndex(text, max));
}

export function codePointLength(text: string): number {
  let count = 0;
  for (let index = 0; index < text.length; index += unitsAt(text, index)) count++;
  return count;
}

/** The size of the text's UTF-8 form, counted without encoding it. Runs in pages too, which have no Buffer. */
export function utf8Length(text: string): number {
  let bytes = 0;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) bytes += 1;
    else if (unit < 0x800) bytes += 2;
    else if (isHigh(unit) && isLow(text.charCodeAt(index + 1))) {
      bytes += 4;
      index++;
    } else bytes += 3;
  }
  return bytes;
}

export function hasControlCharacter(text: string): boolean {
  return /[\0-\x1f\x7f-\x9f]/.test(text);
}

/** For showing a text that may hold control characters: each becomes U+FFFD. */
export function withControlCharactersShown(text: string): string {
  return text.replace(/[\0-\x1f\x7f-\x9f]/g, '\ufffd');
}

function unitsAt(text: string, index: number): 1 | 2 {
  return isHigh(text.charCodeAt(index)) && isLow(text.charCodeAt(index + 1)) ? 2 : 1;
}
