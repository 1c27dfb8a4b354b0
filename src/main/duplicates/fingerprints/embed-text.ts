// The text by which an SOP is compared with others. Pictures, tags and details take no part.

import { type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { finiteOrNull, listOf } from '../../../shared/plain.ts';
import { contentHash } from '../embedding/vector.ts';

const numberOf = (step: StoredStep) => finiteOrNull(step.step_number) ?? 0;

/** Section headers have no number, and so come first. Stored fingerprints rely on this order. */
export function buildEmbedText(doc: StoredManifest): string {
  const steps = stepsOf(doc).sort((a, b) => numberOf(a) - numberOf(b));
  const parts = [doc.title, doc.overview, ...steps.flatMap((step) => [step.instruction, step.notes])];
  return [...parts, ...listOf(doc.warnings)].filter((part) => part && typeof part !== 'object').join('\n');
}

export const fingerprintContentHash = (doc: StoredManifest): string => contentHash(buildEmbedText(doc));
