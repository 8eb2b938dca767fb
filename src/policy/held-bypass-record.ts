/** The person's Bypass choice as the device settings keep it, by principal key. */
export interface BypassStore {
  bypass(principal: string): boolean;
  /** Answers whether the choice was saved; may throw. */
  setBypass(principal: string, on: boolean): boolean;
  bypassLeft(principal: string): boolean;
}

export interface BypassRecord {
  on(principal: string): boolean;
  left(principal: string): boolean;
  /** Answers whether the choice was saved. */
  set(principal: string, on: boolean): boolean;
}

/** The stored choice, except that turning Bypass off holds for the rest of the run even if no file took it. */
export function heldBypassRecord(store: BypassStore): BypassRecord {
  const turnedOff = new Set<string>();

  function save(principal: string, on: boolean): boolean {
    try {
      return store.setBypass(principal, on) === true;
    } catch {
      return false;
    }
  }

  return {
    on: principal => !turnedOff.has(principal) && store.bypass(principal),
    left: principal => store.bypassLeft(principal) === true,
    set(principal, on) {
      if (!on) turnedOff.add(principal);
      const saved = save(principal, on);
      if (on && saved) turnedOff.delete(principal);
      return saved;
    },
  };
}
