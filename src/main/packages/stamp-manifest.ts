// Changes fields of a package's manifest in place, and advances its revision so that an open working copy
// can tell. The pictures are carried over untouched. Callers hold the SOP's lineage lock.

import { errorCode } from '../../shared/errors.ts';
import type { StoredManifest } from '../../shared/manifest.ts';
import { integerOrNull } from '../../shared/plain.ts';
import type { ShadowCheck } from './manifest-schema.ts';
import { assertWritableEntries, MANIFEST_NAME } from './package-limits.ts';
import { manifestText, type PackageReader, type SeenPackage } from './package-reader.ts';
import type { Expected, PackageWriter } from './package-writer.ts';
import { carryEntry, packEntry, planZip } from './zip/zip-writer.ts';

/**
 * Gives the fields to lay over the manifest (`undefined` removes one), or nothing to leave the file alone.
 * It is asked again, with the new manifest, when somebody else's file arrives before ours is in place.
 */
export type Mutate = (manifest: StoredManifest) => StoredManifest | null | undefined;

const TRIES = 3;

export function createStamper(deps: { reader: PackageReader; writer: PackageWriter; shadowCheck: ShadowCheck }) {
  const { reader, writer, shadowCheck } = deps;

  /**
   * One write: the package that was seen, with the fields laid over its manifest, becomes the target. With `verify` it
   * is read back before it gets its name.
   */
  async function stampInto(
    target: string,
    seen: SeenPackage,
    fields: StoredManifest,
    expect: Expected,
    { verify }: { verify?: true } = {},
  ) {
    const { manifest, others } = seen;
    const stamped = { ...manifest, ...fields, ...writer.placeOf(target) };
    // With its place alone, an SOP has not changed for whoever writes on it.
    if (Object.keys(fields).length > 0)
      stamped.manifest_rev = Math.max(integerOrNull(stamped.manifest_rev) ?? 0, 0) + 1;
    const text = Buffer.from(manifestText(stamped));
    shadowCheck(stamped, 'stamp', [...others.map(({ name }) => name), MANIFEST_NAME]);
    assertWritableEntries(others, text);

    const entries = [...others.map((entry) => carryEntry(entry)), await packEntry(MANIFEST_NAME, text)];
    const of = 'steps' in fields ? null : seen;
    return writer.writePackage(target, expect, planZip(entries), { from: seen, of, verify });
  }

  async function stampOnce(file: string, mutate: Mutate): Promise<boolean> {
    const seen = await reader.seePackage(file);
    const fields = mutate(seen.manifest);
    if (fields) await stampInto(file, seen, fields, seen.signature);
    return Boolean(fields);
  }

  /** True when the package was rewritten. */
  async function stampManifest(file: string, mutate: Mutate): Promise<boolean> {
    for (let tries = 1; ; tries++) {
      try {
        return await stampOnce(file, mutate);
      } catch (error) {
        if (errorCode(error) !== 'EPKGCHANGED' || tries === TRIES) throw error;
      }
    }
  }

  return { stampManifest, stampInto };
}
