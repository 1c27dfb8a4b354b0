// Opens an SOP for a page: find its package, download it if need be, unpack it, answer the view.

import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { LoadFailure, LoadReply } from '../../../shared/requests/documents.ts';
import type { DocumentView } from '../../../shared/sop-view.ts';
import { pathExists } from '../../kit/files.ts';
import { createLocks } from '../../kit/locks.ts';
import { getDocument } from '../content/view.ts';
import type { Resolution } from '../resolution.ts';
import { NOT_FROM_HERE, sentenceFor } from '../sentences.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { versionDir } from '../working/working-area.ts';
import { STILL_SYNCING, type WorkingCopies, type WorkingCopy } from '../working/working-copies.ts';
import type { WorkingFolders } from '../working/working-folders.ts';
import { workingManifestIn, writeWorkingManifest } from '../working/working-manifest.ts';
import type { Downloads } from './downloads.ts';
import { requireShowable } from './showable.ts';

export type Loader = ReturnType<typeof createLoader>;

interface Deps {
  resolution: Resolution;
  downloads: Downloads;
  folders: WorkingFolders;
  copies: WorkingCopies;
}

interface Loading {
  token: string;
  allowStale: boolean;
  signal: AbortSignal;
  /** It is a draft that waits in Review. */
  held?: boolean;
}

export function createLoader(around: DocumentsSurroundings, { resolution, downloads, folders, copies }: Deps) {
  const { library, review, preferences, log, files } = around;
  // Loads wait for each other here while they download; the folder's lock, which saves need, is not held for that.
  const queue = createLocks();
  const running = new Set<{ tokens: string[]; stop: AbortController }>();

  function viewOf(copy: Parameters<typeof getDocument>[0]): Promise<DocumentView> {
    requireShowable(copy.doc);
    return getDocument(copy, preferences(), files);
  }

  /** Older releases kept no list of the earlier versions. The package gets it with its next save. */
  async function backfillHistory({ wd, slug, doc, pkg }: WorkingCopy): Promise<void> {
    const version_history = await around.backfillHistory(doc, pkg);
    if (version_history) await writeWorkingManifest(wd, { slug, doc: { ...doc, version_history } }, around);
  }

  const openAndView = (token: string, pkg: string): Promise<DocumentView> =>
    folders.locks.run(token, async () => {
      const copy = await copies.openWorkingCopy(token, pkg);
      if (!resolution.isLooseOpen(token)) await backfillHistory(copy).catch(() => {});
      return viewOf(copy);
    });

  function lastGoodView(token: string): Promise<DocumentView | null> {
    const wd = folders.of(token);
    return folders.locks.run(token, async () => {
      const working = await workingManifestIn(wd, files).catch(() => null);
      return working && viewOf({ wd, ...working });
    });
  }

  function failedToOpen(token: string, error: unknown): LoadFailure {
    if (errorCode(error) === STILL_SYNCING) {
      const reason = textOr(fieldsOf(error).syncReason);
      return { ok: false, syncing: true, retryable: true, reason, error: errorMessage(error) };
    }
    log(`[open] ${token}: failed: ${errorMessage(error)}`);
    return failure(sentenceFor(error, 'open'));
  }

  async function notFound(token: string): Promise<LoadFailure> {
    const error = await review().whyGone(token, null);
    return error === null ? resolution.missingDocumentReply(token) : { ok: false, gone: true, error };
  }

  async function loadQueued(token: string, allowStale: boolean, signal: AbortSignal): Promise<LoadReply> {
    const waiting = await review().find(token);
    if (waiting) return loadFrom(waiting.file, { token, allowStale, signal, held: waiting.kind === 'held' });
    const packageOf = () => resolution.resolveExistingPackage(token, { hydrate: true, signal, shownAs: token });
    const pkg = await packageOf();
    if (pkg === null) return signal.aborted ? { ok: false, cancelled: true } : notFound(token);
    const reply = await loadFrom(pkg, { token, allowStale, signal });
    if (reply.ok || signal.aborted || (await pathExists(pkg, files))) return reply;
    // Somebody has moved it meanwhile.
    const moved = await packageOf();
    return moved === null ? reply : loadFrom(moved, { token, allowStale, signal });
  }

  async function loadFrom(pkg: string, { token, allowStale, signal, held }: Loading): Promise<LoadReply> {
    const download = await downloads.hydratePathIfPlaceholder(pkg, { shownAs: token, signal });
    if (!download.ok) return download;

    const reply = await openAndView(token, pkg).catch((error: unknown) => failedToOpen(token, error));
    // A held copy shares its manifest's id with another file, so the page knows it by its token.
    if (reply.ok) return held ? { ...reply, id: token, held: true } : reply;
    if (!reply.syncing) return reply;
    if (reply.reason === 'read-timeout') downloads.watchForMaterialization(pkg, token);
    const last = allowStale ? await lastGoodView(token) : null;
    return last ? { ...last, stale: true, syncReason: reply.reason } : reply;
  }

  const successorOf = async (id: string) => library.index.currentIdForStaleToken(id) ?? review().replacementFor(id);

  async function load(asked: string, allowStale: boolean): Promise<LoadReply> {
    if (resolution.isLooseOpen(asked)) return failure(NOT_FROM_HERE);
    // The page knows only the token it asked for, and cancels under that.
    const run = { tokens: [asked], stop: new AbortController() };
    running.add(run);
    try {
      const token = (allowStale ? await successorOf(asked) : null) ?? asked;
      run.tokens.push(token);
      const reply = await queue.run(token, () => loadQueued(token, allowStale, run.stop.signal));
      return reply.ok && token !== asked ? { ...reply, redirectedFrom: asked } : reply;
    } catch (error) {
      return failedToOpen(asked, error);
    } finally {
      running.delete(run);
    }
  }

  /** Stops downloads only; a load that needs none runs to its end. */
  function cancel(token: string): void {
    for (const { tokens, stop } of running) if (tokens.includes(token)) stop.abort();
  }

  /** A package from outside the library, to be looked at only. */
  async function openPath(token: string): Promise<DocumentView | LoadFailure> {
    const pkg = resolution.isLooseOpen(token) ? await resolution.resolveExistingPackage(token) : null;
    if (pkg === null) return failure(NOT_FROM_HERE);
    try {
      return { ...(await openAndView(token, pkg)), viewOnly: true };
    } catch (error) {
      return failure(failedToOpen(token, error).error);
    }
  }

  /** One version of the token's SOP, unpacked apart from the folder that an editor saves from. Fails by throwing. */
  async function viewVersion(token: string, versionId: string, pkg: string): Promise<DocumentView> {
    const wd = versionDir(around.workingDir, token, versionId);
    const { slug, doc } = await around.packages.openPackage(pkg, wd);
    return { ...(await viewOf({ wd, slug, doc })), viewOnly: true };
  }

  return { load, cancel, openPath, viewVersion };
}
