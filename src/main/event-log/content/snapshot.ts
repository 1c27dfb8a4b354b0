// A manifest whose picture references name blobs in place of the entries of its package.

import { framesOf, type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { type PlainRecord, textOr } from '../../../shared/plain.ts';
import { FRAME_PATH_FIELDS, STEP_PATH_FIELDS } from '../../packages/frame-paths.ts';

export const blobRef = (sha: string): string => `blob:${sha}`;

export const parseBlobRef = (text: unknown): string | null => /^blob:([0-9a-f]{64})$/.exec(textOr(text))?.[1] ?? null;

const lastPart = (name: string) => name.split(/[\\/]/).at(-1);

function referencesIn(manifest: StoredManifest) {
  const within = (holders: PlainRecord[], fields: readonly string[]) =>
    holders.flatMap((holder) => fields.map((field) => ({ holder, field, reference: textOr(holder[field]) })));
  const all = [...within(framesOf(manifest), FRAME_PATH_FIELDS), ...within(stepsOf(manifest), STEP_PATH_FIELDS)];
  return all.filter(({ reference }) => reference !== '');
}

/** A reference that names no entry is looked up by its last part, and else becomes null. */
export function snapshotOf(manifest: StoredManifest, blobOfEntry: ReadonlyMap<string, string>) {
  const { frames_dir: _, ...snapshot } = structuredClone(manifest);
  const byLastPart = new Map([...blobOfEntry].reverse().map(([name, sha]) => [lastPart(name), sha]));
  for (const { holder, field, reference } of referencesIn(snapshot)) {
    const sha = blobOfEntry.get(reference) ?? byLastPart.get(lastPart(reference));
    holder[field] = sha ? blobRef(sha) : null;
  }
  return snapshot;
}

export const blobsNamedBy = (snapshot: StoredManifest): string[] => [
  ...new Set(referencesIn(snapshot).flatMap(({ reference }) => parseBlobRef(reference) ?? [])),
];
