// An edit finds its stored step by the id. Old files have steps without one; these get an id that view and merge
// both arrive at, so that the first save keeps what the page does not know of them.

import { createHash } from 'node:crypto';
import type { StoredManifest, StoredStep } from '../../../shared/manifest.ts';
import { textOr, textOrNull } from '../../../shared/plain.ts';

export function stepIdOf(manifest: StoredManifest, step: StoredStep, position: number): string {
  return textOrNull(step.id) ?? asUuid(`${textOr(manifest.id)}:${position}:${textOr(step.instruction)}`);
}

function asUuid(seed: string): string {
  const hex = createHash('sha256').update(seed).digest('hex');
  return hex.replace(/^(.{8})(.{4})(.{3})(.{3})(.{12}).*/, '$1-$2-4$3-8$4-$5');
}
