/** One check of a file that was just written, by its language server. */
export interface LspCheckRequest {
  /** One running server for each folder and declaration. */
  key: string;
  name: string;
  /** The language id under which the server is given the file. */
  language: string;
  root: string;
  file: string;
  before: string;
  after: string;
  /** How long the write waits for its diagnostics. */
  budgetMs: number;
  /** Runs the server, in `shell` with `env`. */
  script: string;
  /** Takes out of a text what must not leave this computer. */
  withhold(text: string): string;
  /** Missing when no shell may run with the person's rights. */
  shell?: string;
  env?: NodeJS.ProcessEnv;
  /** Whether the server may run, asked again for as long as it does. */
  admitted(): Promise<boolean>;
}

export interface ShownDiagnostic {
  /** Both count from 1. */
  line: number;
  column: number;
  message: string;
  source?: string;
  code?: string;
}

export interface DiagnosticsDelta {
  new: ShownDiagnostic[];
  /** Also those that are not shown. */
  new_count: number;
  fixed_count: number;
}

interface ServerAnswer {
  server: string;
  language: string;
  ms: number;
}

/** What a write's answer says about the errors it brought and mended. */
export type DiagnosticsCheck =
  | { status: 'off' }
  | { status: 'no_server'; language?: string }
  | { status: 'untrusted'; server: string; language: string }
  | ({ status: 'failed' } & Partial<ServerAnswer>)
  | ({ status: 'starting' | 'timed_out' | 'no_version' } & ServerAnswer)
  | ({ status: 'ok' } & ServerAnswer & DiagnosticsDelta);
