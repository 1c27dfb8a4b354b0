// The steps that a page sends back after an edit: cleaned, then paired with those on the disk, so that what a newer
// release wrote survives an edit by one that cannot see it.

import { hasBlurredText } from '../../shared/blurred-runs.ts';
import { codedError } from '../../shared/errors.ts';
import type { ListingRow } from '../../shared/listing.ts';
import { isRecord, listOf, textOr, textOrNull } from '../../shared/plain.ts';
import {
  isUnsupportedStep,
  MAX_PROCESS_STEPS,
  NOTE_TEXTS,
  type Process,
  type ProcessStep,
  type SopStep,
  type TextStep,
} from '../../shared/process.ts';
import { isValidDocId } from '../packages/ids.ts';
import { EXTRAS, type KeptProcess, withExtras } from './kept-content.ts';
import { isNewerProcessSchema, isWorthKeeping, makeStep, makeTextStep } from './process-format.ts';

type KnownStep = SopStep | TextStep;
export type CleanedProcessStep = KnownStep | { _unsupportedAt: unknown };

/** A step of the result, and the step of the prior record that it continues. */
interface Entry {
  step: ProcessStep;
  origin?: ProcessStep;
}

export const TOO_MANY_STEPS = 'A process can have up to 5,000 steps. Remove some, then try again.';

function withinLimit<T>(steps: T[]): T[] {
  if (steps.length > MAX_PROCESS_STEPS) throw codedError('PROCESS_TOO_MANY_STEPS', TOO_MANY_STEPS);
  return steps;
}

/** The page may have been open since before the SOP's title was blurred. */
const titleOf = (row: ListingRow | undefined, sent: unknown) => (row && hasBlurredText(row.title) ? row.title : sent);

/** Every listed SOP gets the version that it has now, which clears its drift. */
export function cleanPayloadSteps(sent: unknown, listed: Map<string, ListingRow>, now: string): CleanedProcessStep[] {
  return withinLimit(listOf(sent)).flatMap((entry): CleanedProcessStep[] => {
    if (!isRecord(entry)) return [];
    if ('_unsupportedAt' in entry) return [{ _unsupportedAt: entry._unsupportedAt }];
    if (entry._unsupported) return [];
    const added = { now: textOrNull(entry.added_at) ?? now };
    if (entry.type === 'text') return [makeTextStep(entry, added)].filter(isWorthKeeping);

    const { type = 'sop', ref_lineage_id: lineage_id, title_snapshot, version_snapshot } = entry;
    if (type !== 'sop' || !isValidDocId(lineage_id)) return [];
    const row = listed.get(lineage_id);
    return [
      makeStep({ lineage_id, title: titleOf(row, title_snapshot), version: row?.version ?? version_snapshot }, added),
    ];
  });
}

const exactKey = (step: KnownStep) =>
  step.added_at && JSON.stringify([step.type, step.type === 'sop' && step.ref_lineage_id, step.added_at]);

/** Without the blanks around a note's texts, which the page takes off. */
const looseKey = (step: KnownStep) =>
  step.type === 'sop' ? step.ref_lineage_id : JSON.stringify(NOTE_TEXTS.map((field) => step[field].trim()));

/** Notes that were added in one moment differ only in their text. */
const bothKeys = (step: KnownStep) => exactKey(step) && `${exactKey(step)}${looseKey(step)}`;

function findOrigins(entries: Entry[], prior: KnownStep[]): void {
  const free = new Set(prior);
  for (const keyOf of [bothKeys, exactKey, looseKey]) {
    const waiting = Map.groupBy([...free].reverse(), keyOf);
    for (const entry of entries) {
      if (entry.origin || isUnsupportedStep(entry.step)) continue;
      const key = keyOf(entry.step);
      const origin = key ? waiting.get(key)?.pop() : undefined;
      if (origin) free.delete(origin);
      entry.origin = origin;
    }
  }
}

const extrasOf = (part: (object & KeptProcess) | null | undefined) => part?.[EXTRAS] ?? [];

function continued({ step, origin }: Entry): ProcessStep {
  if (!origin || isUnsupportedStep(step) || isUnsupportedStep(origin)) return step;
  // An SOP that is away has no listed version. It keeps the recorded one, so that its drift shows when it is back.
  if (step.type === 'sop' && origin.type === 'sop' && !step.version_snapshot) {
    return withExtras({ ...step, version_snapshot: origin.version_snapshot }, extrasOf(origin));
  }
  return withExtras(step, extrasOf(origin));
}

/** An edit can move an unsupported step but never drop it: one that is left out returns behind the step it followed. */
export function rebaseSteps(prior: Pick<Process, 'steps'>, cleaned: CleanedProcessStep[]): ProcessStep[] {
  const unplaced = new Map<unknown, ProcessStep>(prior.steps.filter(isUnsupportedStep).entries());
  const entries = cleaned.flatMap((step): Entry[] => {
    if (!('_unsupportedAt' in step)) return [{ step }];
    const kept = unplaced.get(step._unsupportedAt);
    unplaced.delete(step._unsupportedAt);
    return kept ? [{ step: kept, origin: kept }] : [];
  });
  findOrigins(
    entries,
    prior.steps.flatMap((step) => (isUnsupportedStep(step) ? [] : [step])),
  );

  const atStart: ProcessStep[] = [];
  const behind = new Map(entries.map(({ origin }): [ProcessStep | undefined, ProcessStep[]] => [origin, []]));
  let returning = atStart;
  for (const step of prior.steps) {
    const own = behind.get(step);
    if (own) returning = own;
    else if (isUnsupportedStep(step)) returning.push(step);
  }
  return withinLimit(
    atStart.concat(entries.flatMap((entry) => [continued(entry), ...(behind.get(entry.origin) ?? [])])),
  );
}

/** The new record with what the prior one holds beyond its steps and history: tag, read-only mark, unknown fields. */
export function preserveUnknownFrom(prior: Process, next: Process): Process {
  const introExtras = extrasOf(prior.intro);
  const intro = { heading: textOr(next.intro?.heading), body: textOr(next.intro?.body) };
  const carried: Process = {
    ...next,
    ...(prior._readOnly && { _readOnly: prior._readOnly }),
    ...(isNewerProcessSchema(prior.schema) && { schema: prior.schema, _newerFormat: true }),
    ...(introExtras.length > 0 && { intro: withExtras(intro, introExtras) }),
  };
  return withExtras(carried, extrasOf(prior));
}
