export const MARK_SCALE = { min: 0.75, max: 1.5, step: 0.05, initial: 1 } as const;

/** The mark's size as the person may set it: in steps, between the limits. */
export function markScaleFrom(raw: unknown): number {
  if (typeof raw !== 'number' || !Number.isFinite(raw)) return MARK_SCALE.initial;
  const stepped = Number((Math.round(raw / MARK_SCALE.step) * MARK_SCALE.step).toFixed(2));
  return Math.min(MARK_SCALE.max, Math.max(MARK_SCALE.min, stepped));
}
