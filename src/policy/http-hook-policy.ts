/** Where HTTP hooks may post, and the environment variables their headers may carry. Absent: not limited. */
export interface HttpHookPolicy {
  /** Each "*" or a readable URL pattern. */
  urls?: readonly string[];
  envVars?: readonly string[];
  unreadable?: true;
}
