import { isDeepStrictEqual } from 'node:util';
import {
  type FolderTrustChange,
  type FolderTrustRefusal,
  type FolderTrustRequest,
  type FolderTrustRootChange,
  type FolderTrustState,
  MAX_TRUST_VARIABLES,
  type ShownDigests,
  TRUST_KINDS,
  type TrustAnswer,
  type TrustKind,
} from '../../bridge/folder-trust/contract.ts';
import { createLatestWins } from '../../foundation/async/latest-wins.ts';
import type { DeviceSettings } from '../device/settings.ts';
import { EMPTY_SCAN, type FolderScan, inTime, NO_DIGESTS, type TrustDigests } from './folder-scan.ts';
import { answeredText, trustAnswer } from './trust-answer.ts';

const NO_FOLDER: FolderTrustRefusal = {
  ok: false,
  error: 'This conversation has no folder on this computer.',
};
const NOT_SAVED: FolderTrustRefusal = { ok: false, error: 'Your choice could not be saved.' };

export interface FolderTrustDeps {
  principalOf(owner: number): string | null;
  /** The folder of a grant of the window, or null. */
  rootOf(owner: number, request: FolderTrustRequest): string | null;
  /** The folders that are the person's own and that the organization allows. */
  ownFolders(principal: string): readonly string[];
  records: Pick<
    DeviceSettings,
    | 'folderTrusted'
    | 'trustedHooks'
    | 'trustedMcp'
    | 'trustedPermissions'
    | 'trustedLsp'
    | 'setFolderTrusted'
    | 'folderAnswered'
    | 'setFolderAnswered'
  >;
  scan(root: string): Promise<FolderScan>;
  /** What to write behind each of these skills, by its name. */
  skillHints(root: string, skills: readonly string[]): Promise<Record<string, string>>;
}

/** A person's folder, as their trust in it is recorded. */
interface Place {
  principal: string;
  root: string;
}

/**
 * Whether a shared folder's own settings and definitions act for the assistant. The person decides on what they were
 * shown: each kind of settings is trusted by its digest, and waits again as soon as it differs.
 */
export function createFolderTrustHost(deps: FolderTrustDeps) {
  const { records, scan } = deps;
  /** A trust is recorded only when nobody decided otherwise while the folder was read. */
  const choices = createLatestWins();
  const choiceKey = ({ principal, root }: Place) => JSON.stringify([principal, root]);

  function inConversation(owner: number, request: FolderTrustRequest): Place | null {
    const principal = deps.principalOf(owner);
    const root = deps.rootOf(owner, request);
    return principal !== null && root !== null ? { principal, root } : null;
  }

  function amongOwn(owner: number, root: string): Place | null {
    const principal = deps.principalOf(owner);
    return principal !== null && deps.ownFolders(principal).includes(root) ? { principal, root } : null;
  }

  // ── Answers ───────────────────────────────────────────────────────────────────────────────────────────

  const recordedDigests = ({ principal, root }: Place): TrustDigests => ({
    hooks: records.trustedHooks(principal, root),
    mcp: records.trustedMcp(principal, root),
    permissions: records.trustedPermissions(principal, root),
    lsp: records.trustedLsp(principal, root),
  });

  function answer(place: Place, found: FolderScan) {
    const { principal, root } = place;
    return trustAnswer(found, {
      trusted: records.folderTrusted(principal, root),
      digests: recordedDigests(place),
      answered: records.folderAnswered(principal, root),
    });
  }

  async function answerWithHints(place: Place, found: FolderScan) {
    const first = answer(place, found);
    if (!first.trusted || found.skills.length === 0) return first;
    const skillHints = await inTime(() => deps.skillHints(place.root, found.skills)).catch(() => ({}));
    // The trust may have ended during the wait.
    const state = answer(place, found);
    return state.trusted && Object.keys(skillHints).length > 0 ? { ...state, skillHints } : state;
  }

  async function look(place: Place | null): Promise<FolderTrustState> {
    return place ? answerWithHints(place, await scan(place.root)) : NO_FOLDER;
  }

  // ── Choices ───────────────────────────────────────────────────────────────────────────────────────────

  function rememberAnswer({ principal, root }: Place, shown: ShownDigests): boolean {
    return records.setFolderAnswered(principal, root, answeredText({ ...NO_DIGESTS, ...shown }));
  }

  function recordTrust(place: Place, digests: TrustDigests): boolean {
    const { hooks, mcp, permissions, lsp } = digests;
    const saved = records.setFolderTrusted(place.principal, place.root, true, hooks, mcp, permissions, lsp);
    if (saved) rememberAnswer(place, digests);
    return saved;
  }

  async function trust(place: Place, shown: ShownDigests): Promise<FolderTrustState> {
    const ticket = choices.start(choiceKey(place));
    const found = await scan(place.root);
    const overtaken = !choices.isCurrent(choiceKey(place), ticket);
    if (overtaken || hasTooManyVariables(found)) return answerWithHints(place, found);

    const changed = TRUST_KINDS.filter(
      kind => shown[kind] !== undefined && shown[kind] !== found.digests[kind],
    );
    if (changed.length > 0) {
      const flags = Object.fromEntries(changed.map(kind => [`${kind}Changed`, true]));
      return { ...(await answerWithHints(place, found)), ...flags };
    }
    return recordTrust(place, { ...NO_DIGESTS, ...shown }) ? answerWithHints(place, found) : NOT_SAVED;
  }

  async function stopTrusting(place: Place, shown: ShownDigests): Promise<FolderTrustState> {
    choices.start(choiceKey(place));
    if (!records.setFolderTrusted(place.principal, place.root, false)) return NOT_SAVED;
    rememberAnswer(place, shown);
    return answer(place, await scan(place.root).catch(() => EMPTY_SCAN));
  }

  async function choose(place: Place | null, { trusted, ...shown }: TrustAnswer): Promise<FolderTrustState> {
    if (!place) return NO_FOLDER;
    return trusted ? trust(place, shown) : stopTrusting(place, shown);
  }

  return {
    get: (owner: number, request: FolderTrustRequest) => look(inConversation(owner, request)),
    getRoot: (owner: number, root: string) => look(amongOwn(owner, root)),

    set: (owner: number, { sessionId, grantId, ...choice }: FolderTrustChange) =>
      choose(inConversation(owner, { sessionId, grantId }), choice),
    setRoot: (owner: number, { root, ...choice }: FolderTrustRootChange) =>
      choose(amongOwn(owner, root), choice),

    /** "Not now": the question comes back once the folder's settings change. */
    async dismiss(
      owner: number,
      { sessionId, grantId, trusted: _, ...shown }: FolderTrustChange,
    ): Promise<FolderTrustState> {
      const place = inConversation(owner, { sessionId, grantId });
      if (!place) return NO_FOLDER;
      choices.start(choiceKey(place));
      return rememberAnswer(place, shown) ? look(place) : NOT_SAVED;
    },

    /**
     * The person is about to save one kind of a trusted folder's settings. Answers the step that lets the trust follow
     * once the file is written. Only what was trusted before follows: settings that wait for the person, or that could
     * not be read until now, were never shown to them.
     */
    async beforeReviewedSave(
      principal: string,
      root: string,
      kind: TrustKind,
    ): Promise<(() => Promise<void>) | null> {
      const place = { principal, root };
      if (!records.folderTrusted(principal, root)) return null;
      const recorded = recordedDigests(place);
      const before = await scan(root).catch(() => null);
      if (!before || before.unread.includes(kind) || before.digests[kind] !== recorded[kind]) return null;

      return async () => {
        const after = await scan(root);
        if (after.unread.includes(kind) || after.digests[kind] === recorded[kind]) return;
        // Asked after the last wait: the person may have stopped trusting the folder.
        const unchanged = isDeepStrictEqual(recordedDigests(place), recorded);
        if (unchanged && records.folderTrusted(principal, root)) {
          recordTrust(place, { ...recorded, [kind]: after.digests[kind] });
        }
      };
    },
  };
}

export type FolderTrustHost = ReturnType<typeof createFolderTrustHost>;

/** Nobody can review that many, so the folder is not offered for trust. */
function hasTooManyVariables({ variables }: FolderScan): boolean {
  return Object.values(variables).some(names => names.length > MAX_TRUST_VARIABLES);
}
