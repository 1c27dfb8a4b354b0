// When two reviewers approve one draft at the same moment, the sync client ends up with two identical files.
// The extra one goes to the Recycle Bin. Files that differ in a single byte both stay.

import path from 'node:path';
import { errorMessage } from '../../shared/errors.ts';
import { retryBusy } from '../kit/busy-retry.ts';
import { digestOf } from '../kit/file-digest.ts';
import type { LogLine } from '../kit/log-file.ts';
import { stemOfPackage } from '../packages/ids.ts';
import { isConflictName } from '../storage/cloud/conflict-names.ts';
import type { Duplicate } from './index-tables.ts';

export interface Approvals {
  wasApproved(id: string): Promise<boolean>;
  trash(file: string): Promise<void>;
}

/** The same on every computer, so that two of them never each remove the file that the other keeps. */
function keepFirst(a: string, b: string): number {
  const key = (file: string) => [Number(isConflictName(stemOfPackage(file))), path.basename(file), file].join('\0');
  return key(a) < key(b) ? -1 : 1;
}

const sameFile = (a: string, b: string) =>
  Promise.all([digestOf(a), digestOf(b)]).then(
    ([first, second]) => first === second,
    () => false,
  );

/** Gives how many files went. */
export async function dropDuplicateApprovals(duplicates: Duplicate[], approvals: Approvals, log: LogLine) {
  let removed = 0;
  for (const { id, paths } of duplicates) {
    const [keep, ...extras] = paths.toSorted(keepFirst);
    if (!keep || !(await approvals.wasApproved(id))) continue;
    for (const extra of extras) {
      if (!(await sameFile(keep, extra))) continue;
      try {
        await retryBusy(() => approvals.trash(extra), { what: 'tidying a copy approved twice', target: extra });
        log(`[arrivals] a draft approved twice at once: the extra copy of ${id} went to the Recycle Bin`);
        removed++;
      } catch (error) {
        log(`[arrivals] the extra copy of ${id} could not be moved to the Recycle Bin: ${errorMessage(error)}`);
      }
    }
  }
  return removed;
}
