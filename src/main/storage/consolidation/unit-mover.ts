// The three things done to one legacy folder: copy its records, check that all is on this disk, delete the old ones.

import path from 'node:path';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import { digestOf } from '../../kit/file-digest.ts';
import { diskFiles, type Files } from '../../kit/files.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { confinedRealDirAsync, confinedRealFile, lstatOrNull, safeMkdirpUnderAsync } from '../../kit/path-confine.ts';
import { entriesOrNone } from '../cloud/cloud-entries.ts';
import { detectPackageState, isFlatFileMaterialized } from '../cloud/sync-state.ts';
import { nameBehindStub } from '../library-names.ts';
import { copyVerifiedAtomic } from '../verified-copy.ts';
import { type ConsolidationUnit, isDisposable } from './legacy-stores.ts';

export interface MoverDeps {
  log: LogLine;
  trash(file: string): Promise<void>;
  files?: Files;
}

export interface CopyCounts {
  copied: number;
  deferred: number;
  failed: number;
}

export function createUnitMover(
  realRoot: string,
  unit: ConsolidationUnit,
  { log, trash, files = diskFiles }: MoverDeps,
) {
  const { legacyAbs, destSegments } = unit;
  const sourceOf = (name: string) => path.join(legacyAbs, name);
  const copyOf = (name: string) => path.join(realRoot, ...destSegments, name);
  const hasCopy = (name: string) => confinedRealFile(copyOf(name), realRoot).ok;
  const isHere = async (file: string) =>
    unit.kind === 'flat'
      ? isFlatFileMaterialized(file)
      : (await detectPackageState(file, { cloud: true })).materialized;

  /** A record that iCloud has swapped for its stub still counts: it is just not here. */
  async function recordNames(): Promise<string[]> {
    const found = (await entriesOrNone(legacyAbs)).filter((entry) => entry.isFile());
    return [...new Set(found.map(({ name }) => nameBehindStub(name) ?? name))].filter((name) =>
      name.endsWith(unit.ext),
    );
  }

  async function copyRecord(name: string): Promise<keyof CopyCounts | null> {
    if (!(await isHere(sourceOf(name)))) return 'deferred';
    const present = lstatOrNull(copyOf(name));
    if (present) return present.isFile() ? null : 'failed';
    try {
      await copyVerifiedAtomic(sourceOf(name), copyOf(name), { createOnly: true, files });
      return 'copied';
    } catch (error) {
      if (errorCode(error) === 'EEXIST') return null; // The sync client brought another computer's copy meanwhile.
      log(`consolidate copy failed ${name}: ${errorMessage(error)}`);
      return 'failed';
    }
  }

  async function copy(counts: CopyCounts): Promise<void> {
    const names = await recordNames();
    if (names.length === 0) return;
    const folder = await safeMkdirpUnderAsync(realRoot, destSegments);
    if (!folder || !(await confinedRealDirAsync(realRoot, folder))) {
      log(`consolidation confinement rejected ${destSegments.join('/')}`);
      counts.failed += names.length;
      return;
    }
    for (const name of names) {
      const outcome = await copyRecord(name);
      if (outcome) counts[outcome]++;
    }
  }

  async function scan(): Promise<('unsettled' | 'no-copy')[]> {
    const findings: ('unsettled' | 'no-copy')[] = [];
    for (const name of await recordNames()) {
      if (!(await isHere(sourceOf(name)))) findings.push('unsettled');
      else if (!hasCopy(name)) findings.push('no-copy');
      else if (!(await isHere(copyOf(name)))) findings.push('unsettled');
    }
    return findings;
  }

  /** An equal copy has lain in the record's new place since an earlier start; any other record goes to the Trash. */
  async function reapRecord(name: string): Promise<boolean> {
    const source = sourceOf(name);
    try {
      if (!hasCopy(name) || !(await isHere(copyOf(name)))) return false;
      // An older release on another computer may have rewritten the record since it was copied.
      const same = (await digestOf(source)) === (await digestOf(copyOf(name)));
      await retryBusy(() => (same ? files.unlink(source) : trash(source)), {
        what: 'tidying the library',
        target: source,
      });
      return true;
    } catch (error) {
      log(`consolidate reap deferred ${name}: ${errorMessage(error)}`);
      return false;
    }
  }

  async function reap(counts: { reaped: number; left: number }): Promise<void> {
    for (const name of await recordNames()) counts[(await reapRecord(name)) ? 'reaped' : 'left']++;
    await removeWhenEmptied(legacyAbs, files);
  }

  return { kind: unit.kind, copy, scan, reap };
}

/** Sweeps a legacy folder's left-overs and removes it, unless something else still lies in it. */
export async function removeWhenEmptied(folder: string, files: Files = diskFiles): Promise<void> {
  if (!lstatOrNull(folder)?.isDirectory()) return;
  for (const entry of await entriesOrNone(folder)) {
    if (entry.isFile() && isDisposable(entry.name)) await files.unlink(path.join(folder, entry.name)).catch(() => {});
  }
  await files.rmdir(folder).catch(() => {});
}
