// Proposed versions wait in the pending area, one folder for each lineage, until somebody publishes or discards them.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import type { ProposalSummary } from '../../../shared/listing.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { Waits } from '../../../shared/requests/versions.ts';
import { digestOf } from '../../kit/file-digest.ts';
import { shownText } from '../../kit/shown-text.ts';
import { isValidDocId, mintDocId, stemOfPackage } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { pendingSegments } from '../../storage/library-store.ts';
import { resolvePriorHistory } from '../../versions/lineage/cached-history.ts';
import { manifestOrNull, nowIso, sentenceOf, tipOf } from '../../versions/store.ts';
import type { WantedVersion } from '../../versions/surroundings.ts';
import { isNamedRightly, isPackageName, isPlainFile } from '../arrivals/held-sops.ts';
import type { LibraryPath } from '../arrivals/listing.ts';
import { foldersUnder, madeFolder } from '../arrivals/owner-folders.ts';
import { versionFields } from '../changes/change-record.ts';
import type { Area } from '../surroundings.ts';
import { settleStrayProposal } from './stray-proposals.ts';

/** One folder for each lineage that has proposals; its name is the lineage's id. */
export async function lineageDirs(area: Area): Promise<string[]> {
  // A pending area that cannot be listed counts as empty. Folders whose name is no valid id are
  // passed over.
  const names = await foldersUnder(area, pendingSegments()).catch(() => []);
  return names.filter(isValidDocId).map((name) => path.resolve(area.root, ...pendingSegments(name)));
}

/**
 * The id alone does not tell the lineage, so the folders are tried in turn. An invalid id never
 * becomes part of a path: the loop then has nothing to go through and the answer is null. The
 * manifest is not read here, so a caller that needs it to agree with the name must test that
 * itself.
 */
export async function findProposalPath(area: Area, id: string): Promise<string | null> {
  for (const dir of isValidDocId(id) ? await lineageDirs(area) : []) {
    const file = path.join(dir, id + OSTREL_EXT);
    if (await isPlainFile(area, file)) return file;
  }
  return null;
}

/**
 * A file `L/P.ostrel` lies rightly when its manifest has the id P and the lineage L. Publishing
 * refuses a file for which this fails.
 */
export const liesRightly = (file: string, { id, lineage_id }: StoredManifest): boolean =>
  id === stemOfPackage(file) && lineage_id === path.basename(path.dirname(file));

/**
 * The ids do not go through `shownText`, because they lead back to the file and group the list. An
 * empty parent becomes null, and a proposal without a proposer shows who modified it last.
 */
const proposalSummary = (manifest: StoredManifest): ProposalSummary => ({
  id: textOr(manifest.id),
  lineage_id: textOr(manifest.lineage_id),
  parent_version_id: shownText(manifest.parent_version_id) || null,
  version: shownText(manifest.version),
  title: shownText(manifest.title),
  proposed_by: shownText(manifest.proposed_by) || shownText(manifest.modified_by),
  created_at: shownText(manifest.created_at),
  updated_at: shownText(manifest.updated_at),
});

/** The proposal that the file holds. One that no id leads to is first given an id of its own. */
async function proposalIn(area: Area, file: string, libraryPath: LibraryPath): Promise<StoredManifest | null> {
  const manifest = await manifestOrNull(area, file);
  // An unreadable manifest ends here as well, since undefined is not true.
  if (manifest?.pending_publish !== true || !isNamedRightly(file, manifest)) return null;
  const rightful = path.join(path.dirname(file), manifest.id + OSTREL_EXT);
  // The name was just built from the id, so this in effect asks whether the folder is that of the
  // manifest's lineage.
  if (!liesRightly(rightful, manifest)) return null;

  const published = libraryPath(textOr(manifest.id));
  if (file === rightful && published === null) return manifest;
  // A library file with this id comes before a pending one. If P is published, even `P.ostrel` in
  // this folder is a stray, and the library's file is its owner. If P is not published, `P
  // (2).ostrel` has `P.ostrel` as its owner, or none when that file is missing, and then it moves
  // to a fresh id.
  const owner = published ?? ((await isPlainFile(area, rightful)) ? rightful : null);
  // One file that cannot be settled must not spoil the list. It is left out this time and tried
  // again at the next listing.
  const settled = await settleStrayProposal(area, file, owner).catch((error: unknown) => {
    area.log(`a second file of proposal ${manifest.id} stays as it is for now: ${errorMessage(error)}`);
    return null;
  });
  // The settled file has another id than the manifest read above, so it is read anew.
  return settled === null ? null : manifestOrNull(area, settled);
}

/** Those in the folder of one lineage. */
export async function proposalsIn(area: Area, dir: string, libraryPath: LibraryPath): Promise<StoredManifest[]> {
  // Two entries can end at one id, for instance a stray whose fresh file existed already and that
  // file itself. The map keeps one of them.
  const byId = new Map<unknown, StoredManifest>();
  for (const entry of await area.files.readdir(dir, { withFileTypes: true }).catch(() => [])) {
    if (!entry.isFile() || !isPackageName(entry.name)) continue;
    const manifest = await proposalIn(area, path.join(dir, entry.name), libraryPath);
    if (manifest) byId.set(manifest.id, manifest);
  }
  return [...byId.values()];
}

/** By lineage, oldest first. */
export async function listProposals(area: Area, libraryPath: LibraryPath): Promise<Map<string, ProposalSummary[]>> {
  const found: ProposalSummary[] = [];
  for (const dir of await lineageDirs(area)) {
    found.push(...(await proposalsIn(area, dir, libraryPath)).map(proposalSummary));
  }
  // The dates are compared as text, which is the order of time for ISO dates of one form; an empty
  // one comes first. `Map.groupBy` keeps the order, so one sort before it serves each lineage.
  found.sort((a, b) => a.created_at.localeCompare(b.created_at));
  return Map.groupBy(found, ({ lineage_id }) => lineage_id);
}

/** Where a new proposal of the lineage goes; null when its folder cannot be made. */
export async function proposalDest(area: Area, lineageId: string, id: string): Promise<string | null> {
  const dir = await madeFolder(area, pendingSegments(lineageId));
  return dir && path.join(dir, id + OSTREL_EXT);
}

/** The tip has an id and a lineage, and the caller holds its lock. */
export async function createProposal(area: Area, tip: SeenPackage, wanted: WantedVersion): Promise<Reply<Waits>> {
  if (tip.manifest.pending_publish === true)
    return failure('A proposed version cannot be versioned again until it is published.');
  const id = mintDocId();
  const proposalPath = await proposalDest(area, textOr(tip.manifest.lineage_id), id);
  if (proposalPath === null) return failure('The proposed-version folder failed confinement.');
  try {
    // The digest records which bytes of the tip the proposal starts from. It is read inside the
    // try, so that a failing read becomes a reply too.
    const basis = { tip: tip.manifest, id, sha: await digestOf(tip.file) };
    const moment = { nowIso: nowIso(area), priorHistory: await resolvePriorHistory(area, tipOf(tip)) };
    const fields = versionFields(basis, wanted, moment);
    // Without an author no `proposed_by` is written, and the summary falls back to `modified_by`.
    const proposal = { ...fields, pending_publish: true, ...(wanted.author && { proposed_by: wanted.author }) };
    // The proposal is the tip's package with other fields. It is written to a new place that must
    // still be empty, and the tip itself stays as it is.
    await area.packages.stampInto(proposalPath, tip, proposal, 'absent');
    return { ok: true, id, version: textOr(fields.version), proposed: true, proposalPath };
  } catch (error) {
    area.log(`proposing a version failed: ${errorMessage(error)}`);
    return failure(`Could not create the proposed version: ${sentenceOf(error)}`);
  }
}
