// Turns a working folder into a package. A picture that is missing, or lies where pictures may not come from,
// never fails the seal: its reference is blanked and reported. The working folder is left as it is.

import type { Stats } from 'node:fs';
import path from 'node:path';
import type { StoredManifest } from '../../shared/manifest.ts';
import { type Files, pathExists } from '../kit/files.ts';
import { isNetworkPath } from '../kit/network-guard.ts';
import { confinedRealFileUnderRoots, isOtherThanImageUnder } from '../kit/path-confine.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import { step } from '../kit/step-timing.ts';
import { withoutData } from '../pictures/picture-data.ts';
import type { StatSignature } from '../storage/cloud/package-integrity.ts';
import { EDITED_UNAVAILABLE, rewriteFramePaths, safeFrameBase } from './frame-paths.ts';
import type { ShadowCheck } from './manifest-schema.ts';
import { assertWritableEntries, FRAMES_DIR, MANIFEST_NAME } from './package-limits.ts';
import { manifestText, parseManifest } from './package-reader.ts';
import type { Expected, PackageWriter } from './package-writer.ts';
import type { PackedPictures } from './packed-pictures.ts';
import type { ZipEntry } from './zip/zip-format.ts';
import { carryEntry, packEntry, planZip } from './zip/zip-writer.ts';

export interface SealOptions {
  expect: Expected;
  /** The folders that pictures may come from. */
  allowedRoots: readonly string[];
  /** Folders that give out nothing but pictures, because secrets lie there too. */
  imagesOnly?: readonly string[];
  /** Sealed in place of the folder's working manifest. */
  manifest?: StoredManifest;
  /** Only for a new SOP: a folder that was renamed or deleted meanwhile must not come back. */
  createFolder?: boolean;
  /** Is shown the manifest as it is stored, and what has become of each picture reference. */
  onPacked?(manifestText: string, taken: TakenPicture[]): void;
}

export interface TakenPicture {
  reference: string;
  as: { file: string; name: string } | DroppedFrame['reason'];
}

export interface DroppedFrame {
  /** The reference as it stood. */
  path: string;
  reason: 'missing' | 'unconfined';
}

export interface Sealed {
  signature: StatSignature;
  dropped: DroppedFrame[];
}

interface Deps {
  writer: PackageWriter;
  packedPictures: PackedPictures;
  shadowCheck: ShadowCheck;
  files: Files;
}

interface Picture {
  file: string;
  stats: Stats;
  name: string;
  /** Where the package that is being replaced already holds it. */
  packed?: ZipEntry;
}

type Located = Omit<Picture, 'name'> | DroppedFrame['reason'];

/** One of the four file threads stays free for everybody else. */
const AT_ONCE = 3;

export function createSealer({ writer, packedPictures, shadowCheck, files }: Deps) {
  /** One of the folder's own pictures that is as it was. It will not be read, so it needs no guarding. */
  async function unchangedPicture(file: string, workingDir: string, expected: Expected): Promise<Located | null> {
    if (expected === 'absent' || path.dirname(file) !== path.resolve(workingDir, FRAMES_DIR)) return null;
    const stats = await files.lstat(file).catch(() => null);
    const packed = stats && packedPictures.find(workingDir, expected, file, stats);
    return packed ? { file, stats, packed } : null;
  }

  async function locate(reference: string, workingDir: string, options: SealOptions): Promise<Located> {
    const { expect, allowedRoots, imagesOnly = [] } = options;
    const wanted = path.resolve(workingDir, reference);
    const unchanged = await unchangedPicture(wanted, workingDir, expect);
    if (unchanged) return unchanged;

    const found = confinedRealFileUnderRoots(wanted, allowedRoots);
    if (!found.ok) return isNetworkPath(wanted) || (await pathExists(wanted, files)) ? 'unconfined' : 'missing';
    if (isOtherThanImageUnder(found.safePath, imagesOnly, path.join(workingDir, FRAMES_DIR))) return 'unconfined';
    return { file: found.safePath, stats: await files.stat(found.safePath) };
  }

  /** Turns the manifest's references into entry names. */
  async function takePictures(manifest: StoredManifest, workingDir: string, options: SealOptions) {
    if (manifest.frames_dir) manifest.frames_dir = '';
    const references = new Set<string>();
    rewriteFramePaths(manifest, (reference) => void references.add(reference));
    const located = await sideBySide([...references], AT_ONCE, async (reference) => ({
      reference,
      found: await locate(reference, workingDir, options),
    }));

    const pictures = new Map<string, Picture>();
    const names = new Map<string, string>();
    const dropped: DroppedFrame[] = [];
    const freeName = entryNamer();
    for (const { reference, found } of located) {
      if (typeof found === 'string') {
        dropped.push({ path: reference, reason: found });
        continue;
      }
      const picture = pictures.get(found.file) ?? { ...found, name: freeName(path.basename(found.file)) };
      pictures.set(found.file, picture);
      names.set(reference, picture.name);
    }
    rewriteFramePaths(
      manifest,
      (from, field) => names.get(from) ?? (field === 'edited_path' ? EDITED_UNAVAILABLE : ''),
    );
    // The marker of a picture that was lost long ago is no news.
    const marker = path.resolve(workingDir, EDITED_UNAVAILABLE);
    return {
      pictures: [...pictures.values()],
      taken: located.map(({ reference, found }) => ({
        reference,
        as: typeof found === 'string' ? found : { file: found.file, name: names.get(reference) ?? '' },
      })),
      dropped: dropped.filter((frame) => path.resolve(workingDir, frame.path) !== marker),
    };
  }

  async function packPicture({ file, name, packed }: Picture) {
    return packed ? carryEntry(packed, name) : packEntry(name, withoutData(await files.readFile(file)));
  }

  return async function sealPackage(
    workingDir: string,
    stem: string,
    destination: string,
    options: SealOptions,
  ): Promise<Sealed> {
    const startedAt = Date.now();
    const manifest = options.manifest
      ? structuredClone(options.manifest)
      : parseManifest(await files.readFile(path.join(workingDir, `${stem}.json`)));
    const { pictures, dropped, taken } = await takePictures(manifest, workingDir, options);
    const text = Buffer.from(manifestText({ ...manifest, ...writer.placeOf(destination) }));

    const sizes = pictures.map(({ name, stats }) => ({ name, size: stats.size }));
    assertWritableEntries(sizes, text);
    shadowCheck(manifest, 'seal', [...pictures.map(({ name }) => name), MANIFEST_NAME]);

    const plan = await step('pack', async () => {
      const packed = await sideBySide(pictures, AT_ONCE, packPicture);
      return planZip([...packed, await packEntry(MANIFEST_NAME, text)]);
    });
    options.onPacked?.(String(text), taken);
    if (options.createFolder) await files.mkdir(path.dirname(destination), { recursive: true });
    const signature = await writer.writePackage(destination, options.expect, plan);

    const written = pictures.flatMap((picture, index) => {
      const entry = plan.entries[index];
      return entry ? [{ ...picture, entry }] : [];
    });
    packedPictures.remember(workingDir, signature, written, startedAt);
    return { signature, dropped };
  };
}

/** Gives out entry names that differ even on a disk that ignores case and the way accents are spelled. */
function entryNamer(): (fileName: string) => string {
  const used = new Set<string>();
  return (fileName) => {
    const base = safeFrameBase(fileName);
    for (let count = 0; ; count++) {
      const name = count === 0 ? base : safeFrameBase(`${count}_${base}`);
      const key = name.normalize().toLowerCase();
      if (used.has(key)) continue;
      used.add(key);
      return `${FRAMES_DIR}/${name}`;
    }
  };
}
