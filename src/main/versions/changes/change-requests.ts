// The two requests that write a change text. Both stamp a package that may be open in the editor,
// so its working copy is kept in step: the next save must not take our own stamp for a colleague's change.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import { INVALID_ID } from '../../documents/sentences.ts';
import { isValidSlug } from '../../kit/safe-names.ts';
import type { Mutate } from '../../packages/stamp-manifest.ts';
import type { Access } from '../access.ts';
import { readParent } from '../commit/commit.ts';
import type { VersionsSurroundings } from '../surroundings.ts';
import { finalizationChangeText } from './ai-sentence.ts';
import { updateChangelogText } from './change-log.ts';
import { finalizeTip } from './finalize-tip.ts';

const MAX_NOTE = 4000;
const LISTS = ['changelog', 'version_history'];

export function createChangeRequests(
  { documents, packages, capabilities, ai, store }: VersionsSurroundings,
  access: Access,
) {
  /** Looks for the file anew, for it may have been moved while the lock or the AI model was waited for. */
  async function stampOpenSop(token: string, mutate: Mutate, carryFields: string[]): Promise<boolean> {
    const pkg = await documents.resolveExistingPackage(token);
    if (pkg === null) return false;
    const stamp = () => packages.stampManifest(pkg, mutate);
    return (await documents.stampKeepingWorkingCopy({ token, pkg, stamp, carryFields })).wrote;
  }

  async function changeTextFor(tip: StoredManifest, aiChangelog: boolean): Promise<string | null> {
    const parent = (await readParent(store(), tip))?.manifest;
    if (!parent) return null;
    const before = { oldSteps: parent.steps, oldTitle: parent.title, oldOverview: parent.overview };
    return finalizationChangeText({
      ...before,
      newSteps: tip.steps,
      title: tip.title,
      newOverview: tip.overview,
      client: ai,
      aiChangelog,
    });
  }

  /** Whoever leaves an SOP as it was exported does not wait for the model again. */
  let worded: { state: string; text: Promise<string | null> } | null = null;
  function modelTextFor(tip: StoredManifest): Promise<string | null> {
    const state = `${tip.id} ${tip.updated_at}`;
    if (worded?.state === state) return worded.text;
    const text = changeTextFor(tip, true);
    worded = { state, text };
    text.catch(() => {
      worded = null;
    });
    return text;
  }

  async function finalize(request: unknown): Promise<ReplyOf<'document-finalize-version'>> {
    const { token, aiChangelog, onlyText } = fieldsOf(request);
    if (!isValidSlug(token)) return failure(INVALID_ID);
    const found =
      (await access.admit([token], 'View-only SOPs are never versioned.')) ?? (await access.downloaded(token));
    if (!found.ok) return found;
    // The write guard lets everybody through while nothing is pending, and that may have changed since.
    if (!capabilities().can.publish) return { ok: true, finalized: false, changelog: false };
    return finalizeTip({
      pkg: found.pkg,
      readManifest: packages.readManifest,
      stampManifest: (_pkg, mutate) => stampOpenSop(token, mutate, [...LISTS, 'version_pending']),
      withLineageLock: (lineageId, work) => documents.lineageLocks.run(lineageId ?? token, work),
      changeTextFor: (tip) => (aiChangelog === true ? modelTextFor(tip) : changeTextFor(tip, false)),
      onlyText: onlyText === true,
    });
  }

  async function updateChangelog(request: unknown): Promise<ReplyOf<'document-update-changelog'>> {
    const { token, versionId, version, change } = fieldsOf(request);
    if (!isValidSlug(token) || !isValidSlug(versionId)) return failure(INVALID_ID);
    const refusal = await access.admit([token], 'This SOP is open in view-only mode and can’t be edited.');
    if (refusal) return refusal;
    if (typeof change !== 'string') return failure('Invalid changelog text.');
    if (change.length > MAX_NOTE) return failure(`That note is too long (max ${MAX_NOTE} characters).`);
    const found = await access.downloaded(token);
    if (!found.ok) return found;

    const noted: Mutate = (tipManifest) =>
      updateChangelogText({ tipManifest, versionId, version: textOr(version), change, byUser: true });
    const wrote = await documents.stampMetadata({ tokens: [token] }, () => stampOpenSop(token, noted, LISTS));
    return wrote
      ? { ok: true, versionId, change }
      : failure('That version’s entry isn’t recorded on this SOP, so it can’t be edited here.');
  }

  return { finalize, updateChangelog, changeTextFor };
}
