// Making a new version: when a person asks for one, and when content is about to be written as one.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import { INVALID_ID } from '../../documents/sentences.ts';
import { reviewMarkOf } from '../../gate/write-marks.ts';
import { isValidSlug } from '../../kit/safe-names.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { type Access, NOT_VERSIONED, withoutIds } from '../access.ts';
import type { VersionEvents } from '../events.ts';
import { showHiddenState } from '../late-sync/hidden-states.ts';
import type { Restamped } from '../lineage/archive.ts';
import { CHANGED, type Outcome } from '../store.ts';
import type { VersionsSurroundings } from '../surroundings.ts';
import { type Advanced, createNewVersion, createVersionCommit, readChoice, readParent } from './commit.ts';
import { isUnconsumedNewVersion } from './version-fields.ts';

export type Commits = ReturnType<typeof createCommits>;

type Ensured = Outcome<{ id: string; advanced: boolean }>;

export function createCommits(
  { documents, library, packages, review, store }: VersionsSurroundings,
  access: Access,
  events: VersionEvents,
) {
  /** When a colleague's save was in the way, the state before it is in the archive already, and would be hidden there. */
  async function afterFailure(token: string, tip: SeenPackage): Promise<void> {
    const lineageId = textOr(tip.manifest.lineage_id);
    await showHiddenState(store(), lineageId, library.index.siblingsOf(lineageId)).catch(() => {});
    await documents.refreshAfterOwnStamp(token, tip.file);
  }

  /** The index and the working copy follow what became of the package, also when it went wrong half-way. */
  async function following<Made extends Pick<Advanced, 'id' | 'lineageId' | 'parentId' | 'createdAt'>>(
    token: string,
    tip: SeenPackage,
    make: () => Promise<Outcome<Made, Restamped>>,
  ): Promise<Outcome<Made, Restamped>> {
    let made: Outcome<Made, Restamped> | undefined;
    try {
      made = await make();
    } finally {
      if (!made?.ok) await afterFailure(token, tip);
    }
    if (!made.ok) return made;
    const { id, lineageId, parentId, createdAt } = made;
    if (id !== tip.manifest.id) {
      library.index.recordVersion(lineageId, parentId, { id, path: tip.file, created_at: createdAt });
      await events.versionCreated(tip.file);
    }
    await access.release(token, parentId);
    return made;
  }

  async function advance(token: string, tip: SeenPackage, versionKind: string): Promise<Ensured> {
    const unfit = withoutIds(tip.manifest);
    if (unfit) return unfit;
    if (isUnconsumedNewVersion(tip, await readParent(store(), tip.manifest))) {
      return { ok: true, id: textOr(tip.manifest.id), advanced: false };
    }
    const made = await following(token, tip, () => createNewVersion(store(), tip, versionKind));
    return made.ok ? { ok: true, id: made.id, advanced: true } : made;
  }

  /**
   * Makes sure that the package is a version which new content may fill, without stacking empty ones.
   * The caller holds the lineage's lock, but not the token's folder lock.
   */
  async function ensureAdvancedToNewVersion(
    token: string,
    pkg: string,
    tipManifest: StoredManifest,
    versionKind: string,
  ): Promise<Ensured> {
    const tip = await packages.seePackage(pkg);
    const isAsRead = tip.manifest.id === tipManifest.id && tip.manifest.updated_at === tipManifest.updated_at;
    return isAsRead ? advance(token, tip, versionKind) : CHANGED;
  }

  async function commitVersionOp(request: unknown): Promise<ReplyOf<'document-commit-version'>> {
    const { token, version_kind: versionKind, origin, author, asProposal } = fieldsOf(request);
    if (!isValidSlug(token)) return failure(INVALID_ID);
    const refused = await access.admit([token], NOT_VERSIONED);
    if (refused) return refused;

    return access.onCurrent(token, 'commit-version', async (tip): Promise<ReplyOf<'document-commit-version'>> => {
      const choice = withoutIds(tip.manifest) ?? readChoice({ versionKind, origin });
      if (!choice.ok) return choice;
      const wanted = { ...choice, author: textOr(author) };
      if (reviewMarkOf(request)) return review().holdVersion(tip, wanted);
      if (asProposal !== false) return review().propose(tip, wanted);
      return following(token, tip, () => createVersionCommit(store(), tip, wanted));
    });
  }

  return { commitVersionOp, following, ensureAdvancedToNewVersion };
}
