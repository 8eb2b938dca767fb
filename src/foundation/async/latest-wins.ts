/** Tickets for work that may overlap: only the latest one started under a key may settle it. */
export function createLatestWins<Key = string>() {
  const latest = new Map<Key, number>();
  const current = (key: Key) => latest.get(key) ?? 0;

  return {
    start(key: Key): number {
      const ticket = current(key) + 1;
      latest.set(key, ticket);
      return ticket;
    },
    current,
    isCurrent: (key: Key, ticket: number) => current(key) === ticket,
  };
}
