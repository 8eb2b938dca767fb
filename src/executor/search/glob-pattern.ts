import { fnmatchRegex } from './name-pattern.ts';

/**
 * A glob taken name by name on the way down. A folder's positions say how much of the pattern the way to it can have
 * matched: position 2 stands for the first two parts.
 */
export type Positions = readonly number[];

interface Part {
  /** "**": any number of folders. */
  spans: boolean;
  matches(name: string): boolean;
}

export function createGlobPattern(names: readonly string[]) {
  const parts = names.map(partOf);
  const last = parts.length - 1;

  /** Where "**" stands for no folder, the next part begins at the same place. */
  function withSkipped(reached: number[]): Positions {
    for (const position of reached) {
      if (parts[position]!.spans && position < last && !reached.includes(position + 1))
        reached.push(position + 1);
    }
    return reached;
  }

  return {
    start: withSkipped([0]),
    /** The positions inside a sub-folder; none when nothing below it can match. */
    enter(positions: Positions, name: string): Positions {
      const reached: number[] = [];
      for (const position of positions) {
        const { spans, matches } = parts[position]!;
        const next = spans ? position : position + 1;
        if (next <= last && !reached.includes(next) && matches(name)) reached.push(next);
      }
      return withSkipped(reached);
    },
    /** Whether a file can end the pattern in a folder with these positions. */
    endsIn: (positions: Positions) => positions.includes(last),
    matchesFile: (name: string) => parts[last]!.matches(name),
  };
}

/** Hidden names are matched only by a part that begins with a dot itself. */
function partOf(pattern: string): Part {
  if (pattern === '**') return { spans: true, matches: name => !name.startsWith('.') };
  const regex = fnmatchRegex(pattern);
  const hidden = pattern.startsWith('.');
  return { spans: false, matches: name => (hidden || !name.startsWith('.')) && regex.test(name) };
}
