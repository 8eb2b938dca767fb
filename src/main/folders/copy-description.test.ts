/*
 * Pins the exact sentences that people read about a separate copy's state and its included files.
 */
import { expect, test } from 'vitest';
import { describeCopy, includeNote } from './copy-description.ts';
import type { CopyState } from './separate-copies.ts';

const LACKS_NOTHING = 'The copy has nothing that is not in the original folder.';

// Leaving out tags counts as zero. In the last row the null base becomes "the original branch",
// and only the count of 2 takes a plural.
test.each<[CopyState, string | null, string]>([
  [
    { kind: 'unknown' },
    'main',
    'Dovra could not check whether the copy has work that is not in the original folder.',
  ],
  [{ kind: 'known', changes: 0, commits: 0 }, 'main', LACKS_NOTHING],
  [{ kind: 'known', changes: 1, commits: 0 }, 'main', 'The copy has 1 uncommitted change.'],
  [
    { kind: 'known', changes: 2, commits: 1, tags: 1 },
    null,
    'The copy has 2 uncommitted changes and 1 commit not on the original branch and 1 tag the original folder does not have.',
  ],
])('%j', (state, base, sentence) => {
  expect(describeCopy(state, { base })).toBe(sentence);
});

test('names twenty files of each kind', () => {
  // Of 25 names the first 20 are listed, f1 to f20, and 25 - 20 leaves "5 more".
  const copied = Array.from({ length: 25 }, (_, i) => `f${i + 1}`);
  const skipped = [{ path: '.env', reason: 'Never read.' }];
  expect(includeNote({ copied, skipped })).toMatch(
    /f19, f20 and 5 more into the separate copy\. It did not copy: \.env \(Never read\)\. Those files/,
  );
  // An empty report and a missing one both give null instead of an empty sentence.
  expect(includeNote({ copied: [], skipped: [] })).toBeNull();
  expect(includeNote(undefined)).toBeNull();
});
