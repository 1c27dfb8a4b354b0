// The package that an export reads, unpacked into a folder of its own: never into one that an editor saves from.

import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { errorCode } from '../../shared/errors.ts';
import type { StoredManifest } from '../../shared/manifest.ts';
import { textOr } from '../../shared/plain.ts';
import { type Failure, failure, type Reply } from '../../shared/reply.ts';
import { stripSurrogates } from '../documents/content/view.ts';
import type { Documents } from '../documents/documents.ts';
import { NOT_FOUND, sentenceFor } from '../documents/sentences.ts';
import { EXPORT_DIR } from '../documents/working/working-area.ts';
import type { Files } from '../kit/files.ts';
import { isValidSlug } from '../kit/safe-names.ts';
import type { Library } from '../library/library.ts';
import { deriveStem, stemOfPackage } from '../packages/ids.ts';
import type { Packages } from '../packages/packages.ts';
import { removeFolder } from '../packages/working-folder.ts';
import type { Versions } from '../versions/versions.ts';

export interface ExportSource {
  /**
   * Read from the copy that was unpacked into `wd`, so `doc` and the pictures beside it belong
   * together. Both are good only while the `work` given to `withExportSource` is running.
   */
  doc: StoredManifest;
  /** Where its pictures lie. */
  wd: string;
  /** Of the file name to propose. */
  nameStem: string;
}

export interface SourceDeps {
  /** A draft that waits in Review is exported like any SOP, by whoever may read it there. */
  documents: Pick<Documents, 'resolveEditable' | 'hydratePathIfPlaceholder'>;
  library: { index: Pick<Library['index'], 'currentIdForStaleToken'> };
  packages: Pick<Packages, 'readManifest' | 'openPackage'>;
  versions: Pick<Versions, 'locateVersion'>;
  workingDir: string;
  files: Files;
}

type Located = Reply<{ file: string; nameStem: string }>;

/**
 * One frozen reply serves two refusals, an id that names no version and one that names no prior
 * version. No caller can alter it for the next.
 */
const NOT_EXPORTABLE = Object.freeze(failure('That version can’t be exported.'));

export function createExportSources({ documents, library, packages, versions, workingDir, files }: SourceDeps) {
  // Finds the package of an earlier version, without unpacking it. `tip` is the current version's
  // manifest, against which the one found is checked.
  async function locateEarlier(
    token: string,
    tipPath: string,
    tip: StoredManifest,
    versionId: string,
  ): Promise<Located> {
    const located = await versions.locateVersion(token, versionId);
    if (!located.ok) return located.code === 'no-such-version' ? NOT_EXPORTABLE : located;
    if (!located.isPriorVersion) return NOT_EXPORTABLE;
    const file = located.pkg;
    // A manifest that cannot be read becomes null, whose missing id then fails the comparison
    // below, so both cases end in the same refusal.
    const found = await packages.readManifest(file).catch(() => null);
    // The file itself must say that it is the version asked for and of the same lineage. Without
    // this, a misplaced package could go out under this document's name.
    if (found?.id !== versionId || found.lineage_id !== tip.lineage_id)
      return failure('That version could not be read safely.');
    // Keeps digits and dots alone, since the result goes into a file name: "v1.0 beta" gives
    // "1.0", and a version without either gives "prior".
    const version = stripSurrogates(found.version).replace(/[^\d.]/g, '') || 'prior';
    return { ok: true, file, nameStem: `${stemOfPackage(tipPath)}_v${version}` };
  }

  async function locate(asked: string, versionId: unknown, signal: AbortSignal): Promise<Located> {
    // A pop-out keeps its id while new versions are made.
    const token = library.index.currentIdForStaleToken(asked) ?? asked;
    const file = await documents.resolveEditable(token, { hydrate: true, signal });
    if (file === null) return failure(NOT_FOUND);
    const download = await documents.hydratePathIfPlaceholder(file, { signal });
    if (!download.ok) return failure(download.cancelled ? NOT_FOUND : download.error);
    const tip = await packages.readManifest(file);
    if (!tip) return failure('Document has no manifest.');
    // The tip's own id, and anything that is no valid slug, such as undefined or 'a/b', falls
    // through to the current version.
    if (isValidSlug(versionId) && versionId !== tip.id) return locateEarlier(token, file, tip, versionId);
    const title = textOr(tip.title).trim();
    return { ok: true, file, nameStem: title ? deriveStem(title) : stemOfPackage(file) };
  }

  async function unpack(
    token: string,
    versionId: unknown,
    signal: AbortSignal,
    wd: string,
  ): Promise<Reply<ExportSource>> {
    // `work` is not called in here, so only errors of finding and opening get the sentence for
    // 'open'. What `work` throws reaches the caller of `withExportSource` unchanged.
    try {
      const found = await locate(token, versionId, signal);
      if (!found.ok) return found;
      const { doc } = await packages.openPackage(found.file, wd);
      return { ok: true, doc, wd, nameStem: found.nameStem };
    } catch (error) {
      return failure(sentenceFor(error, 'open'), errorCode(error));
    }
  }

  /** The folder lives as long as `work`. Without a version's id, the current version is meant. */
  return async function withExportSource<Result>(
    token: string,
    versionId: unknown,
    signal: AbortSignal,
    work: (source: ExportSource) => Promise<Result>,
  ): Promise<Result | Failure> {
    // A fresh name for each call lets exports of the same document overlap. It is made before
    // `unpack`, so that a folder left half filled by a failure can be removed too.
    const wd = path.join(workingDir, EXPORT_DIR, randomUUID());
    try {
      const source = await unpack(token, versionId, signal, wd);
      // The `await` matters: if the bare promise were returned, `finally` would remove the folder
      // while `work` still reads from it.
      return source.ok ? await work(source) : source;
    } finally {
      await removeFolder(wd, files);
    }
  };
}
