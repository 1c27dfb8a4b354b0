// From the token that a page sends (an id, a file stem, a copy token or a loose-open token) to a package file.

import { SOP_ENDING } from '../../shared/file-endings.ts';
import { isLibraryCopyToken } from '../../shared/listing.ts';
import { failure } from '../../shared/reply.ts';
import type { LoadFailure } from '../../shared/requests/documents.ts';
import { pathExists } from '../kit/files.ts';
import { docIdOrNull, isValidDocId } from '../packages/ids.ts';
import { vetLoosePath } from '../shell/opening/file-association.ts';
import { detectPackageState } from '../storage/cloud/sync-state.ts';
import type { Downloads } from './loading/downloads.ts';
import { NOT_FOUND } from './sentences.ts';
import type { DocumentsSurroundings } from './surroundings.ts';

export type Resolution = ReturnType<typeof createResolution>;

interface ResolveOptions {
  /** Download the file of an id that fell out of the index when its bytes went back to the cloud. */
  hydrate?: boolean;
  signal?: AbortSignal;
  /** See `hydratePathIfPlaceholder`. */
  shownAs?: string;
}

const NOT_DOWNLOADED: LoadFailure = Object.freeze({
  ok: false,
  syncing: true,
  retryable: true,
  reason: 'not-downloaded',
  error: 'Still downloading from your cloud. Try again in a moment.',
});

function vetted(loosePath: string): string | null {
  const found = vetLoosePath(loosePath, SOP_ENDING);
  return found.ok ? found.safePath : null;
}

export function createResolution(around: DocumentsSurroundings, downloads: Downloads) {
  const { library, packages, review, looseOpenPath, send, files } = around;
  const { index } = library;

  const ifThere = async (file: string | null) => (file !== null && (await pathExists(file, files)) ? file : null);
  const indexedFile = (id: string) => ifThere(index.pathOf(id));
  const lastKnownFile = (id: string) => ifThere(index.lastKnownPathOf(id));

  async function afterDownload(id: string, shown: Omit<ResolveOptions, 'hydrate'>): Promise<string | null> {
    const file = index.pathOf(id) === null ? await lastKnownFile(id) : null;
    if (file === null) return null;
    const download = await downloads.hydratePathIfPlaceholder(file, shown);
    if (!download.ok || !download.hydrated) return null;
    await index.refresh();
    const found = await indexedFile(id);
    if (found !== null) send('document-hydrated', { slug: id, silent: true });
    return found;
  }

  async function byId(id: string, { hydrate, ...shown }: ResolveOptions): Promise<string | null> {
    const found = (await index.whenBuilt(() => indexedFile(id))) ?? (hydrate ? await afterDownload(id, shown) : null);
    if (found !== null) return found;
    // A file that was there a moment ago has most likely been moved. Only unknown ids must not cost a walk each.
    const wasListed = index.pathOf(id) !== null;
    const isFresh = wasListed ? index.refresh().then(() => true) : index.refreshAfterMiss();
    return (await isFresh) ? indexedFile(id) : null;
  }

  async function resolveExistingPackage(token: string, options: ResolveOptions = {}): Promise<string | null> {
    const loose = looseOpenPath(token);
    if (loose !== null) return vetted(loose);
    if (isLibraryCopyToken(token)) return library.findCopyPath(token);
    return (isValidDocId(token) ? await byId(token, options) : null) ?? library.findPackagePath(token);
  }

  /** For writers, who act on "it is gone": they do not take that from an index that may be two seconds old. */
  async function resolveForWriting(token: string): Promise<string | null> {
    const found = await resolveExistingPackage(token);
    if (found !== null || !isValidDocId(token)) return found;
    await index.refresh();
    return indexedFile(token);
  }

  /** Review is asked first, for an id that the index lacks costs a walk through the whole library. */
  const orInReview =
    (resolve: (token: string, options?: ResolveOptions) => Promise<string | null>) =>
    async (token: string, options?: ResolveOptions): Promise<string | null> =>
      (await review().find(token))?.file ?? resolve(token, options);
  const resolveEditable = orInReview(resolveExistingPackage);

  async function missingDocumentReply(token: string): Promise<LoadFailure> {
    const file = await lastKnownFile(token);
    return file !== null && (await detectPackageState(file)).syncing ? NOT_DOWNLOADED : failure(NOT_FOUND, 'not-found');
  }

  /** Null for a loose open, and whenever it cannot be told. */
  async function lineageOf(token: string): Promise<string | null> {
    try {
      const pkg = isLooseOpen(token) ? null : await resolveEditable(token);
      return pkg === null ? null : docIdOrNull((await packages.readManifest(pkg))?.lineage_id);
    } catch {
      return null;
    }
  }

  const isLooseOpen = (token: string): boolean => looseOpenPath(token) !== null;

  return {
    resolveExistingPackage,
    resolveForWriting,
    missingDocumentReply,
    lastKnownFile,
    lineageOf,
    isLooseOpen,
    // These two also find held items and proposals.
    resolveEditable,
    resolveForSaving: orInReview(resolveForWriting),
  };
}
