// An edit finds its stored step by the id. Old files have steps without one; these get an id that view and merge
// both arrive at, so that the first save keeps what the page does not know of them.

import type { StoredManifest, StoredStep } from '../../../shared/manifest.ts';
import { textOr, textOrNull } from '../../../shared/plain.ts';
import { asUuid } from '../../packages/ids.ts';

export function stepIdOf(manifest: StoredManifest, step: StoredStep, position: number): string {
  return textOrNull(step.id) ?? asUuid(`${textOr(manifest.id)}:${position}:${textOr(step.instruction)}`);
}
