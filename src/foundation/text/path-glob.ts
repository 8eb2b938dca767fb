import { committed, literalSource, starSource } from './regex-source.ts';

/**
 * A path glob as an anchored expression: "*" and "?" stay within one name, "**" crosses them, and "**" with a slash
 * stands for any leading folders. The source may be compiled again with more flags, such as "i".
 */
export function pathGlobRegex(glob: string): RegExp {
  let groups = 0;
  const nextGroup = () => ++groups;
  const sections = sectionsOf(glob.replace(/^\//, ''));
  const source = sections.map(({ wildcard, pieces }, index) => {
    const next = sections[index + 1];
    if (!next || !makesUpFor(next.wildcard, pieces)) {
      return WILDCARD[wildcard] + starSource(pieces, NAME_CHARACTER, nextGroup);
    }
    const group = nextGroup();
    return committed(SHORTEST[wildcard] + starSource(pieces, NAME_CHARACTER, nextGroup, true), group);
  });
  try {
    return new RegExp(`^${source.join('')}$`, 'su');
  } catch {
    return new RegExp(NOTHING, 'su');
  }
}

const NAME_CHARACTER = '[^/]';
const NOTHING = '(?!)';
const WILDCARD = { none: '', anything: '.*', folders: '(?:.*/)?' };
const SHORTEST = { none: '', anything: '.*?', folders: '(?:.*?/)??' };

type Wildcard = keyof typeof WILDCARD;

/** A wildcard that crosses names, if any, and what follows it up to the next: pieces with stars between them. */
interface Section {
  wildcard: Wildcard;
  pieces: string[];
}

/** Whether a section may keep its first match, because the next wildcard can cover whatever a later one would have. */
function makesUpFor(next: Wildcard, pieces: readonly string[]): boolean {
  return next === 'anything' || pieces.at(-1)!.endsWith('/');
}

function sectionsOf(glob: string): Section[] {
  const characters = [...glob];
  const sections: Section[] = [{ wildcard: 'none', pieces: [''] }];
  const add = (source: string) => {
    const { pieces } = sections.at(-1)!;
    pieces[pieces.length - 1] += source;
  };

  for (let at = 0; at < characters.length; at++) {
    const character = characters[at]!;
    if (character === '\\') {
      add(literalSource(characters[++at] ?? '\\'));
    } else if (character === '*' && characters[at + 1] === '*') {
      const wildcard = characters[at + 2] === '/' ? 'folders' : 'anything';
      at += wildcard === 'folders' ? 2 : 1;
      const { wildcard: before, pieces } = sections.at(-1)!;
      // What stands right behind a wildcard that covers as much adds nothing.
      const repeated =
        pieces.length === 1 && pieces[0] === '' && (before === wildcard || before === 'anything');
      if (!repeated) sections.push({ wildcard, pieces: [''] });
    } else if (character === '*') {
      sections.at(-1)!.pieces.push('');
    } else if (character === '?') {
      add(NAME_CHARACTER);
    } else if (character === '[') {
      const end = characters.indexOf(']', at + (characters[at + 1] === '!' ? 3 : 2));
      add(end === -1 ? '\\[' : setSource(characters.slice(at + 1, end)));
      if (end !== -1) at = end;
    } else {
      add(literalSource(character));
    }
  }
  return sections;
}

function setSource(members: string[]): string {
  const negated = members[0] === '!' || members[0] === '^';
  const listed = members
    .slice(negated ? 1 : 0)
    .map(member => (member === '-' ? '-' : literalSource(member)))
    .join('');
  return `(?!/)[${negated ? '^' : ''}${listed}]`;
}
