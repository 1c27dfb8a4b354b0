// The one door through which SOPs are written. It tests what comes in, takes the locks and hands the work on;
// it writes nothing itself. Rooms that change versions bring their own handler.

import type { StoredManifest } from '../../shared/manifest.ts';
import { fieldsOf, listOf, textOrNull } from '../../shared/plain.ts';
import { failure } from '../../shared/reply.ts';
import type { SaveReply, SaveRequest } from '../../shared/save.ts';
import type { EditPayload } from '../../shared/sop-view.ts';
import { draftBindingOf, reviewMarkOf } from '../gate/write-marks.ts';
import { pathExists } from '../kit/files.ts';
import type { Locks } from '../kit/locks.ts';
import { isValidSlug } from '../kit/safe-names.ts';
import * as timing from '../kit/step-timing.ts';
import { storedStepsById } from './content/merge-steps.ts';
import { validateEditPayload, validateNewDocument } from './content/validation.ts';
import type { Resolution } from './resolution.ts';
import type { EditSnapshots } from './saving/edit-snapshots.ts';
import type { PlacedSop, Placing } from './saving/new-sop.ts';
import type { Edit } from './saving/save-edit.ts';
import { INVALID_ID } from './sentences.ts';
import type { SopLocks } from './sop-locks.ts';
import type { DocumentsSurroundings } from './surroundings.ts';
import type { WorkingFolders } from './working/working-folders.ts';
import { workingManifestIn } from './working/working-manifest.ts';

export type DocumentService = ReturnType<typeof createDocumentService>;

interface Deps {
  lineageLocks: Locks;
  sopLocks: SopLocks;
  folders: WorkingFolders;
  resolution: Resolution;
  snapshots: EditSnapshots;
  saveEditedDocument(edit: Edit): Promise<SaveReply>;
  persistNewDocument(draft: StoredManifest, picturesFolder?: string, placing?: Placing): Promise<PlacedSop>;
}

const MAX_BASED_ON = 64;

function readBasedOn(value: unknown): string | null {
  const text = textOrNull(value);
  return text !== null && text.length <= MAX_BASED_ON ? text : null;
}

export function createDocumentService({ files, packages }: DocumentsSurroundings, deps: Deps) {
  const { lineageLocks, sopLocks, folders, resolution, snapshots, saveEditedDocument, persistNewDocument } = deps;

  /**
   * Only an edit that fails by itself is held against the stored marks: a newer release may have made them.
   * Those that were there when the edit began count too, since Undo brings them back after a save.
   */
  async function problemOf(token: string, data: unknown): Promise<string | null> {
    const problem = validateEditPayload(data);
    if (problem === null) return null;
    const working = await folders.locks.run(token, () => workingManifestIn(folders.of(token), files).catch(() => null));
    const snapshot = snapshots.get(token)?.snapshot;
    const atFirst = snapshot && (await packages.readManifest(snapshot.file).catch(() => null));
    const marks = new Map<unknown, unknown[]>();
    for (const [id, { annotations }] of [working?.doc, atFirst].flatMap((doc) =>
      doc ? [...storedStepsById(doc)] : [],
    ))
      marks.set(id, [...(marks.get(id) ?? []), ...listOf(annotations)]);
    return validateEditPayload(data, marks);
  }

  /** A kept copy that went away before it was ever opened lives on only in the folder that it was made from. */
  async function tokenToSaveUnder(token: string): Promise<string> {
    const [madeFrom] = folders.forkedSessions.entries().find(([, keptCopyId]) => keptCopyId === token) ?? [];
    if (madeFrom === undefined || (await pathExists(folders.of(token), files))) return token;
    return (await resolution.resolveForWriting(token)) === null ? madeFrom : token;
  }

  /** Takes the request as the write guard passes it on. */
  async function writeEdit(request: unknown): Promise<SaveReply> {
    const { slug, data, finalize, basedOn } = fieldsOf<SaveRequest>(request);
    if (!isValidSlug(slug)) return failure(INVALID_ID);
    const problem = await problemOf(slug, data);
    if (problem !== null) return { ok: false, error: problem, invalidPayload: true };
    if (resolution.isLooseOpen(slug)) return failure('This SOP is open in view-only mode and can’t be saved.');

    const edit: Edit = {
      slug: await tokenToSaveUnder(slug),
      data: fieldsOf<EditPayload>(data),
      finalize: finalize === true,
      basedOn: readBasedOn(basedOn),
      binding: draftBindingOf(request),
      toReview: reviewMarkOf(request) !== null,
    };
    const operation = timing.start('save');
    const reply = await timing.run(operation, () => sopLocks.run(edit.slug, () => saveEditedDocument(edit)));
    operation.done(reply.ok ? 'ok' : 'failed');
    return reply;
  }

  /** Takes no lock: a new SOP is a new lineage. Fails by throwing. */
  async function writeNew(document: StoredManifest, picturesFolder?: string, placing?: Placing): Promise<PlacedSop> {
    const problem = validateNewDocument(document);
    if (problem !== null) throw new Error(problem);
    return persistNewDocument(document, picturesFolder, placing);
  }

  /** Runs a commit, merge, unmerge, split or reprocessing under the locks of every lineage that it touches. */
  async function stampMetadata<T>(touches: { tokens: string[]; lineageIds?: string[] }, handler: () => Promise<T>) {
    const keyOf = async (token: string) => (await resolution.lineageOf(token)) ?? token;
    const keys = await Promise.all(touches.tokens.map(keyOf));
    return lineageLocks.runUnderAll([...keys, ...(touches.lineageIds ?? [])], handler);
  }

  return { writeEdit, writeNew, stampMetadata };
}
