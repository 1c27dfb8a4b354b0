// Turns the visible package into the next version: its bytes go to the archive, then it is stamped once.
// The file keeps its name and its place while its identity moves on.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { isOneOf, textOr } from '../../../shared/plain.ts';
import type { Committed, NewVersionChoice } from '../../../shared/requests/versions.ts';
import { bumpVersion } from '../../../shared/version-label.ts';
import { endedAs, noted, traced } from '../../kit/plan-trace.ts';
import { mintDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { entriesOf, isUserNote, logWithNotes } from '../changes/change-log.ts';
import { type Archived, archiveTipVerbatim, type Restamped, tipFacts } from '../lineage/archive.ts';
import { resolvePriorHistory } from '../lineage/cached-history.ts';
import { archivedFileOf } from '../lineage/read-lineage.ts';
import { nowIso, type Outcome, refuse, type Store, type Tip } from '../store.ts';
import {
  buildVersionCommitChangeText,
  buildVersionedManifestFields,
  NOT_INHERITED,
  nextSeq,
  VALID_VERSION_COMMIT_KINDS,
  VALID_VERSION_COMMIT_ORIGINS,
} from './version-fields.ts';

export interface Advanced extends Pick<Committed, 'id' | 'lineageId' | 'parentId' | 'versionSeq'> {
  createdAt: string;
  archivePath: string;
  tipPath: string;
}

interface Commit {
  versionKind: unknown;
  origin: unknown;
  author?: string;
  changeText?: string;
}

/** Stamps the very file that was archived: a colleague's save that has landed since is in no archive. */
async function stampSuccessor(store: Store, archived: Archived, fields: StoredManifest): Promise<Advanced> {
  const { tip, archivedId: parentId, lineageId, archivePath } = archived;
  await noted('stamp', () => store.packages.stampInto(tip.file, tip, fields, tip.signature), fields.id);
  const [id, createdAt] = [textOr(fields.id), textOr(fields.created_at)];
  return { id, lineageId, parentId, versionSeq: nextSeq(tip.manifest), createdAt, archivePath, tipPath: tip.file };
}

async function advanceTip(store: Store, tip: SeenPackage, versionKind?: string): Promise<Outcome<Advanced, Restamped>> {
  const archived = await archiveTipVerbatim(store, tip);
  if (!archived.ok) return archived;
  const now = nowIso(store);
  const fields = {
    id: mintDocId(),
    parent_version_id: archived.archivedId,
    version_seq: nextSeq(tip.manifest),
    ...(versionKind && { version: bumpVersion(tip.manifest.version, versionKind) }),
    created_at: now,
    updated_at: now,
    ...NOT_INHERITED,
  };
  return { ok: true, ...(await stampSuccessor(store, archived, fields)) };
}

/** A new version with its parent's content and no entry yet, for a caller who is about to write both. */
export const createNewVersion: typeof advanceTip = (store, tip, versionKind) =>
  traced(
    'advanceReplay',
    () => ({ ...tipFacts(tip), versionKind }),
    () => advanceTip(store, tip, versionKind),
    endedAs('advanced', ({ id }) => ({ id })),
  );

export function readChoice({ versionKind, origin }: Commit): Outcome<Pick<NewVersionChoice, 'versionKind' | 'origin'>> {
  if (!isOneOf(VALID_VERSION_COMMIT_KINDS, versionKind))
    return refuse('kind', 'A version must be a minor or major bump.');
  if (!isOneOf(VALID_VERSION_COMMIT_ORIGINS, origin))
    return refuse('origin', 'A version must start from the current version or from scratch.');
  return { ok: true, versionKind, origin };
}

async function commitTip(
  store: Store,
  tip: SeenPackage,
  commit: Commit,
): Promise<Outcome<Committed & Advanced, Restamped>> {
  const choice = readChoice(commit);
  if (!choice.ok) return choice;
  const { versionKind, origin } = choice;
  const { author, changeText } = commit;
  const archived = await archiveTipVerbatim(store, tip);
  if (!archived.ok) return archived;

  const tipManifest = archived.tip.manifest;
  const version = bumpVersion(tipManifest.version, versionKind);
  const change = changeText?.trim() || buildVersionCommitChangeText(origin, version);
  const fields = {
    ...buildVersionedManifestFields({
      tipManifest,
      newId: mintDocId(),
      changeText: change,
      versionLabel: version,
      versionKind,
      nowIso: nowIso(store),
      modifiedBy: author,
      priorHistory: await resolvePriorHistory(store, { tipPath: tip.file, tipManifest }),
    }),
    ...(author && { author }),
    ...(origin === 'scratch' && { steps: [], original_frames: [] }),
  };
  return {
    ok: true,
    ...(await stampSuccessor(store, archived, fields)),
    version,
    version_kind: versionKind,
    origin,
    change,
  };
}

export const createVersionCommit: typeof commitTip = (store, tip, commit) =>
  traced(
    'commitReplay',
    () => ({ ...tipFacts(tip), ...commit }),
    () => commitTip(store, tip, commit),
    endedAs('committed', ({ id, version, change }) => ({ id, version, change })),
  );

/** The archived version from which this one was made; null when there is none or it cannot be read. */
export async function readParent(store: Store, tipManifest: StoredManifest): Promise<SeenPackage | null> {
  const file = archivedFileOf(store, tipManifest, tipManifest.parent_version_id);
  const parent = file === null ? null : await store.packages.seePackage(file).catch(() => null);
  return parent?.manifest.id === tipManifest.parent_version_id ? parent : null;
}

export interface Restatement extends Tip {
  parent: StoredManifest;
  versionKind: string;
  changeText: string;
  author?: string;
  /** By default the parent's, one step on. */
  label?: string;
}

/**
 * The fields that make the tip its parent's pending successor anew, with one entry for its new content.
 * The lists are the tip's own: the parent's know nothing of the notes and deletions since it was archived.
 */
export async function restateVersion(store: Store, restatement: Restatement): Promise<StoredManifest> {
  const { tipManifest, parent, versionKind, changeText, author, label } = restatement;
  const newId = textOr(tipManifest.id);
  const log = logWithNotes(tipManifest);
  const history = entriesOf(await resolvePriorHistory(store, restatement));
  const fields = buildVersionedManifestFields({
    tipManifest: { ...parent, changelog: log.filter((entry) => entry.version_id !== newId) },
    newId,
    changeText,
    versionLabel: label || bumpVersion(parent.version, versionKind),
    versionKind,
    nowIso: nowIso(store),
    createdAt: textOr(tipManifest.created_at),
    modifiedBy: author,
    priorHistory: history.filter((entry) => entry.version_id !== parent.id),
  });

  const note = log.find((entry) => entry.version_id === newId && isUserNote(entry));
  const noted = note && { change: note.change, edited_by_user: true, change_generated: changeText };
  const changelog = entriesOf(fields.changelog).map((entry) =>
    entry.version_id === newId ? { ...entry, ...noted } : entry,
  );
  return { ...fields, changelog };
}
