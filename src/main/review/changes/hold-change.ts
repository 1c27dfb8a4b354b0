// Holds an edit, a new version or a restore in the maker's own folder. The live SOP is only read.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import type { PlainRecord } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import { bumpVersion } from '../../../shared/version-label.ts';
import type { HeldEdit } from '../../documents/in-review.ts';
import { sentenceFor } from '../../documents/sentences.ts';
import { digestOf } from '../../kit/file-digest.ts';
import { endedAs, noted, type TraceRule, traced } from '../../kit/plan-trace.ts';
import { docIdOrNull, mintDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { NO_STABLE_ID, withoutIds } from '../../versions/access.ts';
import { resolvePriorHistory } from '../../versions/lineage/cached-history.ts';
import { nowIso, tipOf } from '../../versions/store.ts';
import type { WantedVersion } from '../../versions/surroundings.ts';
import type { Lookups } from '../lookups.ts';
import type { ReviewSurroundings } from '../surroundings.ts';
import { type Basis, editFields, versionFields } from './change-record.ts';

/**
 * Both kinds of holding describe their change as the live SOP it builds on, a way to make its
 * extra manifest fields, and a way to write the file. One shared routine then does the work: it
 * checks the live SOP, takes its digest, finds the maker's folder, mints an id, and only then asks
 * for the fields and seals the file. That order matters, because the fields are made from the id
 * and the digest. Refusals come back as replies, and a failed write is logged and answered too.
 */
interface Holding {
  tip: SeenPackage;
  fieldsFor(basis: Basis): StoredManifest | Promise<StoredManifest>;
  /** Gives the file its name only once it is whole, and never replaces one. */
  seal(dest: string, fields: StoredManifest): Promise<unknown>;
}

export const TIP_UNPUBLISHED = 'The SOP’s current version is itself unpublished.';
/**
 * Used alone with a full stop when the maker has no folder, and with a colon and the cause when
 * writing fails.
 */
const NOT_HELD = 'The change could not be held for review';

/** The caller holds the lineage's lock. */
export function createChangeHolder(around: ReviewSurroundings, lookups: Lookups) {
  const { area, log } = around;

  async function holdChange({ tip, fieldsFor, seal }: Holding): Promise<Reply<{ id: string }>> {
    if (withoutIds(tip.manifest)) return failure(NO_STABLE_ID);
    // A change must rest on a published version, so one that is still waiting cannot carry
    // another.
    if (tip.manifest.pending_publish === true) return failure(TIP_UNPUBLISHED);
    // Taken from the file itself and handed on in the basis, so the fields can record exactly
    // which content the change was built on.
    const sha = await digestOf(tip.file).catch(() => null);
    if (sha === null) return failure('This SOP could not be read.');
    const dir = await lookups.ownDir();
    if (dir === null) return failure(`${NOT_HELD}.`);

    // One fresh id serves as both the file name and the identity given to the fields, so the two
    // agree.
    const id = mintDocId();
    const dest = path.join(dir, id + OSTREL_EXT);
    const fields = await fieldsFor({ tip: tip.manifest, id, sha });
    try {
      await noted('seal', () => seal(dest, fields), id);
    } catch (error) {
      log(`holding a change failed: ${errorMessage(error)}`);
      return failure(`${NOT_HELD}: ${sentenceFor(error, 'create')}`);
    }
    // Comes after the seal, so a failed write ends before the folder's owner is named or the
    // package announced.
    await lookups.nameOwner(dir);
    around.onPackage?.(dest);
    return { ok: true, id };
  }

  const tracedHold = (rule: TraceRule, input: PlainRecord, holding: Holding) =>
    traced(
      rule,
      () => input,
      () => holdChange(holding),
      endedAs('held', ({ id }) => ({ id })),
    );

  async function holdEdit({ doc, opened, seal }: HeldEdit): Promise<Reply<{ id: string }>> {
    const lineageId = docIdOrNull(doc.lineage_id);
    if (lineageId === null) return failure(NO_STABLE_ID);
    const current = await lookups.seeCurrent(lineageId);
    // A live SOP that is still in the cloud keeps its own answer. One that is missing or fails
    // otherwise is reported as no longer in the library.
    if (!current?.ok) return current?.inCloud ? current : failure('This SOP is no longer in the library.');
    return tracedHold(
      'holdEditReplay',
      { opened },
      {
        tip: current.tip,
        // What the editor had opened goes in beside the present live SOP, since the two can differ
        // when a colleague saved in between.
        fieldsFor: (basis) => editFields(basis, opened),
        // The fields are spread last, so they win over fields of the same name in the edited
        // document.
        seal: (dest, fields) => seal(dest, { ...doc, ...fields }),
      },
    );
  }

  async function holdVersion(tip: SeenPackage, wanted: WantedVersion) {
    const store = area();
    const { versionKind: kind, origin, author, restored } = wanted;
    const held = await tracedHold(
      'holdVersionReplay',
      { kind, origin, author, restoredFrom: restored?.manifest.id },
      {
        tip,
        // Runs only after the checks in holdChange have passed, so a refused version does not cost
        // a look through the history.
        fieldsFor: async (basis) =>
          versionFields(basis, wanted, {
            nowIso: nowIso(store),
            priorHistory: await resolvePriorHistory(store, tipOf(tip)),
          }),
        // A restore takes its content from the earlier version, while its basis is still the live
        // one. "absent" makes the write fail if the name is already taken.
        seal: (dest, fields) => store.packages.stampInto(dest, wanted.restored ?? tip, fields, 'absent'),
      },
    );
    // Counted from the live version even for a restore: with 1.2 live, bringing back 1.1 gives
    // 1.3.
    const version = bumpVersion(tip.manifest.version, wanted.versionKind);
    return held.ok ? { ...held, version, heldForReview: true as const } : held;
  }

  return { holdEdit, holdVersion };
}
