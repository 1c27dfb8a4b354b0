// Reading the history of an SOP, and opening one of its versions to look at. Neither takes a lock or writes to the library.

import { fieldsOf } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import type { HistoryRow } from '../../../shared/requests/versions.ts';
import { healDisplayVersions } from '../../../shared/version-label.ts';
import { INVALID_ID, NOT_FOUND } from '../../documents/sentences.ts';
import { isValidSlug } from '../../kit/safe-names.ts';
import { asShown, shownText } from '../../kit/shown-text.ts';
import type { Access } from '../access.ts';
import { logWithNotes } from '../changes/change-log.ts';
import { deriveTip, inOwnOrder, normalizeMergeLayers } from '../lineage/nodes.ts';
import { readLineageVersions } from '../lineage/read-lineage.ts';
import { manifestOrNull, type Tip } from '../store.ts';
import type { VersionsSurroundings } from '../surroundings.ts';
import { attachChangelogToNodes, composeHistoryNodes, withMergeOrigin } from './history-rows.ts';

/**
 * Handed to asShown for each row just before the reply leaves, so the steps in between work with
 * notes at their full length.
 */
const LONGEST_NOTE = 20_000;

const NO_SUCH_VERSION = 'That version can’t be opened.';

/**
 * lineageHistoryOp and loadVersion take unknown input and check it with isValidSlug first.
 * locateVersion does not check its strings, so a new caller has to do that before calling it.
 */
export function createHistory(
  { documents, library, packages, send, store, onHistoryRead, versionsThatLeft }: VersionsSurroundings,
  access: Access,
) {
  // Null means that no package was found for the token. A package without a manifest still counts
  // as the tip, with an empty manifest, so later steps find no id or lineage in it instead of
  // failing.
  async function opened(token: string): Promise<Tip | null> {
    const tipPath = await documents.resolveExistingPackage(token, { hydrate: true });
    return tipPath === null ? null : { tipPath, tipManifest: (await packages.readManifest(tipPath)) ?? {} };
  }

  /**
   * Whoever makes a version while a colleague deletes an earlier one goes on listing that. It is not on its way, and will
   * never come.
   */
  async function withoutDeleted(rows: HistoryRow[]): Promise<HistoryRow[]> {
    // Which versions left is asked only when some row lacks its file, and without an answer the
    // rows stay as they are.
    const deleted = rows.some(({ missing }) => missing) ? await versionsThatLeft?.() : null;
    if (!deleted) return rows;
    const staying: HistoryRow[] = [];
    // Of each deleted version, for its children, which come after it.
    const parents = new Map<string | null, string | null>();
    // Parents must come before their children here. With a, b, c, d in a chain and b and c
    // deleted, b is noted with parent a, c then inherits a as well, and d ends up with parent a.
    for (const row of rows) {
      const inherited = parents.get(row.parent_version_id);
      // Null is a real answer here: the children of a deleted first version get no parent. With
      // `??` they would go on pointing at a row that is gone.
      const parent_version_id = inherited === undefined ? row.parent_version_id : inherited;
      // Both conditions count: a version that is said to be deleted but still has its file keeps
      // its row.
      if (row.missing && deleted.has(row.id)) parents.set(row.id, parent_version_id);
      else staying.push({ ...row, parent_version_id });
    }
    return staying;
  }

  async function lineageHistoryOp(token: unknown): Promise<ReplyOf<'lineage-history'>> {
    if (!isValidSlug(token)) return failure(INVALID_ID);
    const tip = await opened(library.index.currentIdForStaleToken(token) ?? token);
    if (!tip) return failure(NOT_FOUND);
    const { tipManifest } = tip;
    const { nodes, lineageId, skippedSyncing, dropped } = await readLineageVersions(
      store(),
      tip,
      access.siblingsOf(tipManifest),
    );

    // The current version is worked out from all the files of the lineage, so it can be another
    // one than the token opened.
    const current = deriveTip(nodes);
    if (lineageId !== null)
      onHistoryRead?.({ lineageId, current: current.tip?.id ?? null, nodes, tipPath: tip.tipPath });
    const layers = normalizeMergeLayers(tipManifest, nodes, lineageId);
    // No file hears what became of the SOP in another one.
    const others = nodes.filter(({ archived, isTip, syncing }) => !archived && !isTip && !syncing);
    // Archived versions are left out, and so are files still syncing, which must not be opened
    // just to list them.
    const manifests = new Map(
      await Promise.all(others.map(async ({ id, path }) => [id, await manifestOrNull(store(), path)] as const)),
    );
    // Where the map has no manifest for the current version, the opened file's own history serves.
    const newest = manifests.get(current.tip?.id ?? '') ?? tipManifest;
    const ordered = inOwnOrder(composeHistoryNodes(nodes, newest.version_history));
    // Of another file's log only the entries about that file itself are taken, because its other
    // entries may be older than those of the opened one.
    const ownEntries = [...manifests].flatMap(([id, manifest]) =>
      logWithNotes(manifest ?? {}).filter(({ version_id }) => version_id === id),
    );
    // The order matters: when two entries name one version the later one wins, so a copy's word
    // about itself beats the opened file's.
    const log = [...logWithNotes(tipManifest), ...ownEntries];
    const rows = healDisplayVersions(attachChangelogToNodes(ordered, log));
    function placed(row: HistoryRow): HistoryRow {
      const node = nodes.find(({ id }) => id === row.id);
      if (!node) return { ...row, missing: true };
      const told = withMergeOrigin(row, layers, lineageId);
      // The current version is recognised by identity, so a cloned node would be marked as a copy.
      return node.archived || node === current.tip ? told : { ...told, copy: true };
    }
    // Deleted versions can be taken out only after `placed` has run, since that is what sets
    // `missing`.
    return {
      ok: true,
      lineageId,
      tipId: current.tip?.id ?? null,
      altVersionExists: current.altVersionExists,
      skippedSyncing,
      dropped,
      versions: (await withoutDeleted(rows.map(placed))).map((row) => asShown(row, LONGEST_NOTE)),
      isMerged: layers.length > 0,
      mergeDepth: layers.length,
      nextUnmergeTitle: shownText(layers.at(-1)?.consumed_title),
    };
  }

  /** The very file that the history tells of. */
  async function fileOf(tip: Tip, versionId: string): Promise<string | null> {
    if (versionId === tip.tipManifest.id) return tip.tipPath;
    const { nodes } = await readLineageVersions(store(), tip, access.siblingsOf(tip.tipManifest));
    // The id is only compared with the nodes the lineage reader accepted and never made into a
    // path, so a file it dropped can't be opened by naming it.
    return nodes.find(({ id }) => id === versionId)?.path ?? null;
  }

  /** The package of one version of the token's SOP, with its bytes on this disk. */
  async function locateVersion(
    token: string,
    versionId: string,
  ): Promise<Reply<{ pkg: string; isPriorVersion: boolean }>> {
    const tip = await opened(token);
    if (!tip) return failure(NOT_FOUND);
    const pkg = await fileOf(tip, versionId);
    if (pkg === null) return failure(NO_SUCH_VERSION, 'no-such-version');
    const download = await access.download(pkg);
    if (!download.ok) return download;
    if (download.hydrated) {
      // The index comes first, so that whoever answers the message by asking it finds the file as
      // it is now.
      await library.index.refresh();
      send('document-hydrated', { slug: token, silent: true });
    }
    // True for every file other than the opened one, so for a visible copy as well as for an
    // archived version.
    return { ok: true, pkg, isPriorVersion: pkg !== tip.tipPath };
  }

  async function loadVersion(request: unknown): Promise<ReplyOf<'document-load-version'>> {
    const { token, versionId } = fieldsOf(request);
    if (!isValidSlug(token) || !isValidSlug(versionId)) return failure(INVALID_ID);
    const found = await locateVersion(token, versionId);
    if (!found.ok) return found;
    const view = await documents.viewVersion(token, versionId, found.pkg);
    return found.isPriorVersion ? { ...view, isPriorVersion: true } : view;
  }

  return { lineageHistoryOp, locateVersion, loadVersion };
}
