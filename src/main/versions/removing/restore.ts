// Makes an earlier version current again. History only moves forward: the lineage gets a new version,
// which is filled with the earlier one's content, and that one then leaves its old place.

import { errorCode } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, isOneOf, listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import type { Restored } from '../../../shared/requests/versions.ts';
import { bumpVersion } from '../../../shared/version-label.ts';
import { INVALID_ID, NOT_FOUND } from '../../documents/sentences.ts';
import { reviewMarkOf } from '../../gate/write-marks.ts';
import { endedAs, note, noted, traced } from '../../kit/plan-trace.ts';
import { isValidSlug } from '../../kit/safe-names.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { waitUntilWritable } from '../../storage/cloud/settle-writable.ts';
import { type Access, NOT_VERSIONED, withoutIds } from '../access.ts';
import { readParent, restateVersion } from '../commit/commit.ts';
import type { Commits } from '../commit/commit-requests.ts';
import {
  buildRevertChangeText,
  isUnconsumedNewVersion,
  NOT_INHERITED,
  newLogEntry,
  VALID_VERSION_KINDS,
} from '../commit/version-fields.ts';
import type { Events } from '../events.ts';
import { tipFacts } from '../lineage/archive.ts';
import { archivedFileOf } from '../lineage/read-lineage.ts';
import { CHANGED, nowIso, type Outcome, type Refusal, refuse, type Store, sentenceOf, tipOf } from '../store.ts';
import type { Surroundings } from '../surroundings.ts';
import { deleteVersion } from './delete-version.ts';
import type { Removals } from './removal-requests.ts';
import { fieldsNamed, MERGE_FIELDS } from './tip-lists.ts';

interface Restoring {
  token: string;
  versionId: string;
  versionKind: string;
  label: string;
  author: string;
}

interface Deps {
  access: Access;
  events: Events;
  commits: Commits;
  removals: Removals;
}

const endOfRestore = endedAs<Outcome<Restored>>('restored', ({ id, version, change, consumed, genesisPreserved }) => ({
  id,
  version,
  change,
  consumed,
  genesis: genesisPreserved,
}));

/** One write, and only over the very file that was judged to hold nothing of its own. */
async function applyRevertContent(
  store: Store,
  tip: SeenPackage,
  prior: SeenPackage,
  fields: StoredManifest,
): Promise<Refusal | null> {
  try {
    await noted('apply', () => store.packages.stampInto(tip.file, prior, fields, tip.signature), prior.manifest.id);
    return null;
  } catch (error) {
    return refuse('apply', sentenceOf(error));
  }
}

/** The earlier content keeps the SOP's present title, and all that the tip knows of its lineage. */
async function restoredFields(
  store: Store,
  tip: SeenPackage,
  parent: StoredManifest | undefined,
  job: Restoring & { changeText: string },
): Promise<StoredManifest> {
  const { manifest } = tip;
  const kept = { ...fieldsNamed(manifest, MERGE_FIELDS), ...(textOrNull(manifest.title) && { title: manifest.title }) };
  if (parent) return { ...kept, ...(await restateVersion(store, { ...job, ...tipOf(tip), parent })) };

  const { versionKind, author, changeText } = job;
  const version = job.label || textOr(manifest.version) || bumpVersion(manifest.version, versionKind);
  const now = nowIso(store);
  const entry = newLogEntry({
    newId: textOr(manifest.id),
    changeText,
    versionLabel: version,
    versionKind,
    nowIso: now,
    modifiedBy: author,
  });
  return {
    ...kept,
    ...NOT_INHERITED,
    ...fieldsNamed(manifest, ['id', 'parent_version_id', 'version_seq', 'created_at', 'version_history']),
    ...{ version, version_kind: versionKind, updated_at: now, changelog: [...listOf(manifest.changelog), entry] },
    ...(versionKind === 'replacement' && author && { author }),
  };
}

export function createRestorer(
  { documents, packages, review, store, startupLog }: Surroundings,
  { access, events, commits, removals }: Deps,
) {
  const log = ({ manifest }: SeenPackage, line: string) => startupLog(`[revert] ${manifest.lineage_id}: ${line}`);

  async function findPrior({ manifest }: SeenPackage, versionId: string): Promise<Outcome<{ prior: SeenPackage }>> {
    if (versionId === manifest.id) return refuse('already-current', 'That version is already the current one.');
    const file = archivedFileOf(store(), manifest, versionId);
    if (file === null) return refuse('prior-unsafe', 'That version can’t be restored.');
    const download = await access.download(file);
    if (!download.ok) return { ...download, why: 'prior-unavailable' };
    const prior = await packages.seePackage(file).catch(() => null);
    if (prior?.manifest.id === versionId && prior.manifest.lineage_id === manifest.lineage_id)
      return { ok: true, prior };
    return refuse('prior-unverified', 'That version could not be read safely.');
  }

  async function whyUnwritable(tip: SeenPackage): Promise<Refusal | null> {
    try {
      const reply = await waitUntilWritable(tip.file, { clock: store().clock });
      if (reply.ok) return null;
      if (reply.busy)
        log(
          tip,
          `the visible package stayed busy for ${Math.round(reply.waitedMs)} ms (${reply.code}); nothing changed`,
        );
      return { ...reply, why: reply.busy ? 'busy' : 'read-only' };
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return refuse('gone', NOT_FOUND);
      return refuse('unwritable', 'That SOP can’t be changed right now, so nothing was changed.');
    }
  }

  async function undoAdvance(token: string, tip: SeenPackage): Promise<void> {
    const undone = await noted('undo', () => removals.deleteTip(token, tip)).catch(() => null);
    log(
      tip,
      `restoring the content failed${undone?.ok ? '; the advance was undone' : ` and the advance could not be undone (${undone?.why ?? 'error'})`}`,
    );
  }

  /** Never fails the restore: a version that stays is only there twice. */
  async function consume(tipPath: string, prior: SeenPackage, restored: StoredManifest): Promise<boolean> {
    const versionId = textOr(prior.manifest.id);
    const job = {
      tipPath,
      tipManifest: restored,
      versionId,
      keepChangelog: true,
      download: access.download,
      disposal: { copied: prior },
    };
    const deleted = await deleteVersion(store(), job).catch(() => null);
    note('consume', deleted?.ok ? 'ok' : 'error', versionId);
    if (deleted?.ok) await events.happened('prior-deleted', { deletedId: versionId });
    return deleted?.ok ?? false;
  }

  async function revertToVersion(opened: SeenPackage, job: Restoring): Promise<Outcome<Restored>> {
    const { token, versionId, versionKind } = job;
    const found = withoutIds(opened.manifest) ?? (await findPrior(opened, versionId));
    if (!found.ok) return found;
    const made = (await whyUnwritable(opened)) ?? (await commits.advance(token, opened, versionKind));
    note('advance', made.ok ? { id: made.id, advanced: made.advanced } : made.why);
    if (!made.ok) return made;

    const { prior } = found;
    const tip = await packages.seePackage(opened.file);
    const parent = await readParent(store(), tip.manifest);
    // A colleague may have saved into the new version by now.
    const isStillEmpty = parent ? isUnconsumedNewVersion(tip, parent) : isUnconsumedNewVersion(tip, opened);
    if (tip.manifest.id !== made.id || !isStillEmpty) return CHANGED;
    const change = buildRevertChangeText(prior.manifest);
    const fields = await restoredFields(store(), tip, parent?.manifest, { ...job, changeText: change });
    const failed = await applyRevertContent(store(), tip, prior, fields);
    if (failed && made.advanced) await undoAdvance(token, tip);
    if (failed) return failed;

    const genesisPreserved = !isValidDocId(prior.manifest.parent_version_id);
    const consumed = !genesisPreserved && (await consume(tip.file, prior, { ...prior.manifest, ...fields }));
    await access.release(token, made.id);
    await documents.dropVersionView(token, versionId);
    return {
      ...{
        ok: true,
        id: made.id,
        parentId: textOrNull(fields.parent_version_id),
        lineageId: textOr(tip.manifest.lineage_id),
      },
      ...{ version: textOr(fields.version), version_kind: versionKind, change, consumed, genesisPreserved },
      ...{ restoredFrom: versionId, restoredLabel: textOrNull(prior.manifest.version) },
      ...(!parent && { versionBaselineMissing: true }),
    };
  }

  async function holdRestore(tip: SeenPackage, { versionId, versionKind, author }: Restoring) {
    const found = withoutIds(tip.manifest) ?? (await findPrior(tip, versionId));
    if (!found.ok) return found;
    const held = await review().holdVersion(tip, { versionKind, origin: 'restore', author, restored: found.prior });
    return held.ok ? { ...held, restoredFrom: versionId } : held;
  }

  async function revertToVersionOp(request: unknown): Promise<ReplyOf<'document-revert-to-version'>> {
    const { token, versionId, version_kind, version, author } = fieldsOf(request);
    if (!isValidSlug(token) || !isValidSlug(versionId)) return failure(INVALID_ID);
    const refused = await access.admit([token], NOT_VERSIONED);
    if (refused) return refused;
    const versionKind = isOneOf(VALID_VERSION_KINDS, version_kind) ? version_kind : 'revert';
    const job = { token, versionId, versionKind, label: textOr(version).trim(), author: textOr(author) };
    if (reviewMarkOf(request)) return access.onCurrent(token, 'commit-version', (tip) => holdRestore(tip, job));
    const asked = { versionId, kind: versionKind, label: job.label };
    return access.onOpened(token, (tip) =>
      traced(
        'restoreReplay',
        () => ({ ...tipFacts(tip), ...asked }),
        () => revertToVersion(tip, job),
        endOfRestore,
      ),
    );
  }

  return { revertToVersionOp, findPrior, consume };
}
