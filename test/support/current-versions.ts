import { type FoldState, fold } from '../../src/main/event-log/log/fold.ts';
import { isStanding } from '../../src/main/event-log/log/fold-lineage.ts';

/** Of the lineages that are neither merged into another nor deleted. */
export function currentVersions({ lineages }: FoldState): Map<string, string | null> {
  const standing = lineages.values().filter(isStanding);
  return new Map(standing.map(({ lineage_id, current }) => [lineage_id, current?.id ?? null]));
}

export const currentVersionsIn = (records: string) => currentVersions(fold(JSON.parse(records)));
