// Compares the steps of two versions: which were added, edited, replaced, removed or moved.

import type { Step } from '../../../shared/manifest.ts';
import { fieldsOf, finiteOrNull, isRecord, listOf, textOr, textOrNull } from '../../../shared/plain.ts';

/**
 * One step reduced to what the comparison needs. Pairing tells keys apart by object identity, so a
 * copied key would count as unpaired.
 */
export interface StepKey {
  /** Its position in its list. */
  i: number;
  id: string | null;
  /** All its texts, without regard to case and spacing. */
  text: string;
  /**
   * The step's own step_number when it is finite, else its place counted from 1. Numbers can
   * therefore repeat or leave gaps.
   */
  num: number;
}

export interface StepPair {
  old: StepKey;
  new: StepKey;
  via: 'id' | 'text';
}

export interface StepDiff {
  added: StepKey[];
  deleted: StepKey[];
  edited: StepKey[];
  reordered: boolean;
  pairs: StepPair[];
  oldCount: number;
  newCount: number;
}

/** The diff as people would tell it: a deletion and an addition at one place are one replacement. */
export interface ChangeSet {
  replaced: Omit<StepPair, 'via'>[];
  removed: StepKey[];
  added: StepKey[];
  edited: StepPair[];
  reordered: boolean;
  newCount: number;
}

const PICTURE_FIELDS = ['image_data', 'image_path', 'frame_path', 'screenshot_b64', 'image_b64', 'edited_path'];

export const oneLine = (text: unknown): string => textOr(text).replace(/\s+/g, ' ').trim();

/**
 * Only these three texts enter the key, so two steps that differ in their pictures alone have
 * equal text.
 */
function keyOf(step: unknown, i: number): StepKey {
  const { id, instruction, notes, image_caption, step_number } = fieldsOf<Step>(step);
  const text = oneLine([instruction, notes, image_caption].map((part) => textOr(part)).join('\n')).toLowerCase();
  return { i, id: textOrNull(id), text, num: finiteOrNull(step_number) ?? i + 1 };
}

/**
 * Only pairs made by id can be edits, since those made by text have equal texts.
 */
const isEdit = (pair: StepPair) => pair.old.text !== pair.new.text;

export function diffSteps(oldSteps: unknown, newSteps: unknown): StepDiff {
  const [before, after] = [listOf(oldSteps).map(keyOf), listOf(newSteps).map(keyOf)];
  const pairs: StepPair[] = [];
  const paired = new Set<StepKey>();
  const unpaired = (keys: StepKey[]) => keys.filter((key) => !paired.has(key));
  function pair(old: StepKey, partner: StepKey | undefined, via: StepPair['via']): void {
    // When ids repeat, the first old step takes the partner; a later one stays unpaired and gets
    // its chance by text.
    if (!partner || paired.has(partner)) return;
    pairs.push({ old, new: partner, via });
    paired.add(old).add(partner);
  }

  const byId = Map.groupBy(after, ({ id }) => id);
  // Steps without an id form a group under null as well; without this check they would pair up as
  // if they shared one.
  for (const old of before) if (old.id !== null) pair(old, byId.get(old.id)?.[0], 'id');
  const byText = Map.groupBy(unpaired(after), ({ text }) => text);
  // Equal texts are handed out in order, one each: with "a", "a" before and a single "a" after,
  // the second old step ends up deleted.
  for (const old of unpaired(before)) pair(old, byText.get(old.text)?.shift(), 'text');

  // Old places, read in the new order, must rise. A B C turned into C A B gives 2, 0, 1, and 0
  // after 2 is a move. Additions and deletions leave gaps but no fall.
  const oldPlaces = pairs.toSorted((a, b) => a.new.i - b.new.i).map(({ old }) => old.i);
  return {
    added: unpaired(after),
    deleted: unpaired(before),
    edited: pairs.filter(isEdit).map((edit) => edit.new),
    reordered: oldPlaces.some((place, at) => place < (oldPlaces[at - 1] ?? 0)),
    pairs,
    oldCount: before.length,
    newCount: after.length,
  };
}

export function buildChangeSet(diff: StepDiff): ChangeSet {
  const byNumber = (a: StepKey, b: StepKey) => a.num - b.num;
  // A sorted copy, because the splice below takes from it and the diff must stay whole.
  const added = diff.added.toSorted(byNumber);
  const replaced: ChangeSet['replaced'] = [];
  const removed: StepKey[] = [];
  for (const old of diff.deleted.toSorted(byNumber)) {
    const distance = ({ num }: StepKey) => Math.abs(num - old.num);
    // A replacement is at most one number away. The sort is stable, so a tie goes to the lower
    // number: deleted 3 with added 2 and 4 takes 2.
    const [nearest] = added.filter((key) => distance(key) <= 1).sort((a, b) => distance(a) - distance(b));
    if (nearest) {
      replaced.push({ old, new: nearest });
      added.splice(added.indexOf(nearest), 1);
    } else removed.push(old);
  }
  return {
    replaced,
    removed,
    added,
    edited: diff.pairs.filter(isEdit),
    reordered: diff.reordered,
    newCount: diff.newCount,
  };
}

/**
 * A replacement counts once and a move not at all, so mere reordering gives 0.
 */
export function changedStepCount(diff: StepDiff): number {
  const { replaced, edited, added, removed } = buildChangeSet(diff);
  return replaced.length + edited.length + added.length + removed.length;
}

export function stepHasRealContent(step: unknown): boolean {
  return isRecord(step) && (keyOf(step, 0).text !== '' || PICTURE_FIELDS.some((field) => Boolean(step[field])));
}

/** A version that is still blank has not diverged, whatever its parent held. */
export function hasDivergedFromParent(parentSteps: unknown, tipSteps: unknown): boolean {
  if (!listOf(tipSteps).some(stepHasRealContent)) return false;
  const { added, deleted, edited, reordered } = diffSteps(parentSteps, tipSteps);
  return reordered || added.length + deleted.length + edited.length > 0;
}
