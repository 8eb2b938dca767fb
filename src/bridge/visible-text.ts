import { cappedText } from '../foundation/text/text.ts';
import { wellFormed } from './plain-data.ts';

/** Control, format, line and paragraph separators, and whatever fonts draw as nothing. */
const UNSEEN = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]/gu;
const PARTIAL_ESCAPE = /\\(?:u(?:\{[0-9a-f]*)?)?$/;

/**
 * Names, branches and questions come from disks and pages: what nobody can see in them is written out, so
 * that a person never approves one text while reading another.
 */
export function visibleName(text: string): string {
  return escapeUnseen(text, false);
}

/** For texts of several lines: tab and line feed stay. */
export function visibleText(text: string): string {
  return escapeUnseen(text, true);
}

/** A backslash of the name itself is doubled, so that it cannot pass for an escape. */
export function visibleFileName(name: string): string {
  return visibleName(name.replaceAll('\\', '\\\\'));
}

export function escapeUnseen(text: string, keepLayout: boolean): string {
  return text.replace(UNSEEN, unseen =>
    keepLayout && (unseen === '\t' || unseen === '\n')
      ? unseen
      : `\\u{${unseen.codePointAt(0)!.toString(16)}}`,
  );
}

/** Cuts a visible text to at most `max` units and leaves no escape half written. */
export function cutWhole(text: string, max: number): string {
  const cut = cappedText(text, max);
  if (cut === text || cut === '') return cut;
  return `${cut.slice(0, -1).replace(PARTIAL_ESCAPE, '')}…`;
}

/** The start of a name or line as a person may read it. What is cut away costs nothing, however long it is. */
export function visibleLine(text: string, max: number): string {
  return cutWhole(visibleName(wellFormed(text.slice(0, max + 1))), max);
}
