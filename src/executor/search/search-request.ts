/** What a search is asked for, and what it answers. */

export interface GlobRequest {
  kind: 'glob';
  /** The shared folder, at its real path. */
  ws: string;
  pattern: string;
  /** The last path of the page before, or empty. */
  afterPath: string;
  maxResults: number;
}

export interface GrepRequest {
  kind: 'grep';
  /** The shared folder, at its real path. */
  ws: string;
  searchPath: string;
  pattern: string;
  /** Where the page before stopped: every file before it is passed over. Empty for the first page. */
  afterPath: string;
  /** That file's lines up to this one are passed over; the whole file when negative. */
  afterLine: number;
  limits: GrepLimits;
  opts?: GrepOptions;
}

export type SearchRequest = GlobRequest | GrepRequest;

export interface GrepLimits {
  max_results: number;
  /** Files read. */
  max_files: number;
  /** Larger files are passed over. */
  max_file_bytes: number;
  /** Code points of each line that is shown. */
  line_chars: number;
  /** Ends the search with a resume point. */
  budget_s: number;
  /** The longest that the pattern may take on one line or, across lines, for one match. */
  search_timeout_s: number;
}

export interface GrepOptions {
  /** A file must match a glob of every group. */
  include?: string[][];
  exclude?: string[];
  /** Lines shown around a match. */
  before?: number;
  after?: number;
  /** Matches may span lines. */
  multiline?: boolean;
}

export interface GlobAnswer {
  matches: string[];
  stopped: boolean;
  resume_after?: string;
}

export interface GrepAnswer {
  matches: GrepMatch[];
  stopped: 'results' | 'files' | 'time' | null;
  resume: ResumePoint | null;
  skipped_large_files: number;
}

export interface GrepMatch {
  file: string;
  line_number: number;
  line: string;
  line_truncated?: true;
  end_line_number?: number;
  context_before?: string[];
  context_after?: string[];
  context_truncated?: true;
}

export interface ResumePoint {
  after_path: string | null;
  /** Absent when the file is finished. */
  after_line?: number;
}

export interface SearchFailure {
  error: string;
}
