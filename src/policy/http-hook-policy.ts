import { MCP_ENV_NAME } from './env-names.ts';
import { readableUrlPattern, stringList } from './url-patterns.ts';

/** Where HTTP hooks may post, and the environment variables their headers may carry. Absent: not limited. */
export interface HttpHookPolicy {
  /** Each "*" or a readable URL pattern. */
  urls?: readonly string[];
  envVars?: readonly string[];
  unreadable?: true;
}

/** No URL and no variable: what stands for lists that are there and cannot be read. */
export const CLOSED_HTTP_POLICY: HttpHookPolicy = Object.freeze({
  urls: Object.freeze([]),
  envVars: Object.freeze([]),
  unreadable: true,
});

/** Reads the two lists from a source; the reader answers undefined for a name that is not set. */
export function httpHookLimits(read: (name: string) => unknown): HttpHookPolicy {
  const urls = listUnder('allowedHttpHookUrls', url => url === '*' || readableUrlPattern(url));
  const envVars = listUnder('httpHookAllowedEnvVars', name => MCP_ENV_NAME.test(name));
  if (urls === null || envVars === null) return CLOSED_HTTP_POLICY;
  return { ...(urls && { urls }), ...(envVars && { envVars }) };

  function listUnder(name: string, accepts: (text: string) => boolean) {
    const value = read(name);
    return value === undefined ? undefined : stringList(value, accepts);
  }
}

/** A list in any source limits the whole; further lists widen it. One unreadable source closes everything. */
export function mergedHttpPolicy(policies: readonly (HttpHookPolicy | null | undefined)[]): HttpHookPolicy {
  const given = policies.filter(policy => policy != null);
  if (given.some(policy => policy.unreadable)) return CLOSED_HTTP_POLICY;
  const urls = union(given.map(policy => policy.urls));
  const envVars = union(given.map(policy => policy.envVars));
  return { ...(urls && { urls }), ...(envVars && { envVars }) };
}

function union(lists: readonly (readonly string[] | undefined)[]): string[] | undefined {
  const present = lists.filter(list => list !== undefined);
  return present.length > 0 ? [...new Set(present.flat())] : undefined;
}
