import { COMMAND_NAME_JOINER } from '../../bridge/customize/names.ts';

/**
 * Where the assistant's definitions lie in a shared folder. `.larkpin` is the app's own; `.agents` is a layout that
 * other agents share, read but never written. Paths have "/" separators and are relative to the folder.
 */
export const SKILL_ROOTS = ['.larkpin/skills', '.agents/skills'] as const;
export const AGENT_ROOTS = ['.larkpin/agents'] as const;
export const COMMAND_ROOTS = ['.larkpin/commands'] as const;
/** The file that makes a folder a skill. */
export const SKILL_FILE_NAME = 'SKILL.md';
/** The place of the commands in a person's own folder. */
export const PERSON_COMMAND_ROOT = 'commands';

/** The better source comes first. */
const SOURCE_DIRS = ['.larkpin', '.agents'];
const MARKDOWN = /\.md$/i;

/** Definition files by their paths, in the order in which they were found; commands stand with the skills. */
export interface FoundDefinitions {
  skills: string[];
  agents: string[];
}

/** 0 for the app's own places and for a person's folder, more for a layout that gives way to them. */
export const sourceRank = (root: string) => Math.max(0, SOURCE_DIRS.indexOf(root.split('/', 1)[0]!));

export const isMarkdownFile = (name: string) => MARKDOWN.test(name);
export const stemOf = (file: string) => file.replace(MARKDOWN, '');

/** The file git/push.md below the root is the command git:push. */
export const commandName = (path: string, root: string) =>
  stemOf(path.slice(root.length + 1)).replaceAll('/', COMMAND_NAME_JOINER);

export const agentName = (path: string) => stemOf(path.slice(path.lastIndexOf('/') + 1));

/** What a found path of the skills list is called: a skill by its folder, a command by its path. */
export function skillDirectoryName(path: string): string {
  const commandRoot = COMMAND_ROOTS.find(root => path.startsWith(`${root}/`));
  return commandRoot ? commandName(path, commandRoot) : (path.split('/').at(-2) ?? path);
}
