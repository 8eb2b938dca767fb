import type { PageContents } from '../../platform/contract.ts';

export interface PageEndSteps {
  /** The page is gone: closed, or its process ended. */
  end(): void;
  /** Another document took its place; by default the same as an end. */
  navigated?(): void;
}

/** Watches a page once for each purpose, which keeps the set of pages that it watches. */
export function whenPageEnds(
  watched: WeakSet<PageContents>,
  page: PageContents,
  { end, navigated = end }: PageEndSteps,
): void {
  if (watched.has(page)) return;
  watched.add(page);
  page.onDestroyed(end);
  page.onProcessGone(end);
  page.onNavigated(navigated);
}
