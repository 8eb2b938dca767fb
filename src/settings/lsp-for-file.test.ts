/*
 * Checks which server takes a file and which language id it is given. The declarations go through
 * the real parser, so extensions arrive in lower case.
 */
import { expect, test } from 'vitest';
import { languageOf, serverFor } from './lsp-for-file.ts';
import { parseLspServers } from './lsp-servers.ts';

function declared(scope: 'person' | 'project', extensions: Record<string, string[]>, language?: string) {
  const entries = Object.entries(extensions).map(([name, served]) => [
    name,
    { command: 'x', extensions: served, language },
  ]);
  const text = JSON.stringify({ lspServers: Object.fromEntries(entries) });
  return parseLspServers(text, 'settings.json', scope).servers;
}

const person = declared('person', { lint: ['.py'], types: ['.TS', '.tsx'] });
/**
 * The person's "lint" hides this one, so main.go has no server although ".go" is declared here.
 */
const folder = declared('project', { lint: ['.go'], check: ['.py', '.vue', '.rs'] }, 'own');

// A leading dot starts no extension, so ".rs" has none, and a dot in a directory name does not
// count.
test.each([
  ['A.PY', 'lint', 'python'],
  ['src\\views\\page.tsx', 'types', 'typescriptreact'],
  ['a.b/page.vue', 'check', 'own'],
  ['main.go', undefined, undefined],
  ['.rs', undefined, undefined],
  ['a.py/Makefile', undefined, undefined],
])('%s is served by %s as %s', (file, name, language) => {
  const server = serverFor(file, person, folder);
  expect(server?.name).toBe(name);
  expect(server && languageOf(server, file)).toBe(language);
});

test('a language that no table names is called by its extension', () => {
  expect(languageOf(person[0]!, 'page.vue')).toBe('vue');
});
