import path from 'node:path';
import { visibleFileName } from '../../bridge/visible-text.ts';
import type { CopyRecord, CopyState, IncludeReport } from './separate-copies.ts';

/** Names, in the repository, the ignored files that its copies get too. */
const INCLUDE_FILE = '.worktreeinclude';
const MAX_NAMED = 20;

/** The conversations that have the copy: its maker, then those that took it over. */
export function holdersOf({ sessionId, ended, heirs = [] }: CopyRecord): string[] {
  return ended ? [...heirs] : [sessionId, ...heirs];
}

/** The copy is known to have nothing that its original folder lacks. */
export function losesNothing(state: CopyState): boolean {
  return state.kind === 'known' && state.changes === 0 && state.commits === 0 && !state.tags;
}

/** A folder as people read its name. */
export function copyLabel(folder: string): string {
  return visibleFileName(path.basename(folder) || folder);
}

/** One sentence on what the copy has that its original folder lacks. */
export function describeCopy(state: CopyState, { base }: Pick<CopyRecord, 'base'>): string {
  if (state.kind === 'unknown')
    return 'Dovra could not check whether the copy has work that is not in the original folder.';
  if (losesNothing(state)) return 'The copy has nothing that is not in the original folder.';
  const { changes, commits, tags = 0 } = state;
  const branch = base === null ? 'the original branch' : visibleFileName(base);
  const parts = [
    changes > 0 && counted(changes, 'uncommitted change'),
    commits > 0 && `${counted(commits, 'commit')} not on ${branch}`,
    tags > 0 && `${counted(tags, 'tag')} the original folder does not have`,
  ];
  return `The copy has ${parts.filter(part => part !== false).join(' and ')}.`;
}

/** Which of the files that the repository wants in its copies are in this one; null when it names none. */
export function includeNote(report: IncludeReport | undefined): string | null {
  const { copied = [], skipped = [] } = report ?? {};
  const sentences: string[] = [];
  if (copied.length > 0) {
    const names = listed(copied, ', ', ' and ');
    sentences.push(`From ${INCLUDE_FILE}, Dovra copied ${names} into the separate copy.`);
  }
  if (skipped.length > 0) {
    const start =
      copied.length > 0
        ? 'It did not copy'
        : `Larkpin did not copy what ${INCLUDE_FILE} names into the separate copy`;
    const files = skipped.map(({ path: file, reason }) => `${file} (${reason.replace(/\.$/, '')})`);
    sentences.push(
      `${start}: ${listed(files, '; ', ', and ')}. Those files are only in the original folder.`,
    );
  }
  return sentences.length > 0 ? sentences.join(' ') : null;
}

function counted(count: number, thing: string): string {
  return `${count} ${thing}${count === 1 ? '' : 's'}`;
}

function listed(names: readonly string[], separator: string, beforeRest: string): string {
  const rest = names.length - MAX_NAMED;
  const named = names.slice(0, MAX_NAMED).join(separator);
  return rest > 0 ? `${named}${beforeRest}${rest} more` : named;
}
