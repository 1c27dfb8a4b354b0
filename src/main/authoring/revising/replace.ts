// New content becomes the SOP's next version, and the visible one goes to the archive. The package changes twice:
// first into a new version that still holds the old content, then by the seal. If it stops in between, the next
// replacement fills that version instead of making another.

import { type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { listOf, textOr } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { MergeReply } from '../../../shared/requests/authoring.ts';
import type { ActionTarget } from '../../documents/draft-state.ts';
import { CHANGED_MEANWHILE } from '../../documents/saving/change-content.ts';
import { stemOfPackage } from '../../packages/ids.ts';
import { summarizeReplacement } from '../../versions/changes/ai-sentence.ts';
import { changedStepCount, diffSteps, hasDivergedFromParent } from '../../versions/changes/step-diff.ts';
import { newLogEntry } from '../../versions/commit/version-fields.ts';
import { mergeSteps } from '../assembly/merge-steps.ts';
import { withWordsBeside } from '../assembly/words-beside.ts';
import type { AuthoringSurroundings } from '../surroundings.ts';
import { type Merge, type Report, replyFor } from './merge-request.ts';
import { reprocessChangeText } from './reprocess-assemble.ts';

export interface Replacement extends Pick<Merge, 'token' | 'aiChangelog'> {
  /** The version for which the content was built. */
  target: ActionTarget;
  content: StoredManifest;
  /** Of the source. For "reprocess" the caller holds the lineage's lock. */
  kind: string | undefined;
  author: string;
}

const versionKindOf = ({ kind }: Replacement) => (kind === 'reprocess' ? 'incremental' : 'replacement');

/** Answers the version to be filled, as it is before anybody else can write to it. */
function advance(
  { documents, versions }: AuthoringSurroundings,
  job: Replacement,
): Promise<Reply<{ empty: StoredManifest }>> {
  async function underLock() {
    const { tipPath, tipManifest } = job.target;
    const advanced = await versions.ensureAdvancedToNewVersion(job.token, tipPath, tipManifest, versionKindOf(job));
    if (!advanced.ok) return advanced;
    const found = await documents.resolveActionTargetFor(advanced.id, { tag: 'replace' });
    if (!found.ok) return found;
    return found.openedManifest.id === advanced.id
      ? { ok: true as const, empty: found.openedManifest }
      : CHANGED_MEANWHILE;
  }
  return job.kind === 'reprocess' ? underLock() : documents.stampMetadata({ tokens: [job.token] }, underLock);
}

/** A sentence that the model cannot write is no reason to fail. */
async function changeTextOf({ client }: AuthoringSurroundings, job: Replacement, parent: StoredManifest | null) {
  const [oldSteps, newSteps] = [parent?.steps ?? [], job.content.steps];
  if (job.kind === 'reprocess') {
    return { change: reprocessChangeText(changedStepCount(diffSteps(oldSteps, newSteps))), haikuChangelog: false };
  }
  const revision = { client, oldSteps, newSteps, title: job.target.tipManifest.title, suppressAuthEvents: true };
  const sentence = job.aiChangelog ? await summarizeReplacement(revision).catch(() => null) : null;
  const fallback = job.kind === 'capture' ? 'Updated from a new capture.' : 'Updated from a new document.';
  return { change: sentence || fallback, haikuChangelog: Boolean(sentence) };
}

/** The title and all else stay the SOP's own. */
function withContent(sop: StoredManifest, { content, kind }: Replacement): StoredManifest {
  const merged = mergeSteps(sop, content, { mode: 'replace', ownSteps: kind === 'reprocess' }).doc;
  const doc = withWordsBeside(merged, { overview: '', warnings: listOf(content.warnings) });
  for (const field of ['overview', 'category'] as const) {
    if (textOr(content[field]).trim() !== '') doc[field] = content[field];
  }
  return doc;
}

/** Without a parent to read, the version keeps the label that the advance gave it, and only gets its entry. */
function fieldsWithoutParent(doc: StoredManifest, job: Replacement, changeText: string, nowIso: string) {
  const [versionLabel, versionKind, newId] = [textOr(doc.version), versionKindOf(job), textOr(doc.id)];
  const version = { tipManifest: doc, newId, changeText, versionLabel, versionKind, nowIso, modifiedBy: job.author };
  const changelog = [...listOf(doc.changelog), newLogEntry(version)];
  return { version_kind: versionKind, updated_at: nowIso, changelog, ...(job.author && { author: job.author }) };
}

async function fill(around: AuthoringSurroundings, job: Replacement, empty: StoredManifest): Promise<MergeReply> {
  const { documents, versions, clock } = around;
  const parent = await versions.readParent(empty);
  const told = await changeTextOf(around, job, parent);
  const versionKind = versionKindOf(job);
  const report: Report = {
    id: textOr(empty.id),
    parentId: textOr(empty.parent_version_id),
    lineageId: textOr(empty.lineage_id),
    ...told,
    version_kind: versionKind,
    addedCount: stepsOf(job.content).length,
    replaced: true,
    ...(!parent && { versionBaselineMissing: true }),
  };

  async function change(sop: StoredManifest, tipPath: string): Promise<StoredManifest> {
    const tipManifest = withContent(sop, job);
    const restatement = { tipPath, tipManifest, versionKind, changeText: told.change, author: job.author };
    const fields = parent
      ? await versions.restateVersion({ ...restatement, parent })
      : fieldsWithoutParent(tipManifest, job, told.change, new Date(clock.now()).toISOString());
    const doc = { ...tipManifest, ...fields };
    report.version = textOr(doc.version);
    return doc;
  }

  const sealing = { token: report.id, seen: empty, binding: null, lockHeld: job.kind === 'reprocess' };
  return replyFor(await documents.changeContent({ ...sealing, context: 'replace', change }), report);
}

export async function replaceWithNewVersion(around: AuthoringSurroundings, job: Replacement): Promise<MergeReply> {
  const { tipManifest, tipPath } = job.target;
  if (stepsOf(job.content).length === 0) {
    return failure('The new content produced no steps — kept the current version unchanged.');
  }
  if (job.kind === 'reprocess' && !hasDivergedFromParent(tipManifest.steps, job.content.steps)) {
    around.log(`[reprocess] ${job.token}: regenerated text is identical — no version created`);
    const names = { id: textOr(tipManifest.id), slug: stemOfPackage(tipPath) };
    return { ok: true, noop: true, ...names, version: textOr(tipManifest.version) };
  }
  const advanced = await advance(around, job);
  return advanced.ok ? fill(around, job, advanced.empty) : advanced;
}
