import type { LocalLspServer } from './lsp-servers.ts';

/** What files are called in the language server protocol, by their extension. */
export const LANGUAGE_IDS: Readonly<Record<string, string>> = {
  '.ts': 'typescript',
  '.mts': 'typescript',
  '.cts': 'typescript',
  '.tsx': 'typescriptreact',
  '.js': 'javascript',
  '.mjs': 'javascript',
  '.cjs': 'javascript',
  '.jsx': 'javascriptreact',
  '.py': 'python',
  '.rs': 'rust',
  '.go': 'go',
  '.rb': 'ruby',
  '.java': 'java',
  '.cs': 'csharp',
  '.c': 'c',
  '.h': 'c',
  '.cpp': 'cpp',
  '.cc': 'cpp',
  '.hpp': 'cpp',
  '.sh': 'shellscript',
  '.md': 'markdown',
  '.yml': 'yaml',
  '.yaml': 'yaml',
  '.kt': 'kotlin',
  '.swift': 'swift',
  '.php': 'php',
};

/** The language server of a file. The person's servers come first and hide a folder's server of the same name. */
export function serverFor(
  relPath: string,
  person: readonly LocalLspServer[],
  folder: readonly LocalLspServer[],
): LocalLspServer | undefined {
  const extension = extensionOf(relPath);
  const taken = new Set(person.map(server => server.name));
  const candidates = [...person, ...folder.filter(server => !taken.has(server.name))];
  return candidates.find(server => server.extensions.includes(extension));
}

/** In lower case with its dot; empty for a file that has none. */
export function extensionOf(relPath: string): string {
  const name = relPath.slice(Math.max(relPath.lastIndexOf('/'), relPath.lastIndexOf('\\')) + 1);
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(dot).toLowerCase() : '';
}

/** The language id under which a server is given a file. */
export function languageOf(server: LocalLspServer, relPath: string): string {
  const extension = extensionOf(relPath);
  return server.language ?? LANGUAGE_IDS[extension] ?? extension.slice(1);
}
