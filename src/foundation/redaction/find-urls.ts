const SCHEME_CHARACTER = /[a-z0-9+.-]/i;
/** A "'" ends a URL only where no word goes on behind it: a password or a name in it may hold one. */
const URL_END = /[\s"<>]|'(?!\w)/g;
const SENTENCE_END = '.,;:!?)]}';

/**
 * Replaces every URL of a free text, leaving the punctuation of the sentence behind it alone. Looks for "://"
 * and then back for the scheme: one pattern for the whole would try each letter of "a-a-a-…" as a start.
 */
export function replaceUrls(text: string, replace: (url: string) => string): string {
  let replaced = '';
  let copied = 0;
  let searched = 0;
  for (let colon = text.indexOf('://'); colon !== -1; colon = text.indexOf('://', searched)) {
    searched = colon + 3;
    const start = schemeStart(text, copied, colon);
    if (start === colon) continue;
    URL_END.lastIndex = searched;
    searched = URL_END.exec(text)?.index ?? text.length;
    if (searched === colon + 3) continue;
    const end = withoutSentenceEnd(text, colon + 3, searched);
    replaced += text.slice(copied, start) + replace(text.slice(start, end));
    copied = end;
  }
  return copied === 0 ? text : replaced + text.slice(copied);
}

/** The first letter before the colon that begins a word and is followed by scheme characters only. */
function schemeStart(text: string, floor: number, colon: number): number {
  let start = colon;
  for (let index = colon - 1; index >= floor && SCHEME_CHARACTER.test(text.charAt(index)); index--) {
    const beginsWord = index === 0 || !/\w/.test(text.charAt(index - 1));
    if (beginsWord && /[a-z]/i.test(text.charAt(index))) start = index;
  }
  return start;
}

function withoutSentenceEnd(text: string, bodyStart: number, bodyEnd: number): number {
  let end = bodyEnd;
  while (end > bodyStart && SENTENCE_END.includes(text.charAt(end - 1))) end--;
  return end;
}
