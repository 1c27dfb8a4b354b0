// Finds the folders in which earlier releases kept versions and duplicate records at the library's root.

import path from 'node:path';
import type { LogLine } from '../../kit/log-file.ts';
import { lstatOrNull } from '../../kit/path-confine.ts';
import { isSafeSegment } from '../../kit/safe-names.ts';
import { entriesOrNone } from '../cloud/cloud-entries.ts';
import { OS_CRUFT, OSTREL_EXT } from '../library-names.ts';
import {
  FLAT_STORE_SUBDIRS,
  flatStoreSegments,
  LEGACY_VERSIONS_DIR,
  legacyFlatDir,
  versionsSegments,
} from '../library-store.ts';

/** One legacy folder to move. */
export interface ConsolidationUnit {
  kind: 'versions' | 'flat';
  legacyAbs: string;
  destSegments: string[];
  /** Only files with this ending belong there; others are neither copied nor deleted. */
  ext: string;
}

export function isDisposable(name: string): boolean {
  // A record keeps its ending; "notes.tmp.json" is somebody's record, not a left-over.
  if (name.endsWith(OSTREL_EXT) || name.endsWith('.json')) return false;
  return OS_CRUFT.includes(name) || /\.((varch|move|rehome)-)?tmp\./.test(name);
}

/** `refused`: something stands there that must be left alone, so the root can never count as done. */
export async function collectUnits(realRoot: string, log: LogLine) {
  const units: ConsolidationUnit[] = [];
  let refused = false;

  function mayDrain(name: string): boolean {
    const found = lstatOrNull(path.join(realRoot, name));
    if (found && !found.isDirectory()) {
      log(`refusing to drain a symlinked / out-of-root legacy ${name} — left untouched`);
      refused = true;
    }
    return found?.isDirectory() ?? false;
  }

  const versions = path.join(realRoot, LEGACY_VERSIONS_DIR);
  for (const entry of mayDrain(LEGACY_VERSIONS_DIR) ? await entriesOrNone(versions) : []) {
    const { name } = entry;
    if (entry.isDirectory() && isSafeSegment(name)) {
      const legacyAbs = path.join(versions, name);
      units.push({ kind: 'versions', legacyAbs, destSegments: versionsSegments(name), ext: OSTREL_EXT });
    } else if (!entry.isFile() || !isDisposable(name)) {
      refused = true;
    }
  }
  for (const store of FLAT_STORE_SUBDIRS.filter((store) => mayDrain(legacyFlatDir(store)))) {
    const legacyAbs = path.join(realRoot, legacyFlatDir(store));
    units.push({ kind: 'flat', legacyAbs, destSegments: flatStoreSegments(store), ext: '.json' });
  }
  return { units, refused };
}
