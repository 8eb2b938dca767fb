import { RE2JS } from 're2js';

/** How long a matcher that only a backtracking engine runs may take for one call. */
export const MATCHER_TIMEOUT_MS = 50;
const MAX_LINEAR_CHARS = 256;

export type MatcherClass =
  | { kind: 'every' }
  | { kind: 'names'; names: string[] }
  /** Runs in time that grows with the text alone. */
  | { kind: 're2'; pattern: RE2JS }
  | { kind: 'bounded'; valid: boolean };

/** What a hook's matcher selects: every call, a list of names, or what a pattern finds. */
export function classifyMatcher(matcher: string): MatcherClass {
  const pattern = matcher.trim();
  if (pattern === '' || pattern === '*') return { kind: 'every' };
  if (/^[\w\s,|-]+$/.test(pattern)) {
    return { kind: 'names', names: pattern.split(/[|,]/).map(name => name.trim()) };
  }
  const valid = isPattern(pattern);
  const linear = valid && readsAlikeInRe2(pattern) ? linearPattern(pattern) : null;
  return linear ? { kind: 're2', pattern: linear } : { kind: 'bounded', valid };
}

export function matcherNeedsBoundedRun(matcher: string): boolean {
  const found = classifyMatcher(matcher);
  return found.kind === 'bounded' && found.valid;
}

/** Whether a valid ECMAScript pattern means the same to an engine with RE2's syntax. */
export function readsAlikeInRe2(pattern: string): boolean {
  if (pattern.length > MAX_LINEAR_CHARS || !/^[\x20-\x7e]*$/.test(pattern) || pattern.includes('[:'))
    return false;
  let inClass = false;
  for (let at = 0; at < pattern.length; at += 1) {
    const rest = pattern.slice(at);
    if (rest.startsWith('\\')) {
      if (!(inClass ? /^\\[dDwWsS.*+?()[\]{}|^$/-]/ : /^\\[dDwWsS.*+?()[\]{}|^$/bB-]/).test(rest))
        return false;
      at += 1;
    } else if (inClass) {
      inClass = !rest.startsWith(']');
    } else if (rest.startsWith('[')) {
      if (/^\[\^?\]/.test(rest)) return false;
      inClass = true;
    } else if (/^\(\?(?!:)/.test(rest)) {
      return false;
    } else if (rest.startsWith('{') && !/^\{(?:0|[1-9]\d{0,2})(?:,(?:0|[1-9]\d{0,2})?)?\}/.test(rest)) {
      return false;
    }
  }
  return !inClass;
}

function isPattern(pattern: string): boolean {
  try {
    new RegExp(pattern);
    return true;
  } catch {
    return false;
  }
}

function linearPattern(pattern: string): RE2JS | null {
  try {
    return RE2JS.compile(pattern);
  } catch {
    return null;
  }
}
