import { globFiles } from './glob-files.ts';
import { grepFiles } from './grep-files.ts';
import { compilePythonRegex, invalidRegex } from './python-regex.ts';
import { createStepClock, type SharedClock } from './search-clock.ts';
import { createSearchPattern } from './search-pattern.ts';
import type { GlobAnswer, GrepAnswer, SearchFailure, SearchRequest } from './search-request.ts';

export type SearchAnswer = GlobAnswer | GrepAnswer | SearchFailure;

/** One search from its request to its answer, on the thread that it may block. */
export function scan(request: SearchRequest, clock: SharedClock): SearchAnswer {
  if (request.kind === 'glob') return globFiles(request);
  const compiled = compilePythonRegex(request.pattern);
  if ('error' in compiled) return compiled;
  try {
    return grepFiles(request, createSearchPattern(compiled, createStepClock(clock)));
  } catch (failure) {
    // That a pattern is too large, the engine finds out when it first runs it.
    if (failure instanceof SyntaxError) return invalidRegex(failure);
    throw failure;
  }
}
