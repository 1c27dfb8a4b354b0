// The first releases kept each SOP as a JSON file at the library's root, with its pictures in a folder beside it.
// Each becomes a package. Only what went into a package is removed: the folder may hold the user's own files too.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { isRecord, listOf, textOr } from '../../../shared/plain.ts';
import { pathExists } from '../../kit/files.ts';
import { isNetworkPath } from '../../kit/network-guard.ts';
import { confinedRealFile, isLexicallyUnder, lstatOrNull } from '../../kit/path-confine.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { rewriteFramePaths } from '../../packages/frame-paths.ts';
import { nextFreeStem } from '../../packages/ids.ts';
import { FRAMES_DIR } from '../../packages/package-limits.ts';
import type { SealOptions } from '../../packages/seal-package.ts';
import { readdirEntries } from '../../storage/cloud/cloud-entries.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { backUp, isDone, type Migration, markDone } from './migration.ts';

export interface LooseMigration extends Migration, Pick<SealOptions, 'allowedRoots' | 'imagesOnly'> {
  /** Relative picture paths start here. */
  appRoot: string;
}

const JSON_ENDING = '.json';
const RENDER_ENDING = /^(_\d{8}_\d{6}(_illustrated)?)?\.html$/;

/** Makes the picture references absolute, in place, and answers them. */
function picturesOf({ store, appRoot }: LooseMigration, manifest: StoredManifest): string[] {
  const pictures = new Set<string>();
  rewriteFramePaths(manifest, (reference, field) => {
    if (field === 'frames_dir') return undefined;
    const places = [appRoot, store.root].map((base) => path.resolve(base, reference));
    const file =
      places.find((place) => !isNetworkPath(place) && lstatOrNull(place)) ?? path.resolve(appRoot, reference);
    pictures.add(file);
    return file;
  });
  return [...pictures];
}

async function backUpAndRemove(job: Migration, file: string): Promise<void> {
  await backUp(job, file);
  await job.store.files.rm(file, { force: true });
}

/** The package that the document already became, or the name for a new one: another SOP may have taken its own. */
async function packageFor({ store }: LooseMigration, slug: string, { created_at }: StoredManifest): Promise<string> {
  const fileOf = (stem: string) => path.join(store.root, stem + OSTREL_EXT);
  const holdsAnother = async (stem: string) =>
    (await pathExists(fileOf(stem), store.files)) &&
    (await store.packages.seePackage(fileOf(stem))).manifest.created_at !== created_at;
  return fileOf(await nextFreeStem(slug, holdsAnother));
}

/** The documents that have become packages. One whose pictures are missing stays, and its package may be deleted since. */
const madeBefore = ({ markerFile }: Migration) =>
  createStateFile(`${markerFile}_for.json`, { read: (stored) => listOf(stored).map((slug) => textOr(slug)) });

/** Answers the pictures that it put into the package. Fails, and removes nothing, while the package lacks any. */
async function migrateOne(
  job: LooseMigration,
  slug: string,
  manifest: StoredManifest,
  names: string[],
): Promise<string[]> {
  const { store, appRoot, allowedRoots, imagesOnly, log } = job;
  const pkg = await packageFor(job, slug, manifest);
  const pictures = picturesOf(job, manifest);
  const existed = await pathExists(pkg, store.files);
  const made = madeBefore(job);
  if (!existed) {
    if (made.get().includes(slug)) return [];
    await store.packages.sealPackage(appRoot, slug, pkg, { manifest, expect: 'absent', allowedRoots, imagesOnly });
    await made.set([...made.get(), slug]);
  }
  const name = path.basename(pkg);
  log(existed ? `${name} already present — completing cleanup only` : `sealed ${name}`);

  const missing = pictures.length - (await store.packages.seePackage(pkg)).others.length;
  if (missing > 0) throw new Error(`${missing} picture(s) are not in its package`);
  const renders = names.filter((name) => name.startsWith(slug) && RENDER_ENDING.test(name.slice(slug.length)));
  for (const name of [...renders, slug + JSON_ENDING]) await backUpAndRemove(job, path.join(store.root, name));
  return existed ? [] : pictures;
}

async function removeSealedPictures(job: LooseMigration, pictures: Set<string>): Promise<void> {
  const folder = path.join(job.store.root, FRAMES_DIR);
  const inFolder = [...pictures].filter((file) => isLexicallyUnder(file, folder) && confinedRealFile(file, folder).ok);
  for (const file of inFolder) await backUpAndRemove(job, file).catch(() => {});
  const emptied = new Set(inFolder.flatMap((file) => [path.dirname(file), folder]));
  for (const one of [...emptied].sort().reverse()) await job.store.files.rmdir(one).catch(() => {});
}

export async function migrateLibraryToPackages(job: LooseMigration) {
  const { store, log } = job;
  const counts = { migrated: 0, failed: 0 };
  if (await isDone(job)) return { ...counts, skipped: 'marker' };
  const entries = await readdirEntries(store.root).catch(() => null);
  if (!entries) return { ...counts, skipped: 'no-output-dir' };
  const names = entries.filter((entry) => entry.isFile()).map(({ name }) => name);

  const sealed = new Set<string>();
  for (const name of names.filter((one) => one.endsWith(JSON_ENDING))) {
    const slug = name.slice(0, -JSON_ENDING.length);
    try {
      const record: unknown = JSON.parse(await store.files.readFile(path.join(store.root, name), 'utf8'));
      if (!isRecord(record) || !Array.isArray(record.steps)) continue;
      for (const picture of await migrateOne(job, slug, record, names)) sealed.add(picture);
      counts.migrated++;
    } catch (error) {
      log(
        `${error instanceof SyntaxError ? `skip malformed ${name}` : `failed migrating ${slug}`}: ${errorMessage(error)}`,
      );
      counts.failed++;
    }
  }
  if (counts.failed === 0) {
    await removeSealedPictures(job, sealed);
    await markDone(job);
  }
  if (counts.migrated + counts.failed === 0) return { ...counts, skipped: 'no-loose-docs' };
  log(`migration complete: migrated=${counts.migrated} failed=${counts.failed}`);
  return counts;
}
