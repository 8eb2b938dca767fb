/*
 * Turns an unknown value from the main process into a FolderTrustState, copying over only the
 * members it recognises. The path splits on `ok`, then on `trusted`, and both kinds of success end
 * in the same reading of digests, rules and variable names; the person's own skills are added
 * last, to a success only. A required list or count in the wrong form makes the whole answer
 * unavailable, while an optional member in the wrong form is left out and the rest stands.
 */
import { codePointLength } from '../../foundation/text/text.ts';
import { entriesOf, firstUnits, isOneOf, membersOf } from '../plain-data.ts';
import {
  argumentHintLine,
  FOLDER_HOOKS_TRUST,
  FOLDER_TRUST_UNAVAILABLE,
  type FolderHooksTrust,
  type FolderTrustState,
  isHooksDigest,
  isTrustName,
  MAX_PERMISSION_LIST_CHARS,
  MAX_PERSON_SKILLS,
  MAX_REPOSITORY_AGENTS,
  MAX_REPOSITORY_SKILLS,
  MAX_SETTINGS_ENV_VARIABLES,
  MAX_TRUST_VARIABLES,
  MCP_VARIABLE_NAME,
  ruleFits,
  SETTINGS_ENV_NAME,
  type ShownFolderSettings,
  TRUST_KINDS,
} from './contract.ts';

/**
 * In UTF-16 units: after 499 letters an emoji would need units 500 and 501, so it is dropped
 * whole.
 */
const MAX_ERROR_CHARS = 500;
/**
 * Inclusive: 100,000 is still a count, while 100,001 makes the answer unavailable.
 */
const MAX_COUNT = 100_000;
/** No list of an answer is read further: longer ones do not come from a folder's settings. */
const MAX_ENTRIES_READ = 100_000;

/** What the page sees of the main process's answer: the state with the person's own skills. */
export function coerceFolderTrustAnswer(value: unknown): FolderTrustState {
  const state = coerceFolderTrustState(value);
  if (!state.ok) return state;
  const personSkills = trustNamesOf(membersOf(value, 'personSkills')?.personSkills, MAX_PERSON_SKILLS);
  // Null (no list) and an empty list end alike: the member is absent, never an empty array.
  return personSkills?.length ? { ...state, personSkills } : state;
}

export function coerceFolderTrustState(value: unknown): FolderTrustState {
  const answer = membersOf(value, 'ok', 'error', 'trusted');
  if (answer?.ok === false) {
    return typeof answer.error === 'string'
      ? { ok: false, error: firstUnits(answer.error, MAX_ERROR_CHARS) }
      : FOLDER_TRUST_UNAVAILABLE;
  }
  // Compared strictly, so a truthy `ok` such as 'yes' does not pass for a success.
  if (answer?.ok !== true) return FOLDER_TRUST_UNAVAILABLE;
  if (answer.trusted === true) return trustedFolder(value);
  if (answer.trusted === false) return untrustedFolder(value);
  // Without a clear yes or no the answer is unavailable; it is not taken for an untrusted folder.
  return FOLDER_TRUST_UNAVAILABLE;
}

function trustedFolder(value: unknown): FolderTrustState {
  const answer = membersOf(value, 'skills', 'agents', 'skillHints', ...TRUST_KINDS) ?? {};
  const skills = trustNamesOf(answer.skills, MAX_REPOSITORY_SKILLS);
  const agents = trustNamesOf(answer.agents, MAX_REPOSITORY_AGENTS);
  // An empty list is truthy and passes, so a trusted folder may have no skills or agents. Only
  // null, for a value that is no list, refuses.
  if (!skills || !agents) return FOLDER_TRUST_UNAVAILABLE;
  // `hooks` and `mcp` are present in any case, as 'none' if need be. `permissions` and `lsp`
  // appear only when the answer names them, so an absent kind stays distinct from one that is
  // 'none'.
  return {
    ok: true,
    trusted: true,
    skills,
    agents,
    ...hintsOf(answer.skillHints, skills),
    hooks: trustOf(answer.hooks),
    mcp: trustOf(answer.mcp),
    ...(answer.permissions !== undefined && { permissions: trustOf(answer.permissions) }),
    ...(answer.lsp !== undefined && { lsp: trustOf(answer.lsp) }),
    ...shownSettings(value),
  };
}

function untrustedFolder(value: unknown): FolderTrustState {
  const answer =
    membersOf(value, 'skillCount', 'agentCount', 'hasHooks', 'hasMcp', 'hasPermissions', 'hasLsp') ?? {};
  const { skillCount, agentCount } = answer;
  if (!isCount(skillCount) || !isCount(agentCount)) return FOLDER_TRUST_UNAVAILABLE;
  // The first two flags are plain booleans, false when missing. The other two are typed as true or
  // absent, so they are added only when true.
  return {
    ok: true,
    trusted: false,
    skillCount,
    agentCount,
    hasHooks: answer.hasHooks === true,
    hasMcp: answer.hasMcp === true,
    ...(answer.hasPermissions === true && { hasPermissions: true }),
    ...(answer.hasLsp === true && { hasLsp: true }),
    ...shownSettings(value),
  };
}

function shownSettings(value: unknown): ShownFolderSettings {
  const shown: ShownFolderSettings = {};
  for (const kind of TRUST_KINDS) {
    const answer = membersOf(value, `${kind}Digest`, `${kind}Changed`) ?? {};
    const digest = answer[`${kind}Digest`];
    // Null is kept because it means a kind shown as empty. A malformed digest such as 'md5:1'
    // leaves the member absent, which means not shown.
    if (digest === null || isHooksDigest(digest)) shown[`${kind}Digest`] = digest;
    if (answer[`${kind}Changed`] === true) shown[`${kind}Changed`] = true;
  }
  const answer = membersOf(value, 'answered', 'permissionsAllow', 'envNames') ?? {};
  if (answer.answered === true) shown.answered = true;
  const rules = shownRules(answer.permissionsAllow);
  if (rules) shown.permissionsAllow = rules;
  // Filtered before it is cut, so a malformed name takes no place: 'A-B' followed by n0 to n69
  // gives n0 to n63.
  const envNames = namesMatching(answer.envNames, SETTINGS_ENV_NAME).slice(0, MAX_SETTINGS_ENV_VARIABLES);
  if (envNames.length > 0) shown.envNames = envNames;
  return { ...shown, ...variablesOf(value, 'mcp'), ...variablesOf(value, 'lsp') };
}

/** The names, or only that they are too many to review. */
function variablesOf(value: unknown, kind: 'mcp' | 'lsp'): ShownFolderSettings {
  const answer = membersOf(value, `${kind}Variables`, `${kind}TooManyVariables`) ?? {};
  const names = namesMatching(answer[`${kind}Variables`], MCP_VARIABLE_NAME);
  // The flag wins over names that come with it. 32 names are listed; 33 give the flag alone, so a
  // shortened list is never shown as if it were complete.
  if (answer[`${kind}TooManyVariables`] === true || names.length > MAX_TRUST_VARIABLES) {
    return { [`${kind}TooManyVariables`]: true };
  }
  return names.length > 0 ? { [`${kind}Variables`]: names } : {};
}

/** Whole or not at all: a person who reviews rules must not take a part for the list. */
function shownRules(value: unknown): string[] | null {
  const rules = entriesOf(value, MAX_PERMISSION_LIST_CHARS + 1);
  if (!rules) return null;
  let length = 0;
  for (const rule of rules) {
    if (typeof rule !== 'string' || !ruleFits(rule)) return null;
    length += codePointLength(rule);
    // The limit is 2 * 256 * 1024 = 524,288 code points: 2048 rules of 256 just fit, and one more
    // discards the list.
    if (length > MAX_PERMISSION_LIST_CHARS) return null;
  }
  // The cast holds because the loop has returned on the first entry that is not a string.
  return rules as string[];
}

/** Only a listed skill's own entry counts, so a skill named like a member of every object has no hint. */
export function hintsOf(hints: unknown, skills: string[]): { skillHints?: Record<string, string> } {
  const given = membersOf(hints, ...skills) ?? {};
  const lines = skills.flatMap(skill => {
    const hint = given[skill];
    const line = typeof hint === 'string' ? argumentHintLine(hint) : null;
    // flatMap drops the skill when its hint is no text or nothing is left of it.
    return line === null ? [] : [[skill, line] as const];
  });
  return lines.length > 0 ? { skillHints: Object.fromEntries(lines) } : {};
}

function trustNamesOf(value: unknown, most: number): string[] | null {
  // Cut after the filter: with 'a/b', 'deploy', 'constructor' and n0 to n59, fifty places hold the
  // two good names and n0 to n47. Null means no list, an empty array a list without a usable name.
  return entriesOf(value, MAX_ENTRIES_READ)?.filter(isTrustName).slice(0, most) ?? null;
}

function namesMatching(value: unknown, pattern: RegExp): string[] {
  // A missing list counts as empty here, since these members are optional. The pattern must not
  // have the g flag: `test` would then start from the last match and skip names.
  return (entriesOf(value, MAX_ENTRIES_READ) ?? []).filter(
    (name): name is string => typeof name === 'string' && pattern.test(name),
  );
}

function trustOf(value: unknown): FolderHooksTrust {
  // An unknown word falls back to 'none', so it can never read as trust.
  return isOneOf(FOLDER_HOOKS_TRUST, value) ? value : 'none';
}

function isCount(value: unknown): value is number {
  // isInteger is false for anything but a whole number, NaN and infinities included, which makes
  // the casts after it sound.
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= MAX_COUNT;
}
