import { codePointLength, hasControlCharacter } from '../../foundation/text/text.ts';
import { MAX_BRIDGE_PATH_CHARS } from '../files/contract.ts';
import { MAX_TRUST_NAME_CHARS } from '../folder-trust/contract.ts';

/** How the person's and a folder's definitions may be named. A turn's scan and the editor share these rules. */

export const CUSTOMIZE_KINDS = ['instructions', 'skill', 'agent', 'command', 'rule'] as const;
export type CustomizeKind = (typeof CUSTOMIZE_KINDS)[number];

export const INSTRUCTIONS_FILE = 'AGENTS.md';
export const MAX_CUSTOMIZE_PATH_CHARS = MAX_BRIDGE_PATH_CHARS;
export const MAX_CUSTOMIZE_NAME_CHARS = 64;

/** A skill or an agent. */
export const DEFINITION_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;

/** A command is named by its path: the file git/push.md is the command git:push. */
export const COMMAND_NAME_PART = '[A-Za-z0-9][A-Za-z0-9._-]{0,63}';
export const COMMAND_NAME_JOINER = ':';
/** Folders below the place where commands, or rules, lie. */
export const MAX_COMMAND_DEPTH = 4;
export const MAX_RULES_DEPTH = 5;

const WHOLE_COMMAND_NAME_PART = new RegExp(`^${COMMAND_NAME_PART}$`);

export function isCommandNamePart(part: string): boolean {
  return WHOLE_COMMAND_NAME_PART.test(part);
}

export function isRulePart(part: string): boolean {
  return part !== '' && part !== '.' && part !== '..' && !/[\\/:]/.test(part) && !hasControlCharacter(part);
}

export function isCustomizeName(kind: CustomizeKind, name: unknown): name is string {
  if (typeof name !== 'string' || name.length > 2 * MAX_CUSTOMIZE_PATH_CHARS) return false;
  switch (kind) {
    case 'instructions':
      return name === INSTRUCTIONS_FILE;
    case 'skill':
    case 'agent':
      return DEFINITION_NAME.test(name) && !name.includes('..');
    case 'command':
      return (
        name.length <= MAX_TRUST_NAME_CHARS &&
        hasParts(name, COMMAND_NAME_JOINER, MAX_COMMAND_DEPTH + 1, isCommandNamePart)
      );
    case 'rule':
      return (
        codePointLength(name) <= MAX_CUSTOMIZE_PATH_CHARS &&
        hasParts(name, '/', MAX_RULES_DEPTH + 1, isRulePart)
      );
  }
}

function hasParts(name: string, joiner: string, most: number, fits: (part: string) => boolean): boolean {
  const parts = name.split(joiner);
  return parts.length <= most && parts.every(fits);
}
