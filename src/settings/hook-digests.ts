import { canonicalJson } from '../foundation/text/canonical-json.ts';
import type { HttpHookPolicy } from '../policy/http-hook-policy.ts';
import type { UserHook } from './hook-declarations.ts';
import { digestOf, sortedPairs } from './settings-digest.ts';
import { type EnvSet, isSettableEnvName } from './settings-env.ts';
import type { SettingsSource } from './settings-files.ts';

/** Everything that decides what a hook does, in one order. Trust and approvals stand on it: only ever add. */
export function hookFields(hook: UserHook): unknown[] {
  const { event, matcher, command, timeoutS, prompt, http, mcpTool, verudo, failClosed } = hook;
  const fields: unknown[] = [event, matcher, command, timeoutS];
  if (verudo) fields.push('verudo');
  if (prompt) {
    const { text, model = null, continueOnBlock, agent } = prompt;
    fields.push(...(agent ? ['agent', text, model] : ['prompt', text, model, continueOnBlock]));
  }
  if (http) fields.push('http', http.url, sortedPairs(http.headers), [...http.allowedEnvVars].sort());
  if (mcpTool) {
    const { server, tool, input } = mcpTool;
    fields.push('mcp_tool', server, tool, input ? canonicalJson(input) : null);
  }
  if (failClosed) fields.push('onFailure', 'block');
  return fields;
}

/** How the service names a hook when it asks for it to run. */
export const hookId = (source: SettingsSource, hook: UserHook) => digestOf([source, ...hookFields(hook)]);

export const hooksDigest = (hooks: readonly UserHook[]) => digestOf(hooks.map(hookFields));

/**
 * What a person trusts of a folder's hooks: the hooks, the variables that a folder may set, and the limits of HTTP
 * hooks. Null when the folder has none of them.
 */
export function folderSettingsDigest(
  hooks: readonly UserHook[],
  env: EnvSet = {},
  limits?: HttpHookPolicy,
): string | null {
  const variables = sortedPairs(env).filter(([name]) => isSettableEnvName(name, 'folder'));
  const digest =
    variables.length > 0
      ? digestOf([...hooks.map(hookFields), ['env', ...variables]])
      : hooks.length > 0
        ? hooksDigest(hooks)
        : null;
  if (!limits) return digest;
  const { urls, envVars, unreadable } = limits;
  return digestOf([digest ?? 'no-hooks', 'http-limits', { urls, envVars, unreadable }]);
}
