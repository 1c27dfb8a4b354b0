// Review as the room of the single SOP sees it: drafts are opened and saved like any SOP, and new ones are put here.

import path from 'node:path';
import { errorCode, errorMessage } from '../../shared/errors.ts';
import type { StoredManifest } from '../../shared/manifest.ts';
import { textOr } from '../../shared/plain.ts';
import type { BlurredSop, InReview, SealInto, WaitingDraft } from '../documents/in-review.ts';
import { mayPropose } from '../gate/library-rights.ts';
import { pathExists } from '../kit/files.ts';
import { isLexicallyUnder } from '../kit/path-confine.ts';
import { isValidDocId, stemOfPackage } from '../packages/ids.ts';
import { OSTREL_EXT } from '../storage/library-names.ts';
import { backupsSegments, pendingSegments } from '../storage/library-store.ts';
import { underFreshId } from '../versions/changes/change-log.ts';
import { copyToken } from './arrivals/held-sops.ts';
import { clearMarkers, markFolder } from './arrivals/markers.ts';
import { heldDirs } from './arrivals/owner-folders.ts';
import type { Thumbnails } from './arrivals/thumbnails.ts';
import { retitleInHeldProcesses } from './groups/held-processes.ts';
import type { Lookups } from './lookups.ts';
import type { Orphans } from './orphans.ts';
import { proposalDest } from './proposals/pending-area.ts';
import { PROPOSAL_GONE } from './proposals/publish.ts';
import { alreadyText } from './replies.ts';
import { holdsNewSops } from './scope.ts';
import type { ReviewSurroundings } from './surroundings.ts';

interface Deps {
  orphans: Orphans;
  holdEdit: InReview['holdEdit'];
  thumbnails: Thumbnails;
}

/**
 * Ends without a full stop, because afterBlurs either closes the sentence or goes on with it.
 */
const inBackups = (folder: string) =>
  `Review’s backups keep what you blurred, as do any earlier versions. If nobody may see it, delete ${folder} in the library’s folder`;

export function createInReview(
  around: ReviewSurroundings,
  lookups: Lookups,
  { orphans, holdEdit, thumbnails }: Deps,
): InReview {
  const { area, capabilities, library, log } = around;
  // Goes by the path alone and not by the disk, so it also answers for a file that is already
  // gone.
  const wasProposal = (file: string) => isLexicallyUnder(file, path.join(area().root, ...pendingSegments()));

  // Held drafts come first; proposals are looked up only for someone who may propose. An orphaned
  // proposal is given out as 'held', so the rest of the program treats it like a new SOP.
  async function find(token: string): Promise<WaitingDraft | null> {
    const held = await lookups.heldFor(token);
    if (held) return { kind: 'held', file: held.file };
    const file = mayPropose(capabilities()) ? await lookups.proposalPathFor(token) : null;
    if (file === null) return null;
    return { kind: (await orphans.isOrphan(file)) ? 'held' : 'proposal', file };
  }

  // Null means that nothing is known of the token: no former file and no done note. With a former
  // file there is a text even when no note is found.
  async function whyGone(token: string, formerFile: string | null): Promise<string | null> {
    if (formerFile !== null && wasProposal(formerFile)) return PROPOSAL_GONE;
    const done = await lookups.doneFor(token);
    return done || formerFile !== null ? alreadyText(done) : null;
  }

  /** The folder is recorded first, so that no computer ever sees the SOP without it. */
  async function holdNew(doc: StoredManifest & { id: string }, folderRel: string, seal: SealInto): Promise<void> {
    const { id } = doc;
    const dir = await lookups.ownDir();
    if (dir === null) throw new Error('The SOP could not be held for review.');
    const dest = path.join(dir, id + OSTREL_EXT);
    // A folder that cannot be recorded is logged and no more; holding the SOP matters more than
    // its folder.
    await markFolder(area(), { dir, id }, folderRel).catch((error: unknown) =>
      log(`${id}: its folder could not be recorded (${errorCode(error) ?? errorMessage(error)})`),
    );
    await seal(dest, doc).catch(async (error: unknown) => {
      // With EEXIST a package already lies under this id and the markers may be its own, so they
      // stay. After another failure they would describe an SOP that was never written.
      if (errorCode(error) !== 'EEXIST') await clearMarkers(area(), { dir, id });
      throw error;
    });
    await lookups.nameOwner(dir);
    around.onPackage?.(dest);
  }

  /** Named as a sync client names a copy, which is how the hall shows it. */
  async function freeCopyName(id: string, formerFile: string): Promise<string | null> {
    const visible = await heldDirs(area(), lookups.visibleKeys());
    // The copy goes beside the former file if that folder is still among the visible ones,
    // otherwise into one's own.
    const dir = visible.find((folder) => folder.dir === path.dirname(formerFile))?.dir ?? (await lookups.ownDir());
    // Counting starts at 2, so the first copy is "<id> (2)" and the next "<id> (3)". Without a
    // folder the loop does not run and the answer is null.
    for (let count = 2; dir !== null; count++) {
      const file = path.join(dir, `${id} (${count})${OSTREL_EXT}`);
      if (!(await pathExists(file, area().files))) return file;
    }
    return null;
  }

  // Keeps text whose former place is gone or taken. Answers the copy's token, or null when Review
  // is not visible, the id is not valid or there is no place for it.
  async function returnBeside(formerFile: string, doc: StoredManifest, seal: SealInto): Promise<string | null> {
    if (!lookups.isVisible() || !isValidDocId(doc.id)) return null;
    // A copy of a proposal becomes a proposal with an id of its own. A copy of a held SOP keeps
    // the id inside, and only its file name tells it apart.
    const fresh = wasProposal(formerFile) ? underFreshId(doc) : null;
    const dest = await (fresh
      ? proposalDest(area(), textOr(doc.lineage_id), fresh.id)
      : freeCopyName(doc.id, formerFile));
    if (dest === null) return null;
    await seal(dest, { ...doc, ...fresh });
    // For a held copy the token has to come from the file name, as its id is the same as the
    // original's.
    return fresh?.id ?? copyToken(stemOfPackage(dest));
  }

  // Answers a note about backups that still show what was blurred, or null when there is nothing
  // to tell.
  async function afterBlurs({ token, lineageId, title, formerTitle, isHeldEdit }: BlurredSop): Promise<string | null> {
    await thumbnails.dropThumbsFor(token);
    if (lineageId === null) return null;
    const lineageIds = library.index.lineagesMeaning(lineageId);
    // A held edit leaves the groups alone; only other drafts pass their new title on to them.
    if (!isHeldEdit) await retitleInHeldProcesses(area(), { lineageIds, title, formerTitle });
    const folder = path.join(...backupsSegments(lineageId));
    // Said without a look at the folder, for the sentence speaks of the time after the approval.
    if (isHeldEdit) return `${inBackups(folder)} once your edit is approved.`;
    const { root, files } = area();
    // A folder that cannot be read counts as empty, so no note is given for it.
    const backups = await files.readdir(path.join(root, folder)).catch(() => []);
    return backups.length > 0 ? `${inBackups(folder)}.` : null;
  }

  return {
    find,
    whyGone,
    holdNew,
    holdEdit,
    returnBeside,
    afterBlurs,
    // Wrapped in a function, so that the scope is looked up at each call and not once when this
    // room is built.
    holdsNewSops: () => holdsNewSops(lookups.scope()),
    replacementFor: lookups.replacementFor,
  };
}
