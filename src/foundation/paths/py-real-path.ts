import { readLink, strictRealpath } from './local-real-path.ts';
import { driveRealpath, nonStrictRealpath } from './real-path-walk.ts';

/** Where a path leads, also when it does not exist whole, as Python tells it. Throws `LinkLoop`. */
export function pyRealpath(place: string): string {
  return driveRealpath(nonStrictRealpath(place), ({ ask, path }) =>
    ask === 'real' ? strictRealpath(path) : readLink(path),
  );
}
