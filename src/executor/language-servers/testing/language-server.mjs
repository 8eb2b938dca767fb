// A language server for tests. Every line that begins with "bad" is an error. Its first argument tells how it behaves:
// "versioned", "unversioned", "hasty" (names the version after the one it read), "silent" (never publishes), "refusing"
// (fails to initialize) or "hostile" (no protocol).
// Further on: what it was sent, one JSON line each, is written into the file that the second argument names.
import { appendFileSync } from 'node:fs';

const [, , behaviour = 'versioned', journal] = process.argv;
let unread = Buffer.alloc(0);

const send = message => {
  const body = JSON.stringify({ jsonrpc: '2.0', ...message });
  process.stdout.write(`Content-Length: ${Buffer.byteLength(body)}\r\n\r\n${body}`);
};

function publish({ uri, version }, text) {
  if (behaviour === 'silent') return;
  const diagnostics = text.split('\n').flatMap((line, at) =>
    line.startsWith('bad')
      ? {
          message: line,
          severity: 1,
          range: { start: { line: at, character: 0 } },
          source: 'test',
          code: 7,
        }
      : { message: 'only a hint', severity: 4, range: { start: { line: at, character: 0 } } },
  );
  const named = { versioned: version, hasty: version + 1 }[behaviour];
  const params = { uri, diagnostics, version: named };
  send({ method: 'textDocument/publishDiagnostics', params });
}

function take({ id, method, params }) {
  if (journal && method) appendFileSync(journal, `${JSON.stringify({ method, params })}\n`);
  if (method === 'initialize') {
    if (behaviour === 'refusing') send({ id, error: { code: 1, message: 'not today' } });
    // Many servers wait for the answer to their own question first.
    else send({ id: 'mine', method: 'workspace/configuration', params: {} });
  } else if (id === 'mine') send({ id: 1, result: { capabilities: {} } });
  else if (method === 'textDocument/didOpen') publish(params.textDocument, params.textDocument.text);
  else if (method === 'textDocument/didChange') publish(params.textDocument, params.contentChanges[0].text);
}

if (behaviour === 'hostile') process.stdout.write(`Content-Length: 99999999999\r\n\r\n${'x'.repeat(9000)}`);
process.stdin.on('data', chunk => {
  unread = Buffer.concat([unread, chunk]);
  for (;;) {
    const header = /^Content-Length: (\d+)\r\n\r\n/.exec(unread.toString('latin1', 0, 64));
    if (!header || unread.length < header[0].length + Number(header[1])) return;
    const end = header[0].length + Number(header[1]);
    take(JSON.parse(unread.toString('utf8', header[0].length, end)));
    unread = unread.subarray(end);
  }
});
process.stdin.on('end', () => process.exit());
