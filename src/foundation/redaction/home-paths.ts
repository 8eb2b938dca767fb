import { REDACTED } from './redacted.ts';

/** A home path may stand between quotes or in angle brackets; then a name with spaces ends at the closer. */
const HOME_PATH_DELIMITERS = ["'", '"', '<>', ''].map(pair => ({
  opener: pair.charAt(0),
  closer: pair.charAt(1) || pair.charAt(0),
}));
/** Cannot stand in a Windows file name, so they end a Windows account name whatever the delimiter. */
const WINDOWS_RESERVED_CLOSERS = '"<>';
/** Punctuation of the sentence around a path: an account name without a closer does not end with it. */
const TRAILING_PROSE = '.,;:!?"\'<>)';

const POSIX_PREFIX = '/(?:Users|home)/';
/** Inside JSON each backslash is doubled. */
const WINDOWS_PREFIX = String.raw`(?:[a-z]:|[\\/]{2}[^\\/:\s]+)[\\/]{1,2}Users[\\/]{1,2}`;

/** Quoted forms first: they take a name with spaces whole, of which a bare form might see the first word only. */
const HOME_PATH_PATTERNS = HOME_PATH_DELIMITERS.flatMap(({ opener, closer }) => [
  homePathPattern(opener + POSIX_PREFIX, closer),
  homePathPattern(opener + WINDOWS_PREFIX, closer + WINDOWS_RESERVED_CLOSERS),
]);

/** Hides the account name in every path below a home folder; `keep` spares names that belong to no person. */
export function redactHomePaths(text: string, keep?: (accountName: string) => boolean): string {
  let redacted = text;
  for (const pattern of HOME_PATH_PATTERNS) {
    redacted = redacted.replace(pattern, (match: string, prefix: string, name: string) =>
      keep?.(name) ? match : prefix + REDACTED,
    );
  }
  return redacted;
}

function homePathPattern(prefix: string, closers: string): RegExp {
  const nameWithSpaces = String.raw`[^/\\:\r\n${closers}]*[^/\\:\s${closers}](?=[/\\${closers}])`;
  const plainName = String.raw`[^/\\\s]*[^/\\\s${TRAILING_PROSE}]`;
  return new RegExp(`(${prefix})(${nameWithSpaces}|${plainName})`, 'gi');
}
