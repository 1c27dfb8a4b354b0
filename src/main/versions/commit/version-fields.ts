// What makes a manifest the next version of another, and when a new version still holds nothing of its own.

import { isDeepStrictEqual } from 'node:util';
import { localDay } from '../../../shared/local-day.ts';
import { type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { finiteOrNull, integerOrNull, listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import { bumpVersion } from '../../../shared/version-label.ts';
import { rewriteFramePaths } from '../../packages/frame-paths.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { entriesOf, logWithNotes, type StoredEntry } from '../changes/change-log.ts';
import { historyEntryOf } from '../lineage/cached-history.ts';
import { fieldsNamed, SOP_MEMORY } from '../removing/tip-lists.ts';

export const VALID_VERSION_COMMIT_KINDS = ['incremental', 'replacement'] as const;
export const VALID_VERSION_COMMIT_ORIGINS = ['existing', 'scratch'] as const;
export const VALID_VERSION_KINDS = [...VALID_VERSION_COMMIT_KINDS, 'revert'] as const;

export interface NewVersion {
  /** The version from which the new one is made. */
  tipManifest: StoredManifest;
  newId: string;
  changeText: string;
  versionLabel: string;
  versionKind: string;
  nowIso: string;
  createdAt?: string;
  modifiedBy?: string;
  priorHistory?: unknown[];
}

/** A new version took no part in the merge that its parent may have been through. */
export const NOT_INHERITED: StoredManifest = Object.freeze({
  kept_copy: null,
  version_note: undefined,
  prior_lineage_id: undefined,
  pre_merge_parent_version_id: undefined,
  placed_by: undefined,
});

export const nextSeq = (parent: StoredManifest): number => (finiteOrNull(parent.version_seq) ?? 1) + 1;

export function newLogEntry({
  versionLabel,
  nowIso,
  changeText,
  newId,
  versionKind,
  modifiedBy,
}: Omit<NewVersion, 'tipManifest'>) {
  const entry = {
    version: versionLabel,
    date: localDay(nowIso),
    change: changeText,
    version_id: newId,
    version_kind: versionKind,
  };
  return modifiedBy ? { ...entry, modified_by: modifiedBy } : entry;
}

/** Where a version stands after its parent. The SOP's memory is always the parent's, with one more entry. */
function placeAfter(parent: StoredManifest, entry: StoredEntry, priorHistory: unknown[] | undefined): StoredManifest {
  return {
    parent_version_id: parent.id,
    parent_manifest_rev: integerOrNull(parent.manifest_rev),
    parent_opened_updated_at: textOrNull(parent.updated_at),
    version_seq: nextSeq(parent),
    version: entry.version,
    changelog: [...listOf(parent.changelog), entry],
    ...(priorHistory && { version_history: [...priorHistory, historyEntryOf(parent, parent.changelog)] }),
  };
}

/**
 * For a version that was made from `tip` some time ago and takes its place only now: what has been deleted, noted or
 * merged since holds, and the number goes on from the tip's. Without a clock, so that every computer writes the same.
 */
export function fieldsOfSuccessor(
  version: StoredManifest,
  tip: StoredManifest,
  priorHistory: unknown[],
): StoredManifest {
  const { id, version_kind } = version;
  const label = bumpVersion(tip.version, version_kind);
  const own = entriesOf(version.changelog).find((entry) => entry.version_id === id) ?? { version_id: id, version_kind };
  const origin = VALID_VERSION_COMMIT_ORIGINS.find(
    (one) => own.change === buildVersionCommitChangeText(one, version.version),
  );
  const entry = { ...own, version: label, ...(origin && { change: buildVersionCommitChangeText(origin, label) }) };
  return {
    ...fieldsNamed(tip, SOP_MEMORY),
    ...placeAfter({ ...tip, changelog: logWithNotes(tip) }, entry, priorHistory),
  };
}

export function buildVersionedManifestFields(version: NewVersion): StoredManifest {
  const { tipManifest: parent, newId, versionKind, nowIso, createdAt, modifiedBy, priorHistory } = version;
  return {
    id: newId,
    ...NOT_INHERITED,
    ...placeAfter(parent, newLogEntry(version), priorHistory),
    version_kind: versionKind,
    version_pending: true,
    created_at: createdAt || nowIso,
    updated_at: nowIso,
    ...(versionKind === 'replacement' && modifiedBy && { author: modifiedBy }),
  };
}

export function buildVersionCommitChangeText(origin: unknown, versionLabel: unknown): string {
  const label = textOr(versionLabel).trim();
  const named = label ? `v${label}` : 'a new version';
  return origin === 'scratch' ? `Started ${named} from a blank document` : `Updated to ${named}`;
}

export function buildRevertChangeText({ version }: StoredManifest): string {
  const label = textOr(version).trim();
  return label ? `Restored from v${label}` : 'Restored an earlier version';
}

type Content = Pick<SeenPackage, 'manifest' | 'others'>;

/** All that a person can put into a version, with each picture as its checksum. A commit sets the author by itself. */
function contentOf({ manifest, others }: Content) {
  const checksums = new Map(others.map(({ name, crc, size }) => [name, `${crc}:${size}`]));
  const pictured = {
    steps: structuredClone(stepsOf(manifest)),
    original_frames: structuredClone(listOf(manifest.original_frames)),
  };
  rewriteFramePaths(pictured, (reference) => checksums.get(reference));
  const texts = [manifest.title, manifest.overview, manifest.department, manifest.category].map((text) => textOr(text));
  return [texts, listOf(manifest.warnings), listOf(manifest.tags), pictured];
}

export const hasSameContent = (a: Content, b: Content): boolean => isDeepStrictEqual(contentOf(a), contentOf(b));

/** The two may still have different places or lists, as a merge gives them that is under way. */
export const isSameState = (a: Content, b: Content): boolean =>
  a.manifest.updated_at === b.manifest.updated_at && hasSameContent(a, b);

/** Such a version may be filled with other content: all that it holds is in the archive. */
export function isUnconsumedNewVersion(current: Content | null, archivedParent: Content | null): boolean {
  if (!current || !archivedParent) return false;
  const { author, id, changelog } = current.manifest;
  const madeBy = entriesOf(changelog).find((entry) => entry.version_id === id)?.modified_by;
  const keptAuthor = author === archivedParent.manifest.author || author === madeBy;
  return keptAuthor && hasSameContent(current, archivedParent);
}
