import { wellFormed } from './plain-data.ts';
import { cutWhole, visibleName } from './visible-text.ts';

/** The start of a name or line as a person may read it. What is cut away costs nothing, however long it is. */
export function visibleLine(text: string, max: number): string {
  return cutWhole(visibleName(wellFormed(text.slice(0, max + 1))), max);
}
