/** Layers looked through below the text itself; a text that unfolds further hides something on purpose. */
const MAX_DECODE_PASSES = 24;

/** One layer off: "+" is a blank, and each escape of an ASCII character is decoded by itself. Never fails. */
export function decodeLeniently(text: string): string {
  return text.replace(/\+|%[0-7][\da-f]/gi, code =>
    code === '+' ? ' ' : String.fromCharCode(Number.parseInt(code.slice(1), 16)),
  );
}

/**
 * Whether the test holds for the text or for what it decodes to, layer by layer, beginning at `firstDepth`. A
 * text that is still changing after the last layer counts as a yes.
 */
export function anyDecodedLayer(
  text: string,
  test: (layer: string, depth: number) => boolean,
  firstDepth = 0,
): boolean {
  let layer = text;
  for (let depth = 0; depth <= MAX_DECODE_PASSES; depth++) {
    if (depth >= firstDepth && test(layer, depth)) return true;
    const next = decodeLeniently(layer);
    if (next === layer) return false;
    layer = next;
  }
  return true;
}
