import { committed, literalSource, starSource } from './regex-source.ts';

/**
 * A path glob as an anchored expression: "*" and "?" stay within one name, "**" crosses them, and "**" with a slash
 * stands for any leading folders. The source may be compiled again with more flags, such as "i".
 */
export function pathGlobRegex(glob: string): RegExp {
  const sections = sectionsOf(glob.replace(/^\//, ''));
  try {
    return new RegExp(`^${sourceOf(sections)}$`, 'su');
  } catch {
    return new RegExp(NOTHING, 'su');
  }
}

const NAME_CHARACTER = '[^/]';
const NOTHING = '(?!)';
const WILDCARD = { none: '', anything: '.*', folders: '(?:.*/)?', someFolders: '.*/' };
const SHORTEST = { none: '', anything: '.*?', folders: '(?:.*?/)??', someFolders: '.*?/' };

// Each "**/" that stands right behind a name, as in "a**/b", doubles the expression. Nobody needs more.
const MAX_GLUED_FOLDERS = 6;

type Wildcard = keyof typeof WILDCARD;

/** A wildcard that crosses names, if any, and what follows it up to the next: pieces with stars between them. */
interface Section {
  wildcard: Wildcard;
  pieces: string[];
}

/**
 * A section keeps its first match and never tries another where the next wildcard can cover whatever lies between: so
 * hostile globs cost little time. Where the next one may also cover nothing in the middle of a name, it is written out
 * both ways.
 */
function sourceOf(sections: readonly Section[]): string {
  let groups = 0;
  const nextGroup = () => ++groups;
  const isGlued = ({ pieces }: Section, next?: Section) =>
    next?.wildcard === 'folders' && !pieces.at(-1)!.endsWith('/');
  const glued = sections.filter((section, index) => isGlued(section, sections[index + 1]));
  return glued.length > MAX_GLUED_FOLDERS ? NOTHING : from(sections);

  function from([section, next, ...others]: readonly Section[]): string {
    if (!section) return '';
    if (!next) return WILDCARD[section.wildcard] + starSource(section.pieces, NAME_CHARACTER, nextGroup);
    if (!isGlued(section, next)) return first(section) + from([next, ...others]);
    const without = from([joined(section, next), ...others]);
    return `(?:${without}|${first(section)}${from([{ ...next, wildcard: 'someFolders' }, ...others])})`;
  }

  function first({ wildcard, pieces }: Section): string {
    const group = nextGroup();
    return committed(SHORTEST[wildcard] + starSource(pieces, NAME_CHARACTER, nextGroup, true), group);
  }
}

/** The two sections with nothing between them. */
function joined({ wildcard, pieces }: Section, next: Section): Section {
  const [head = '', ...tail] = next.pieces;
  return { wildcard, pieces: [...pieces.slice(0, -1), pieces.at(-1) + head, ...tail] };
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
      const follows = pieces.length === 1 && pieces[0] === '';
      // What stands right behind a wildcard that covers as much adds nothing.
      if (follows && (before === wildcard || before === 'anything')) continue;
      if (follows && before === 'none') sections.pop();
      sections.push({ wildcard, pieces: [''] });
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
