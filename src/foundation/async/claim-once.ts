const claimed = new Map<string, Set<string>>();

/** True the first time that the key is claimed in its scope during the life of this process, false afterwards. */
export function claimOnce(scope: string, key: string): boolean {
  const keys = claimed.get(scope) ?? new Set();
  claimed.set(scope, keys);
  if (keys.has(key)) return false;
  keys.add(key);
  return true;
}
