/*
 * Checks with stubbed files and copies that a change of person drops only the copy entries held by
 * that person's lost grants, and that confirming the same person merely notifies.
 */
import { expect, test } from 'vitest';
import { createApplyPrincipal } from './apply-principal.ts';
import { type CopyRecord, noSeparateCopies } from './separate-copies.ts';

const [ADA, BEN] = ['1:1:1', '2:1:1'];

test('a person who leaves takes their conversations out of the copies that those grants moved them into', async () => {
  let bound: string | null = ADA;
  const left: string[] = [];
  const record = { root: '/copies/app' } as CopyRecord;
  const grant = (id: string, root: string) => ({ id, root, name: 'app', grantedAt: 1 });
  const apply = createApplyPrincipal({
    files: {
      principalOf: () => bound,
      // Only 'moved' qualifies: 'picked' has the same root but its grant id is not in copyGrants,
      // and '/work' has no copy record.
      sessionGrants: () =>
        new Map([
          ['moved', [grant('by-move', '/copies/app')]],
          ['picked', [grant('by-pick', '/copies/app')]],
          ['elsewhere', [grant('other', '/work')]],
        ]),
      // Must change bound before any await, because the code under test reads principalOf again
      // without waiting for the promise.
      async setPrincipal(_owner, principal) {
        bound = principal;
      },
    },
    copies: {
      ...noSeparateCopies,
      recordAt: (_principal, folder) => (folder === record.root ? record : null),
      entryOf: () => ({ record, from: '/work/app', copyGrants: ['by-move'] }),
      forgetEntry: (principal, _folder, sessionId) => left.push(`${principal} ${sessionId}`) > 0,
    },
    questions: { withdrawAll: () => void left.push('questions') },
    onApplied: ({ before, after }) => void left.push(`${before} to ${after}`),
  });
  await apply(7, ADA);
  // The splice also empties the log, so the next expectation sees only the second call.
  expect(left.splice(0)).toEqual([`${ADA} to ${ADA}`]);
  await apply(7, BEN);
  expect(left).toEqual(['questions', `${ADA} moved`, `${ADA} to ${BEN}`]);
});
