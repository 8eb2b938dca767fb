import { shellQuote } from '../foundation/text/shell-quote.ts';
import { environmentReader } from '../policy/person/person-environment.ts';
import { commandScript } from './env-script.ts';
import { isHttpServer, type LocalMcpServer, type StdioFields, VARIABLE_REFERENCE } from './server-records.ts';

/** A server as it runs, with the person's variables filled in. */
export type ExpandedServer<Server extends LocalMcpServer = LocalMcpServer> = Server & {
  /** What was filled in, which is to stay on this computer. */
  substituted: string[];
};

export type Expansion<Server extends LocalMcpServer> =
  | { server: ExpandedServer<Server> }
  /** The variables that are not set. */
  | { missing: string[] }
  | { tooLarge: true };

/** What the person's environment may add to a server, whose script has to fit on a command line. */
export const MAX_EXPANDED_BYTES = 96 * 1024;

/** Fills in the references to variables. What is filled in is not read for references again. */
export function expandedServer<Server extends LocalMcpServer>(
  server: Server,
  env: NodeJS.ProcessEnv,
  caseInsensitive = false,
): Expansion<Server> {
  const read = environmentReader(env, { caseInsensitive });
  const substituted: string[] = [];
  const missing = new Set<string>();
  let bytes = 0;

  const filled = (text: string, timesInScript = 1) =>
    text.replace(VARIABLE_REFERENCE, (reference: string, name: string, fallback?: string) => {
      if (bytes > MAX_EXPANDED_BYTES) return reference;
      const value = read(name);
      if (fallback !== undefined && !value) return fallback;
      if (value === undefined) {
        missing.add(name);
        return reference;
      }
      bytes += timesInScript * Buffer.byteLength(shellQuote(value));
      substituted.push(value);
      return value;
    });

  const expanded = { ...server, ...filledTexts(server, filled), substituted };
  if (bytes > MAX_EXPANDED_BYTES) return { tooLarge: true };
  return missing.size > 0 ? { missing: [...missing] } : { server: expanded };
}

function filledTexts(server: LocalMcpServer, filled: (text: string, timesInScript?: number) => string) {
  const filledValues = (texts: Readonly<Record<string, string>>, timesInScript?: number) =>
    Object.fromEntries(Object.entries(texts).map(([name, text]) => [name, filled(text, timesInScript)]));
  if (isHttpServer(server)) return { url: filled(server.url), headers: filledValues(server.headers) };
  return {
    command: filled(server.command),
    args: server.args.map(arg => filled(arg)),
    // The script sets each variable and then looks whether the shell kept it.
    env: filledValues(server.env, 2),
  };
}

/** The shell script that runs a server's program. */
export const serverScript = ({ command, args, env }: StdioFields) => commandScript([command, ...args], env);
