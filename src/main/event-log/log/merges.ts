// Which of the log's merges still hold.

import type { ParsedRecord } from './record.ts';

/** The hashes of the merges that have been undone. */
export const undoneMerges = (records: readonly ParsedRecord[]): Set<unknown> =>
  new Set(records.flatMap(({ type, subject }) => (type === 'unmerge' ? [subject.merge_record] : [])));

export function standingMerges(records: readonly ParsedRecord[]): ParsedRecord[] {
  const undone = undoneMerges(records);
  return records.filter(({ type, hash }) => type === 'merge' && !undone.has(hash));
}
