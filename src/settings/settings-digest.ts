import { createHash } from 'node:crypto';

/** The digest of a list of parts: what a person trusted, and the version of a file, are compared by it. */
export const digestOf = (parts: readonly unknown[]) =>
  `sha256:${createHash('sha256').update(JSON.stringify(parts)).digest('hex')}`;

/** A record as a list of pairs in one order, whatever the order in its file. */
export const sortedPairs = (record: Readonly<Record<string, string>>) =>
  Object.entries(record).sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0));
