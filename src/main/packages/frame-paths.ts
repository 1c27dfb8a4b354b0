// The picture references of a manifest, and the names that pictures get inside a package.

import path from 'node:path';
import { framesOf, type StoredManifest, stepsOf } from '../../shared/manifest.ts';
import { type PlainRecord, textOrNull } from '../../shared/plain.ts';
import { FRAMES_DIR, isFrameEntry } from './package-limits.ts';

/** Stands for an edited picture that had vanished: the step must not fall back to its unedited one. */
export const EDITED_UNAVAILABLE = `${FRAMES_DIR}/edited-unavailable`;

export const FRAME_PATH_FIELDS = ['original_path', 'display_path'] as const;
export const STEP_PATH_FIELDS = ['frame_path', 'annotated_path', 'edited_path'] as const;

const NAME = Object.freeze({ longest: 200, longestEnding: 20 });

/** Shows `visit` every picture reference that is not empty, and stores the texts that it gives back. */
export function rewriteFramePaths(
  manifest: StoredManifest,
  visit: (reference: string, field: string) => string | undefined,
): void {
  function rewrite(holder: PlainRecord, fields: readonly string[]): void {
    for (const field of fields) {
      const reference = textOrNull(holder[field]);
      if (reference !== null) holder[field] = visit(reference, field) ?? reference;
    }
  }
  for (const frame of framesOf(manifest)) rewrite(frame, FRAME_PATH_FIELDS);
  for (const step of stepsOf(manifest)) rewrite(step, STEP_PATH_FIELDS);
  rewrite(manifest, ['frames_dir']);
}

/** A file name made fit to follow "frames/". */
export function safeFrameBase(fileName: string): string {
  if (isFrameEntry(`${FRAMES_DIR}/${fileName}`)) return fileName;
  const plain = fileName.replace(/[:~/\\\p{Cc}]/gu, '_').replace(/^\.+/, '');
  const { name, ext } = path.posix.parse(plain);
  const ending = ext.slice(0, NAME.longestEnding);
  return (name.slice(0, NAME.longest - ending.length) || 'frame') + ending;
}

/**
 * Where an entry name or picture reference lies below a working folder, or null when it may not lie there:
 * outside, hidden, taken for the working manifest, or meaning something else on Windows.
 */
export function safeRelativePath(name: string): string | null {
  if (/^\/|[\\:\p{Cc}]/u.test(name)) return null;
  const segments = path.posix.normalize(name).split('/').filter(Boolean);
  const unfit = segments.some((segment) => segment.startsWith('.')) || /\.json$/i.test(segments[0] ?? '');
  return unfit ? null : path.join(...segments);
}
