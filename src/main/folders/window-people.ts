/** Who is signed in to each window and which document it shows, with the generations by which flows notice a change. */
export function createWindowPeople() {
  const people = new Map<number, { principal: string; generation: number }>();
  const documents = new Map<number, number>();
  // Closed windows are kept here for good, so a late sign-in or document change for one of them
  // has no effect.
  const closed = new Set<number>();
  // One counter for all windows, never reused. If a person signs in at 1, out at 2 and in again at
  // 3, a flow that kept 1 notices, although the principal is the same.
  let lastGeneration = 0;

  return {
    principalOf: (owner: number) => people.get(owner)?.principal ?? null,
    principalGeneration: (owner: number) => people.get(owner)?.generation ?? null,
    // Starts at 0 and rises by one with each change of document.
    documentGeneration: (owner: number) => documents.get(owner) ?? 0,
    isClosed: (owner: number) => closed.has(owner),
    ownersOf: (principal: string) =>
      [...people].filter(([, person]) => person.principal === principal).map(([owner]) => owner),

    documentChanged(owner: number): void {
      if (!closed.has(owner)) documents.set(owner, (documents.get(owner) ?? 0) + 1);
    },

    /** False when nothing changed. */
    setPrincipal(owner: number, principal: string | null): boolean {
      // Signing in the same person again keeps the generation, so flows under way go on.
      if (closed.has(owner) || (people.get(owner)?.principal ?? null) === principal) return false;
      lastGeneration++;
      if (principal === null) people.delete(owner);
      else people.set(owner, { principal, generation: lastGeneration });
      return true;
    },

    close(owner: number): void {
      closed.add(owner);
      people.delete(owner);
      documents.delete(owner);
    },
  };
}
