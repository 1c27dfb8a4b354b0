// A kept copy is the side of a save collision that was set beside the other. Its manifest carries a marker.

import type { KeptCopyMarker, Manifest } from '../../shared/manifest.ts';
import { isRecord, textOr, type Untested } from '../../shared/plain.ts';
import { docIdOrNull } from './ids.ts';

const MAX_NAME = 40;

/** A person's or computer's name, fit to be shown on other computers. */
export function computerLabel(name: unknown): string | null {
  const plain = textOr(name)
    .replace(/\.local$/i, '')
    .replace(/[^\p{L}\p{M}\p{N} ._-]/gu, '')
    .replace(/ +/g, ' ')
    .trim();
  return [...plain].slice(0, MAX_NAME).join('').trim() || null;
}

export function keptCopyMarker({ of, from, nowIso }: { of: unknown; from: unknown; nowIso: string }): KeptCopyMarker {
  return { of: docIdOrNull(of), from: computerLabel(from), at: nowIso };
}

export const isMarked = (manifest: Untested<Manifest>): boolean => isRecord(manifest.kept_copy);

/** What a listing row says of the marker; nothing for an ordinary SOP. */
export function keptCopyFields(manifest: Untested<Manifest>): { kept_copy?: true; kept_from?: string | null } {
  return isRecord(manifest.kept_copy) ? { kept_copy: true, kept_from: computerLabel(manifest.kept_copy.from) } : {};
}

export const keptCopyLabel = (from: string | null | undefined): string => (from ? `Copy from ${from}` : 'Copy');
