// The baseline of a working copy: what its package looked like when it was last opened or saved from here.

import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, finiteOrNull, integerOrNull, listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import type { Files } from '../../kit/files.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import type { StatSignature } from '../../storage/cloud/package-integrity.ts';
import type { Disk } from '../surroundings.ts';
import { readRecord } from './working-manifest.ts';

const BASELINE_BASENAME = '.ostrel-baseline.json';

export interface PackageAsSeen {
  pkgPath: string;
  mtimeMs: number | null;
  size: number | null;
  docId: string | null;
  updatedAt: string | null;
  lineageId: string | null;
  versionSeq: number | null;
  manifestRev: number | null;
}

/** An edit session lasts from opening somebody's file until the package is no longer this folder's own last save. */
export interface Session {
  /** "save": this folder wrote the package. */
  origin: 'open' | 'save';
  /** The package's `updated_at` when the session began. */
  sessionOpened: string | null;
  /** The ancestry that the package had then. */
  openedChain: string[];
}

export type Baseline = PackageAsSeen & Session;

export const textsOfManifest = (list: unknown): string[] => listOf(list).flatMap((entry) => textOrNull(entry) ?? []);

export const baselinePath = (folder: string): string => path.join(folder, BASELINE_BASENAME);

export function baselineFor(pkgPath: string, signature: StatSignature | null, manifest: StoredManifest): PackageAsSeen {
  return {
    pkgPath,
    mtimeMs: signature?.mtimeMs ?? null,
    size: signature?.size ?? null,
    docId: textOrNull(manifest.id),
    updatedAt: textOrNull(manifest.updated_at),
    lineageId: textOrNull(manifest.lineage_id),
    versionSeq: finiteOrNull(manifest.version_seq),
    manifestRev: integerOrNull(manifest.manifest_rev),
  };
}

export function sessionOf(baseline: unknown): Session {
  const { origin, sessionOpened, openedChain } = fieldsOf<Session>(baseline);
  return {
    origin: origin === 'save' ? 'save' : 'open',
    sessionOpened: textOrNull(sessionOpened),
    openedChain: textsOfManifest(openedChain),
  };
}

export function signatureMatches(baseline: PackageAsSeen | null, signature: StatSignature | null): boolean {
  return signature !== null && baseline?.mtimeMs === signature.mtimeMs && baseline.size === signature.size;
}

/** Every merge stamps `updated_at`, and only a seal brings the baseline level with it. */
export function hasUnsealedEdits(working: StoredManifest, baseline: PackageAsSeen): boolean {
  return textOrNull(working.updated_at) !== null && working.updated_at !== baseline.updatedAt;
}

/** Null when there is none; fails when there is one that cannot be read just now. */
export async function readBaseline(folder: string, files: Files): Promise<Baseline | null> {
  const record = await readRecord(baselinePath(folder), files);
  if (!record) return null;
  const stored = fieldsOf<Baseline>(record);
  return {
    pkgPath: textOr(stored.pkgPath),
    mtimeMs: finiteOrNull(stored.mtimeMs),
    size: finiteOrNull(stored.size),
    docId: textOrNull(stored.docId),
    updatedAt: textOrNull(stored.updatedAt),
    lineageId: textOrNull(stored.lineageId),
    versionSeq: finiteOrNull(stored.versionSeq),
    manifestRev: integerOrNull(stored.manifestRev),
    ...sessionOf(record),
  };
}

export const baselineText = (baseline: Baseline, nowMs: number): string =>
  JSON.stringify({ ...baseline, recordedAt: new Date(nowMs).toISOString() });

/** False when it could not be written. The old baseline then makes the next save a copy, which loses nothing. */
export function writeBaseline(folder: string, baseline: Baseline, { files, clock }: Disk): Promise<boolean> {
  return writeFileSafely(baselinePath(folder), baselineText(baseline, clock.now()), { files, clock }).then(
    () => true,
    () => false,
  );
}
