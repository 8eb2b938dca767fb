import { type ManagedSettingsReport, managedSettingsDigest } from '../policy/managed-settings-report.ts';
import type { CallArgs } from './operation.ts';

export interface ReportInForce {
  managedReport(): ManagedSettingsReport | null;
  /** Has the report in force sent to the service again. */
  onStaleReport(): void;
}

/**
 * Tells whether a call's turn was decided under other managed settings than those in force. Then the service gets them
 * again, so that the next turn is decided rightly.
 */
export function createStaleReport({ managedReport, onStaleReport }: ReportInForce) {
  return function staleReport({ managed_reports: decidedUnder }: CallArgs): boolean {
    if (decidedUnder === undefined) return false;
    const report = managedReport();
    const current =
      report !== null && Array.isArray(decidedUnder) && decidedUnder.includes(managedSettingsDigest(report));
    if (!current) onStaleReport();
    return !current;
  };
}
