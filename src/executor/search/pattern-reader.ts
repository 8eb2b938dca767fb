/** Why a pattern does not run: a sentence that names the construct. */
export class UnsupportedPattern extends Error {
  override readonly name = 'UnsupportedPattern';
}

export function refusePattern(reason: string): never {
  throw new UnsupportedPattern(reason);
}

/** `constructs`, in the plural, are what Python knows and this search does not. */
export function notSupported(constructs: string): never {
  refusePattern(`${constructs} are not supported on this computer`);
}

/** Reads a pattern once, from left to right. */
export class PatternReader {
  readonly text: string;
  private at = 0;

  constructor(text: string) {
    this.text = text;
  }

  get done(): boolean {
    return this.at >= this.text.length;
  }

  /** One character, or an empty text at the end. */
  next(): string {
    return this.take(/./suy)?.[0] ?? '';
  }

  comes(text: string): boolean {
    return this.text.startsWith(text, this.at);
  }

  /** What a sticky expression finds right here, which is passed over. */
  take(expected: RegExp): RegExpExecArray | null {
    const found = this.see(expected);
    if (found) this.at += found[0].length;
    return found;
  }

  /** As `take`, without moving on. */
  see(expected: RegExp): RegExpExecArray | null {
    expected.lastIndex = this.at;
    return expected.exec(this.text);
  }

  /** The text up to the next such character, which is passed over too; null without one. */
  upTo(end: string): string | null {
    const found = this.text.indexOf(end, this.at);
    if (found === -1) return null;
    const text = this.text.slice(this.at, found);
    this.at = found + end.length;
    return text;
  }
}
