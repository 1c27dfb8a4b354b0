// The SOP package file: a ZIP archive of a manifest and its pictures. An SOP is never edited inside it:
// it is opened into a working folder, and sealed from there. The program makes one of these.

import { type Clock, systemClock } from '../../shared/clock.ts';
import { diskFiles, type Files } from '../kit/files.ts';
import type { LogLine } from '../kit/log-file.ts';
import { createFolderSwaps } from './folder-swaps.ts';
import { createShadowCheck } from './manifest-schema.ts';
import { createOpener } from './open-package.ts';
import { createPackageReader } from './package-reader.ts';
import { createPackageWriter, type WrittenPackage } from './package-writer.ts';
import { createPackedPictures } from './packed-pictures.ts';
import { sweepRewriteTmp } from './rewrite-tmp.ts';
import { createSealer } from './seal-package.ts';
import { createStamper } from './stamp-manifest.ts';

export interface PackagesOptions {
  /** Whose hidden folder takes the temporaries. Without one they lie beside their packages. */
  libraryRoot?: () => string | null;
  /** Hears what the schema check finds in a manifest that is being written. */
  schemaLog?: LogLine;
  files?: Files;
  clock?: Clock;
}

export type Packages = ReturnType<typeof createPackages>;

export function createPackages(options: PackagesOptions = {}) {
  const { libraryRoot = () => null, schemaLog = () => {}, files = diskFiles, clock = systemClock } = options;
  const reader = createPackageReader({ files, clock });
  const writer = createPackageWriter({ reader, libraryRoot, files, clock });
  const packedPictures = createPackedPictures();
  const swaps = createFolderSwaps();
  const shadowCheck = createShadowCheck(schemaLog);

  const writing = (by: typeof writer) => ({
    ...createStamper({ reader, writer: by, shadowCheck }),
    replacePackage: by.replacePackage,
  });

  return {
    readManifest: reader.readManifest,
    openPackage: createOpener({ reader, packedPictures, swaps, files, clock }),
    swapOver: swaps.swapOver,
    sealPackage: createSealer({ writer, packedPictures, shadowCheck, files }),
    withPackage: reader.withPackage,
    seePackage: reader.seePackage,
    ...writing(writer),
    /** The same ways to write, for one who notes each package right before it gets its name. */
    noting: (willWrite: (written: WrittenPackage) => unknown) =>
      writing(createPackageWriter({ reader, libraryRoot, files, clock, willWrite })),
    sweepRewriteTmp: (root: string) => sweepRewriteTmp(root, clock.now()),
  };
}
