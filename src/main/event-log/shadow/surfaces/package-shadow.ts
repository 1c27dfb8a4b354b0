// Has the engine read, open and seal the same packages as the program. The program never holds a package's bytes
// whole, so they are read afterwards, beside the caller's work, and only while the file is still the same.

import fs from 'node:fs/promises';
import path from 'node:path';
import { EDITED_UNAVAILABLE, safeRelativePath } from '../../../packages/frame-paths.ts';
import { manifestText } from '../../../packages/package-reader.ts';
import type { Packages } from '../../../packages/packages.ts';
import type { TakenPicture } from '../../../packages/seal-package.ts';
import { type StatSignature, signatureChanged, statSignature } from '../../../storage/cloud/package-integrity.ts';
import { PLATFORM } from '../projections.ts';
import type { ShadowState } from '../shadow-state.ts';
import { OTHER, packageErrorCategory } from './error-categories.ts';
import { createLane } from './external.ts';

/**
 * The import comparison uses the same limit for its Word files.
 */
export const MAX_SHADOW_BYTES = 64 * 2 ** 20;

const [READ, OPEN, SEAL] = ['package.readManifest', 'package.open', 'package.seal'] as const;

type Rule = typeof READ | typeof OPEN | typeof SEAL;

/**
 * The bytes are read first and the signature taken after, so a change made during the read shows
 * up as well. A failed read and a changed file both give null.
 */
async function bytesAsSeen(file: string, seen: StatSignature): Promise<Buffer | null> {
  const bytes = await fs.readFile(file).catch(() => null);
  return signatureChanged(seen, await statSignature(file)) ? null : bytes;
}

/**
 * A string in "as" is the reason why a picture was dropped, otherwise it names the file that was
 * taken. A file "/w/p.png" gives [reference, "file", "/w/p.png", "p.png"].
 */
function picturesOf(taken: TakenPicture[]) {
  const references = taken.map(({ reference, as }) =>
    typeof as === 'string' ? [reference, 'drop', as, ''] : [reference, 'file', as.file, path.basename(as.file)],
  );
  // References that share a name make one frame. The last file wins, but keeps the place of the
  // first.
  const frames = new Map(taken.flatMap(({ as }) => (typeof as === 'string' ? [] : [[as.name, as.file]])));
  // A dropped reference that ends in the EDITED_UNAVAILABLE path stays among the references and is
  // left out of the losses. Normalizing brings that path to the platform's separators before the
  // ends are compared.
  const lost = taken.filter(
    ({ reference, as }) => typeof as === 'string' && !reference.endsWith(path.normalize(EDITED_UNAVAILABLE)),
  );
  return { references, frames: [...frames], dropped: lost.map(({ reference, as }) => [reference, as]) };
}

export function createPackageShadow(state: ShadowState) {
  const lane = createLane(state, {
    operation: 'packageCompareAsync',
    rules: [READ, OPEN, SEAL],
    burst: 20,
    perMinute: 6,
    spentWord: 'package-budget',
  });

  /** What goes wrong while gathering is a file that has changed or gone, and no fault of the engine's. */
  function offer(
    rule: Rule,
    file: string,
    seen: StatSignature | null,
    args: (bytes: Buffer) => unknown[] | Promise<unknown[]>,
  ): void {
    // Without a signature there is nothing to hold the file against later. A file of exactly 64
    // MiB is still taken.
    if (!seen || seen.size > MAX_SHADOW_BYTES) return;
    async function gather(signature: StatSignature): Promise<unknown[] | null> {
      const gathered = await bytesAsSeen(file, signature).then((bytes) => bytes && args(bytes));
      // Checked a second time, because building the arguments may take a while and read the
      // package again. A change in between discards all that was gathered.
      return signatureChanged(signature, await statSignature(file)) ? null : gathered;
    }
    // Not awaited, so the caller gets its result without waiting for the comparison.
    void lane.compare(rule, () => gather(seen).catch(() => null));
  }

  /** Passes the failure on. */
  const offerFailure =
    (rule: Rule, file: string, seen: StatSignature | null, args: (bytes: Buffer) => unknown[]) => (error: unknown) => {
      const err = packageErrorCategory(error);
      // The category takes the last place, where a success would have its result: ['read', bytes,
      // { err }] against ['read', bytes, text].
      if (err !== OTHER) offer(rule, file, seen, (bytes) => [...args(bytes), { err }]);
      throw error;
    };

  function shadowed(own: Packages): Packages {
    const readManifest: Packages['readManifest'] = async (file) => {
      // Asked before the file is touched, so a call that is not wanted goes straight through
      // without an extra stat.
      if (!lane.wants(READ)) return own.readManifest(file);
      // Taken before the program reads, so that a change during its read makes the signatures
      // differ and no comparison is made on other bytes.
      const seen = await statSignature(file);
      const manifest = await own.readManifest(file).catch(offerFailure(READ, file, seen, (bytes) => ['read', bytes]));
      // Turned into text before the manifest is returned, so what the caller later changes in it
      // does not reach the comparison.
      const text = JSON.stringify(manifest, null, 2);
      offer(READ, file, seen, (bytes) => ['read', bytes, text]);
      return manifest;
    };

    async function unpackedFrom(file: string, folder: string): Promise<[string, Buffer][]> {
      // A name for which safeRelativePath gives nothing is dropped from the list, so only usable
      // names are looked up in the folder.
      const names = (await own.seePackage(file)).others.flatMap(({ name }) => safeRelativePath(name) ?? []);
      const files: [string, Buffer][] = [];
      // The files come from the folder that was unpacked into, after the caller has it back. If
      // one is already gone, the read fails and the comparison is given up.
      for (const name of names) files.push([name, await fs.readFile(path.join(folder, name))]);
      return files;
    }

    const openPackage: Packages['openPackage'] = async (file, workingDir, options) => {
      if (!lane.wants(OPEN)) return own.openPackage(file, workingDir, options);
      // Made absolute once, so that the engine and the later file reads mean the same folder.
      const folder = path.resolve(workingDir);
      const head = (bytes: Buffer) => ['open', bytes, PLATFORM, folder];
      // The arguments are evaluated first, so this signature dates from before the opening and
      // serves only the failure path.
      const onFailure = offerFailure(OPEN, file, await statSignature(file), head);
      const opened = await own.openPackage(file, workingDir, options).catch(onFailure);
      // The text is fixed here, before the caller receives the document and can edit it.
      const text = manifestText(opened.doc);
      // A success is tied to the signature that the opening itself reported, not to the one taken
      // beforehand.
      offer(OPEN, file, opened.signature, async (bytes) => [...head(bytes), [await unpackedFrom(file, folder), text]]);
      return opened;
    };

    const sealPackage: Packages['sealPackage'] = async (workingDir, stem, file, options) => {
      if (!lane.wants(SEAL)) return own.sealPackage(workingDir, stem, file, options);
      // The manifest as it was before sealing is what the engine must start from. Without one in
      // the options it is read from the working folder.
      const given = options.manifest
        ? manifestText(options.manifest)
        : await fs.readFile(path.join(workingDir, `${stem}.json`), 'utf8');
      // Filled by onPacked while the package is being sealed, and spread into the arguments after
      // it. The order of references, stored text, frames and losses is the order in which the
      // engine receives them.
      let made: unknown[] = [];
      function onPacked(stored: string, taken: TakenPicture[]): void {
        const { references, frames, dropped } = picturesOf(taken);
        made = [references, stored, frames, dropped];
      }
      const sealed = await own.sealPackage(workingDir, stem, file, { ...options, onPacked });
      // Only a finished seal is compared. A failure goes to the caller without being offered.
      offer(SEAL, file, sealed.signature, (bytes) => ['seal', given, ...made, bytes]);
      return sealed;
    };

    // The remaining methods are the program's own, and only these three are replaced.
    return { ...own, readManifest, openPackage, sealPackage };
  }

  return { shadowed, drain: lane.drain };
}
