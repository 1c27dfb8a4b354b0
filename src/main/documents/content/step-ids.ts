// An edit finds its stored step by the id. Old files have steps without one, and files merged by hand two steps with the
// same; these get an id that view and merge both arrive at, so that a save keeps each step's own picture and fields.

import { type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { textOr, textOrNull } from '../../../shared/plain.ts';
import { asUuid } from '../../packages/ids.ts';

/** In the order of the steps. */
export function stepIdsOf(manifest: StoredManifest): string[] {
  const taken = new Set<string>();
  return stepsOf(manifest).map((step, position) => {
    const own = textOrNull(step.id);
    const isFree = own !== null && !taken.has(own);
    const id = isFree ? own : asUuid(`${textOr(manifest.id)}:${position}:${textOr(step.instruction)}`);
    taken.add(id);
    return id;
  });
}
