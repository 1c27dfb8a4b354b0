// Brings down packages whose bytes are still in the cloud, and watches those that take their time.

import { isOneOf } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { LoadCancelled, LoadFailure } from '../../../shared/requests/documents.ts';
import { outsideOrgPin } from '../../gate/org-pin.ts';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import { stemOfPackage } from '../../packages/ids.ts';
import { hydratePackage } from '../../storage/cloud/hydrate.ts';
import { createMaterializationWatches } from '../../storage/cloud/materialization-watch.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { shouldProbeWindowsRecall, windowsRecallStateAsync } from '../../storage/cloud/windows-recall.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { NOT_FROM_HERE } from '../sentences.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';

export type Downloads = ReturnType<typeof createDownloads>;

type DownloadReply = { ok: true; hydrated: boolean } | LoadCancelled | LoadFailure;

interface DownloadOptions {
  /** The token of a load that a page waits for. The page is told of the download, and again if it lands late. */
  shownAs?: string;
  signal?: AbortSignal;
  /** The file is not here, and its download begins. */
  onStart?: () => void;
}

export const HYDRATE_TIMEOUT_MS = 120_000;

const LANDED = ['ready', 'cut-off'];

const TIMED_OUT: LoadFailure = Object.freeze({
  ok: false,
  syncing: true,
  retryable: true,
  reason: 'hydrate-timeout',
  error: 'This SOP is still downloading from your cloud storage. It will open once it finishes.',
});

export function createDownloads({ library, root, isDefaultRoot, send, log, files, clock }: DocumentsSurroundings) {
  const watches = createMaterializationWatches<{ label: string; silent: boolean }>({
    // One that turns out to be cut off has landed as far as it ever will.
    detect: (file) => detectPackageState(file).then(({ reason }) => ({ materialized: isOneOf(LANDED, reason) })),
    async onLanded(_file, { label, silent }) {
      await library.index.refresh();
      send('document-hydrated', { slug: label, silent });
    },
    log: (line) => log(`[hydrate-watch] ${line}`),
    clock,
  });

  function watchForMaterialization(pkg: string, slug: string, { silent = false } = {}): void {
    // Somebody now waits for this file: a silent watch that was there first would never tell them.
    if (!silent) watches.stop(pkg);
    outsideOrgPin(() => watches.watch(pkg, { label: slug, silent }));
  }

  async function isPlaceholder(pkg: string): Promise<boolean> {
    const asksWindows = shouldProbeWindowsRecall({ platform: process.platform, isDefaultRoot: isDefaultRoot() });
    if (asksWindows && (await windowsRecallStateAsync(pkg)) === 'cloud') return true;
    return (await detectPackageState(pkg)).syncing;
  }

  async function hydratePathIfPlaceholder(pkg: string, options: DownloadOptions = {}): Promise<DownloadReply> {
    const { shownAs: slug, signal } = options;
    if (!(await isPlaceholder(pkg))) return { ok: true, hydrated: false };
    if (signal?.aborted) return { ok: false, cancelled: true };

    options.onStart?.();
    if (slug) send('document-hydrating', { slug });
    const limits = { root: root(), timeoutMs: HYDRATE_TIMEOUT_MS, signal, clock, open: files.open };
    const { reason } = await hydratePackage(pkg, { ...limits, log: (line) => log(`[hydrate] ${line}`) });
    if (reason === 'ready') {
      if (slug) send('document-hydrated', { slug });
      return { ok: true, hydrated: true };
    }
    if (reason === 'cancelled') return { ok: false, cancelled: true };
    if (reason === 'symlink' || reason === 'confinement') return failure(NOT_FROM_HERE);
    if (reason === 'timeout' && slug) {
      watchForMaterialization(pkg, slug);
      return TIMED_OUT;
    }
    const what = slug ? 'downloading this SOP' : 'downloading';
    const error = `Couldn’t finish ${what} from your cloud storage. Check your connection and try again.`;
    return { ok: false, hydrateFailed: true, error };
  }

  /** No file event tells when the bytes of a changed placeholder have landed. */
  async function watchUnreadableChanged(paths: readonly string[]): Promise<void> {
    for (const file of paths) {
      if (!file.endsWith(OSTREL_EXT) || !isLexicallyUnder(file, root())) continue;
      const { syncing } = await detectPackageState(file);
      if (syncing) watchForMaterialization(file, stemOfPackage(file), { silent: true });
    }
  }

  return {
    isPlaceholder,
    hydratePathIfPlaceholder,
    watchForMaterialization,
    watchUnreadableChanged,
    stopWatches: watches.stopAll,
  };
}
