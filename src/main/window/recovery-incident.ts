export type IncidentReport = 'surface-failed' | 'renderer-gone';

/** One spell of trouble in a window: each kind of report goes out once, and a spent incident recovers no more. */
export function createRecoveryIncident() {
  const claimed = new Set<IncidentReport>();
  let spent = false;

  return {
    isSpent: () => spent,
    spend: () => {
      spent = true;
    },
    /** True the first time in this incident. */
    claimReport(kind: IncidentReport): boolean {
      if (claimed.has(kind)) return false;
      claimed.add(kind);
      return true;
    },
    end() {
      spent = false;
      claimed.clear();
    },
  };
}

export type RecoveryIncident = ReturnType<typeof createRecoveryIncident>;
