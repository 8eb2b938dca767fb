import { shellQuote } from '../foundation/text/shell-quote.ts';

/** Whose variables a script sets, as its sentence about one that the shell keeps names them. */
export interface EnvOwner {
  sets: string;
  remove: string;
}
export const SETTINGS_ENV: EnvOwner = { sets: "your settings' env", remove: "your settings' env" };
export const SERVER_ENV: EnvOwner = { sets: "this server's env", remove: "the server's env" };

/** The exit code of a script that the shell did not let set a variable. */
export const HELD_VARIABLE_EXIT = 97;

/** Sets the variables for what follows in a script, and ends it when the shell manages one of them itself. */
export const envScript = (env: Readonly<Record<string, string>>, owner = SERVER_ENV) =>
  exportsOf(env) + heldChecks(env, owner);

export function exportsOf(env: Readonly<Record<string, string>>): string {
  const pairs = Object.entries(env).map(([name, value]) => `${name}=${shellQuote(value)}`);
  return pairs.length > 0 ? `export ${pairs.join(' ')}\n` : '';
}

export const heldChecks = (env: Readonly<Record<string, string>>, owner: EnvOwner) =>
  Object.entries(env)
    .map(([name, value]) => {
      const sentence =
        `Dovra: ${name} does not hold the value ${owner.sets} sets for it, because the shell manages that variable. ` +
        `Remove ${name} from ${owner.remove}.`;
      const complain = `{ printf '%s\\n' ${shellQuote(sentence)} >&2; exit ${HELD_VARIABLE_EXIT}; }`;
      return `[ "$${name}" = ${shellQuote(value)} ] || ${complain}\n`;
    })
    .join('');

export const argvScript = (argv: readonly string[]) => argv.map(shellQuote).join(' ');

/** A command with the variables that its declaration sets. */
export const commandScript = (argv: readonly string[], env: Readonly<Record<string, string>> = {}) =>
  envScript(env) + argvScript(argv);
