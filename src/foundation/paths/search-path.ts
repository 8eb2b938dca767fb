/** The folders of the first search path, then those of the second, each once. */
export function mergePath(first: string, second: string | undefined, separator = ':'): string {
  const folders = [first, second ?? ''].flatMap(value => value.split(separator));
  return [...new Set(folders)].filter(Boolean).join(separator);
}

/** An environment that finds programs where the person's login shell does, and then where it found them before. */
export function withLoginPath(env: NodeJS.ProcessEnv, loginPath: string | undefined): NodeJS.ProcessEnv {
  return loginPath ? { ...env, PATH: mergePath(loginPath, env.PATH) } : env;
}

/** Makes these folders lead the search path of an environment on Windows. */
export function putFirstOnPath(env: NodeJS.ProcessEnv, folders: readonly string[]): void {
  const name = Object.keys(env).find(spelling => spelling.toUpperCase() === 'PATH') ?? 'PATH';
  const keyOf = (folder: string) => folder.replace(/\\+$/, '').toLowerCase();
  const leading = new Set(folders.map(keyOf));
  const rest = (env[name] ?? '').split(';').filter(folder => !leading.has(keyOf(folder)));
  env[name] = mergePath(folders.join(';'), rest.join(';'), ';');
}
