/*
 * Builds a library on a temporary folder with a fake gate and clock, and gives tests the handles
 * to fill and question it. Tests write packages into the folder, then ask through the gate or call
 * the library directly. Both logs share one list, and manifest reads are recorded on their way to
 * the real reader.
 */
import path from 'node:path';
import { createLibrary, type LibraryOptions } from '../../src/main/library/library.ts';
import { createPackages } from '../../src/main/packages/packages.ts';
import { allDocs } from '../../src/shared/listing.ts';
import { hastyClock } from './fake-clock.ts';
import { fakeGate } from './fake-gate.ts';
import { type SopDraft, writeSop } from './sop-package.ts';
import { tempFolder } from './temp-folder.ts';

/** The library room on a real, temporary folder. */
export function openLibrary(options: Partial<LibraryOptions> = {}) {
  const root = tempFolder();
  const { guardedHandle, ask } = fakeGate();
  const { readManifest, stampManifest } = createPackages({ libraryRoot: () => options.root?.() ?? root });
  const lines: string[] = [];
  const manifestsRead: string[] = [];
  const library = createLibrary({
    guardedHandle,
    packages: {
      readManifest(file) {
        manifestsRead.push(path.relative(root, file));
        return readManifest(file);
      },
      stampManifest,
    },
    root: () => root,
    isDefaultRoot: () => false,
    userDataDir: tempFolder(),
    log: (line) => lines.push(line),
    startupLog: (line) => lines.push(line),
    // Wrapped in a function because fileOf is declared further down and itself needs the library;
    // naming it directly here would throw.
    resolvePackage: (token) => fileOf(token),
    underLineageLock: (_lineageId, work) => work(),
    clock: hastyClock(),
    ...options,
  });
  // Searches for a copy only when the index has no path for the token.
  const fileOf = async (token: string): Promise<string | null> =>
    library.index.pathOf(token) ?? library.findCopyPath(token);
  const at = (name: string) => path.join(root, name);

  return {
    root,
    library,
    ask,
    lines,
    manifestsRead,
    at,
    fileOf,
    put: (name: string, draft?: SopDraft) => writeSop(at(`${name}.ostrel`), draft),
    /** As the program writes it: with a sign of where it lies. */
    stamp: (name: string) => stampManifest(at(`${name}.ostrel`), () => ({})),
    /** The listed SOP rows, each under its folder and stem. */
    async rows() {
      // A file Vat.ostrel in the folder Cellar gets the key Cellar/Vat, with the platform's
      // separator.
      const listed = allDocs((await ask('library-list')).tree);
      return Object.fromEntries(listed.map((row) => [path.join(row.folder, path.parse(row.filename).name), row]));
    },
  };
}
