/** The beginnings of the variables that belong to the app, its maker and what it runs on. */
export const OWN_VARIABLE =
  /^(?:LARKPIN|CORVANTA|DOVRA|KTZ|DESKTOP|CHROME|NODE_CHANNEL|ESBUILD|ORIGINAL_XDG)_/i;

/** The environment that the person's own servers, hooks and commands start from. */
export function personEnvironment(env: NodeJS.ProcessEnv): Record<string, string> {
  const kept: Record<string, string> = {};
  for (const [name, value] of Object.entries(env)) {
    if (value !== undefined && !OWN_VARIABLE.test(name)) kept[name] = value;
  }
  return kept;
}

/** Reads variables by name, on Windows without regard to letter case; of two spellings the later one counts. */
export function environmentReader(
  env: NodeJS.ProcessEnv,
  { caseInsensitive = false }: { caseInsensitive?: boolean } = {},
): (name: string) => string | undefined {
  const spelled = new Map(caseInsensitive ? Object.keys(env).map(name => [name.toUpperCase(), name]) : []);
  const own = (name: string) => (Object.hasOwn(env, name) ? env[name] : undefined);
  return name => own(name) ?? own(spelled.get(name.toUpperCase()) ?? name);
}
