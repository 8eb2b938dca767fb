import { oneAtATime } from '../foundation/async/one-at-a-time.ts';
import { createFolderClaims } from './folder-claims.ts';
import { createStaleReport, type ReportInForce } from './managed-report.ts';
import type { ChangeTurns } from './operation.ts';

export function createChangeTurns(report: ReportInForce): ChangeTurns {
  const queue = oneAtATime();
  return {
    staleReport: createStaleReport(report),
    claimFolder: createFolderClaims(),
    inWriteTurn: (area, work) => queue(turnOf(area), work),
  };
}

function turnOf(area: string): string {
  return area === 'root' || area === 'checkpoints' ? area : 'skills';
}
