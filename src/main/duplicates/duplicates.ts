// The room that notices SOPs which say the same thing. Each SOP's text becomes a vector, its fingerprint; vectors
// that lie near each other make a pair; and what people decide about a pair is kept in the library.

import path from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import { fieldsOf, type PlainRecord } from '../../shared/plain.ts';
import type { DupFailure } from '../../shared/requests/duplicates.ts';
import type { Documents } from '../documents/documents.ts';
import type { GuardedHandle, SendEvent } from '../gate/handle.ts';
import type { LogLine } from '../kit/log-file.ts';
import { isValidSlug } from '../kit/safe-names.ts';
import type { Library } from '../library/library.ts';
import type { Packages } from '../packages/packages.ts';
import type { Pictures } from '../pictures/frame-cache.ts';
import type { Asker } from '../shell/ai/ask-model.ts';
import type { LibraryChange } from '../storage/watcher/burst.ts';
import { createDecisionStores, type NewVerdict } from './decisions/decision-stores.ts';
import type { Embed } from './embedding/embed-engine.ts';
import { createCatalogue } from './fingerprints/catalogue.ts';
import { createFingerprintCache, FINGERPRINT_DIRNAME } from './fingerprints/fingerprint-cache.ts';
import { createFingerprintSweep, type FingerprintSweepDeps } from './fingerprints/fingerprint-sweep.ts';
import { createPairRequests } from './pair-requests.ts';
import { createComparer } from './ranking/comparer.ts';
import { createSearchRequests } from './search-requests.ts';
import { createPairThumbnails } from './thumbnails.ts';

export interface DuplicatesDeps {
  guardedHandle: GuardedHandle;
  send: SendEvent;
  /**
   * A function, because the library folder can change while this object lives; `userDataDir` is a
   * plain string, read once when the cache is created.
   */
  root(): string;
  userDataDir: string;
  packages: Pick<Packages, 'readManifest'>;
  library: Pick<Library, 'listedSops' | 'probe'>;
  documents: Pick<Documents, 'isPlaceholder' | 'resolveEditable' | 'resolveExistingPackage'>;
  pictures: Pick<Pictures, 'sanitizeImage'>;
  models: FingerprintSweepDeps['models'];
  embed: Embed;
  ai: Asker;
  clock: Clock;
  log: LogLine;
}

export type Duplicates = ReturnType<typeof createDuplicates>;

/**
 * Passed to the sweep as its delay when the library folder has changed.
 */
const AFTER_ROOT_CHANGE_MS = 2000;

export function createDuplicates(deps: DuplicatesDeps) {
  const { guardedHandle, documents, clock, log } = deps;
  // An invalid token gives null without reaching `documents`, so a handler has one case for bad
  // and for unknown tokens.
  const resolve = async (token: unknown) => (isValidSlug(token) ? documents.resolveExistingPackage(token) : null);
  /** An SOP that is being read may also be one that waits in Review. */
  const resolveShown = async (token: unknown) => (isValidSlug(token) ? documents.resolveEditable(token) : null);

  // One cache serves the catalogue, the sweep and the search. The catalogue looks up vectors in it
  // by the hash of a text, so a separate instance for each would hide what another had stored.
  const cache = createFingerprintCache(path.join(deps.userDataDir, FINGERPRINT_DIRNAME), clock);
  const catalogue = createCatalogue({ ...deps, cache });
  const sweep = createFingerprintSweep({
    ...deps,
    catalogue,
    cache,
    isPlaceholder: documents.isPlaceholder,
    // The event carries no data; a page that wants the new state has to ask for it.
    onNews: () => deps.send('dup-fingerprints-updated'),
  });
  const stores = createDecisionStores(deps.root, clock);
  const comparer = createComparer();
  // Gets `resolveShown` and not `resolve`, so that an SOP waiting in Review can be compared with
  // the library too. The sweep has to exist by now, for its `modelState` is handed on.
  const search = createSearchRequests({
    ...deps,
    resolveShown,
    catalogue,
    cache,
    stores,
    comparer,
    modelState: sweep.modelState,
    thumbnailsOf: createPairThumbnails(deps.packages, deps.pictures),
  });
  const pairs = createPairRequests({ ...deps, resolve, resolveShown, catalogue, stores });

  // Wraps a request's work so that a rejection becomes an ordinary reply. If `explain` rejects
  // with the message "no reply", the log gets "[dup-explain] error: no reply" and the page gets ok
  // false, reason "explain-failed" and that same message. The request goes through `fieldsOf`
  // first, so the work receives a record whatever the page sent.
  function answering<Answer>(tag: string, work: (request: PlainRecord) => Promise<Answer>, reason = 'error') {
    return (_message: unknown, request: unknown): Promise<Answer | DupFailure> =>
      work(fieldsOf(request)).catch((error: unknown) => {
        log(`[${tag}] error: ${errorMessage(error)}`);
        return { ok: false, reason, error: errorMessage(error) };
      });
  }

  guardedHandle('dup-find', answering('dup-find', search.find));
  guardedHandle('dup-audit', answering('dup-audit', search.audit));
  guardedHandle('dup-flagged', answering('dup-flagged', search.flagged));
  guardedHandle('dup-keep-separate', answering('dup-keep-separate', pairs.keepSeparate));
  guardedHandle('dup-cross-reference', answering('dup-cross-reference', pairs.crossReference));
  guardedHandle('dup-unlink', answering('dup-unlink', pairs.unlink));
  guardedHandle('dup-related', answering('dup-related', pairs.related));
  guardedHandle('dup-activity', answering('dup-activity', pairs.activity));
  guardedHandle('dup-explain', answering('dup-explain', pairs.explain, 'explain-failed'));

  // Not final: the catalogue aborts its present reading and takes a new controller, and
  // `rootChanged` schedules a sweep straight after calling this.
  function stop(): void {
    sweep.stop();
    catalogue.stop();
    comparer.stop();
  }

  return {
    /** Without a change, the sweep looks at every file. */
    scheduleSweep(reason: string, afterMs: number, change: LibraryChange = { files: [], onlyThese: false }): void {
      // Marked before the sweep is scheduled, so that the sweep finds the change. With `onlyThese`
      // true the named files are merely noted for a probe; with the default the whole catalogue is
      // outdated and walked again.
      catalogue.changed(change);
      sweep.schedule(reason, afterMs);
    },
    scheduleFingerprint: sweep.scheduleFingerprint,
    onMerged(pair: Omit<NewVerdict, 'verdict'>): Promise<void> {
      // Outdated before the verdict is written, so the next look walks the library even if the
      // writing fails.
      catalogue.outdate();
      return stores.writeVerdict({ ...pair, verdict: 'merged' });
    },
    /** They may quote what has just been blurred. */
    dropExplanations: stores.dropExplanations,
    /** What people decided on the SOP stays, for it may come back. */
    sopDeleted(lineageId: string): Promise<void> {
      // The deleted SOP would otherwise stay in the stock until another change caused a walk.
      catalogue.outdate();
      return stores.dropExplanations(lineageId);
    },
    // The order matters: readings of the old library are aborted first, then what the reader and
    // the cache remember is dropped, and only then is a sweep of the new folder scheduled.
    rootChanged(): void {
      stop();
      catalogue.forget();
      sweep.schedule('root-change', AFTER_ROOT_CHANGE_MS);
    },
    stop,
  };
}
