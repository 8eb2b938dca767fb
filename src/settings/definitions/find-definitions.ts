import {
  isTrustName,
  MAX_REPOSITORY_AGENTS,
  MAX_REPOSITORY_SKILLS,
} from '../../bridge/folder-trust/contract.ts';
import { createKeyedSingleFlight } from '../../foundation/async/single-flight.ts';
import { untilAborted } from '../../foundation/async/until-aborted.ts';
import { PERSON_FOLDERS, type PersonFolder, personFolderDir } from '../../policy/person-definitions.ts';
import {
  agentFilesIn,
  definitionResolver,
  skillFoldersIn,
  walkDefinitionFiles,
} from './definition-listing.ts';
import {
  AGENT_ROOTS,
  COMMAND_ROOTS,
  commandName,
  type FoundDefinitions,
  PERSON_COMMAND_ROOT,
  SKILL_FILE_NAME,
  SKILL_ROOTS,
  skillDirectoryName,
  sourceRank,
} from './definition-names.ts';

/** The folders in which each kind lies; of two definitions with one name the earlier place's counts. */
export type DefinitionRoots = Record<'skills' | 'agents' | 'commands', readonly string[]>;

/** How much a scan answers at most. */
export interface DefinitionLimits {
  skills: number;
  agents: number;
}

export const REPOSITORY_LIMITS: DefinitionLimits = {
  skills: MAX_REPOSITORY_SKILLS,
  agents: MAX_REPOSITORY_AGENTS,
};

const REPOSITORY_ROOTS: DefinitionRoots = {
  skills: SKILL_ROOTS,
  agents: AGENT_ROOTS,
  commands: COMMAND_ROOTS,
};

const scans = createKeyedSingleFlight<FoundDefinitions>();

/** The definitions of a shared folder. The signal ends the caller's wait, never a scan that others share. */
export const findRepositoryDefinitions = (folder: string, signal?: AbortSignal) =>
  joinedScan(folder, REPOSITORY_ROOTS, signal);

/** The definitions in one of the person's own folders, named by its real path. */
export function findPersonDefinitions(
  folder: string,
  { roots }: Pick<PersonFolder, 'roots'>,
  signal?: AbortSignal,
): Promise<FoundDefinitions> {
  const only = (root: string) => (roots.includes(root) ? [root] : []);
  const places = { skills: only('skills'), agents: only('agents'), commands: only(PERSON_COMMAND_ROOT) };
  return joinedScan(folder, places, signal);
}

function joinedScan(folder: string, roots: DefinitionRoots, signal?: AbortSignal): Promise<FoundDefinitions> {
  const scan = scans(JSON.stringify([folder, roots]), () => scanDefinitions(folder, roots));
  return untilAborted(scan, signal);
}

export async function scanDefinitions(
  folder: string,
  roots: DefinitionRoots,
  limits = REPOSITORY_LIMITS,
): Promise<FoundDefinitions> {
  const resolve = definitionResolver(folder);
  const skills: string[] = [];
  /** Per name, without regard to letter case, how good its source is. */
  const ranks = new Map<string, number>();

  for (const root of roots.skills) {
    for (const name of await skillFoldersIn(resolve, root)) {
      if (ranks.has(name.toLowerCase())) continue;
      ranks.set(name.toLowerCase(), sourceRank(root));
      skills.push(`${root}/${name}/${SKILL_FILE_NAME}`);
    }
  }
  for (const root of roots.commands) {
    if (skills.length >= limits.skills) break;
    const rank = sourceRank(root);
    for await (const path of walkDefinitionFiles(resolve, root)) {
      const name = commandName(path, root);
      if (rank >= (ranks.get(name.toLowerCase()) ?? Number.POSITIVE_INFINITY) || !isTrustName(name)) continue;
      ranks.set(name.toLowerCase(), rank);
      if (skills.push(path) >= limits.skills) break;
    }
  }

  const agents = new Map<string, string>();
  for (const root of roots.agents) {
    for (const file of await agentFilesIn(resolve, root)) {
      if (!agents.has(file.toLowerCase())) agents.set(file.toLowerCase(), `${root}/${file}`);
    }
  }
  return { skills: skills.slice(0, limits.skills), agents: [...agents.values()].slice(0, limits.agents) };
}

/** The names of the person's own skills and commands, in all their conversations. */
export async function personSkillNames(home: string, signal?: AbortSignal): Promise<string[]> {
  const names = new Map<string, string>();
  for (const personFolder of PERSON_FOLDERS) {
    const folder = personFolderDir(home, personFolder);
    if (folder === null) continue;
    const { skills } = await findPersonDefinitions(folder, personFolder, signal);
    for (const path of skills) {
      const isCommand = path.startsWith(`${PERSON_COMMAND_ROOT}/`);
      const name = isCommand ? commandName(path, PERSON_COMMAND_ROOT) : skillDirectoryName(path);
      if (!names.has(name.toLowerCase())) names.set(name.toLowerCase(), name);
    }
  }
  return [...names.values()];
}
