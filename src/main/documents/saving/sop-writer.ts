// Every package that this room writes goes through here: over a known file, or under a name that is free.

import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { pathExists } from '../../kit/files.ts';
import { deriveStem, nextFreeStem, stemOfPackage } from '../../packages/ids.ts';
import type { Expected } from '../../packages/package-writer.ts';
import type { Sealed } from '../../packages/seal-package.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import type { SealInto } from '../in-review.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import type { WorkingManifest } from '../working/working-manifest.ts';

export type SopWriter = ReturnType<typeof createSopWriter>;

/** The manifest is sealed from memory, so a seal that fails leaves the working folder as it was. */
type Source = WorkingManifest & { wd: string };

export type SealedSop = Sealed & { pkg: string };

export function createSopWriter({ packages, frameRoots, userDataDir, log, files }: DocumentsSurroundings) {
  /** `context` names the caller in the log. */
  async function sealDocumentPackage(
    { wd, slug, doc }: Source,
    pkg: string,
    { context, ...placing }: { context: string; expect: Expected; createFolder?: boolean },
  ): Promise<SealedSop> {
    const pictures = { allowedRoots: frameRoots(), imagesOnly: [userDataDir] };
    const { signature, dropped } = await packages.sealPackage(wd, slug, pkg, {
      ...placing,
      ...pictures,
      manifest: doc,
    });
    if (dropped.length > 0) {
      const list = dropped.map((one) => `${one.reason}: ${one.path}`).join(' | ');
      log(`seal(${context}): blanked ${dropped.length} frame reference(s) — ${list}`);
    }
    return { pkg, signature, dropped };
  }

  /** Named after its title. Whoever takes the name first keeps it; this one moves on to the next. */
  async function sealUnderFreeName(
    source: Source,
    folder: string,
    options: { context: string; createFolder?: boolean },
  ): Promise<SealedSop> {
    const fileOf = (stem: string) => path.join(folder, stem + OSTREL_EXT);
    const isTaken = (stem: string) => pathExists(fileOf(stem), files);
    for (;;) {
      const stem = await nextFreeStem(deriveStem(source.doc.title), isTaken);
      try {
        return await sealDocumentPackage(source, fileOf(stem), { ...options, expect: 'absent' });
      } catch (error) {
        if (errorCode(error) !== 'EEXIST' || !(await isTaken(stem))) throw error;
      }
    }
  }

  /** For Review, which chooses the name and adds to the manifest. */
  const sealerOf =
    (wd: string, context: string): SealInto =>
    (dest, doc) =>
      sealDocumentPackage({ wd, slug: stemOfPackage(dest), doc }, dest, { context, expect: 'absent' });

  return { sealDocumentPackage, sealUnderFreeName, sealerOf };
}
