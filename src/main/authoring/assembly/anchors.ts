// An anchor is the place of the existing step before which new steps go, counted in the SOP as the user saw it,
// before any removal; null is the end. Here a fragment is cut into one group for each anchor, and spliced in.

import { type StoredFrame, type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { fieldsOf, finiteOrNull } from '../../../shared/plain.ts';
import type { Placement } from '../../../shared/requests/authoring.ts';
import { framesOfSteps, mergeSteps } from './merge-steps.ts';

export type Anchor = number | null;

export interface AnchorGroup {
  anchor: Anchor;
  steps: StoredStep[];
  original_frames: StoredFrame[];
}

export interface OrderedGroup extends AnchorGroup {
  /** The place after the removals. */
  keptIndex: Anchor;
  mode: 'insert' | 'append';
}

export function readAnchor(value: unknown): Anchor {
  const number = finiteOrNull(value);
  return number === null ? null : Math.max(0, Math.trunc(number));
}

export const resolveAnchorsByKey = (frameKeyOrder: readonly string[], anchorsByKey: unknown): Anchor[] =>
  frameKeyOrder.map((key) => (key ? readAnchor(fieldsOf(anchorsByKey)[key]) : null));

/** A gap takes the value before it, and the gaps at the beginning take the first there is. */
export function carriedForward(values: readonly (Anchor | undefined)[]): Anchor[] {
  let last = values.find((value) => value !== undefined) ?? null;
  return values.map((value) => {
    if (value !== undefined) last = value;
    return last;
  });
}

const placeOf = (anchor: Anchor) => anchor ?? Number.MAX_SAFE_INTEGER;

/** A step whose anchor is undefined has none of its own, and stays with its neighbour. */
export function partitionFragmentByAnchor(from: {
  fragment: StoredManifest;
  stepAnchors: readonly (Anchor | undefined)[];
}): AnchorGroup[] {
  const all = stepsOf(from.fragment);
  const anchors = carriedForward(all.map((_, at) => from.stepAnchors[at]));
  return [...Map.groupBy(all, (_, at) => anchors[at] ?? null)]
    .map(([anchor, steps]) => ({ anchor, steps, original_frames: framesOfSteps(steps, [from.fragment]) }))
    .sort((a, b) => placeOf(a.anchor) - placeOf(b.anchor));
}

export const keptIndexFor = (anchor: Anchor, deleted: readonly number[]): Anchor =>
  anchor === null ? null : Math.max(0, anchor - deleted.filter((index) => index < anchor).length);

/** From the back, so that the places still to come stay as they are; what goes to the end comes last. */
export function orderGroupsForSplice(groups: readonly AnchorGroup[], deleted: readonly number[]): OrderedGroup[] {
  return groups
    .toSorted((a, b) => (b.anchor ?? -1) - (a.anchor ?? -1))
    .map((group) => ({
      ...group,
      keptIndex: keptIndexFor(group.anchor, deleted),
      mode: group.anchor === null ? 'append' : 'insert',
    }));
}

export function spliceGroups(target: StoredManifest, groups: readonly OrderedGroup[], fragment: StoredManifest) {
  const placements: Placement[] = [];
  let doc = target;
  for (const { anchor, keptIndex: index, mode, steps, original_frames } of groups) {
    const merged = mergeSteps(doc, { ...fragment, steps, original_frames }, { mode, index });
    placements.push({ anchor, index, addedCount: merged.addedCount, afterStepNumber: merged.afterStepNumber });
    doc = merged.doc;
  }
  return { doc, addedCount: placements.reduce((sum, one) => sum + one.addedCount, 0), placements };
}
