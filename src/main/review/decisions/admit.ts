// Brings a held SOP into a library folder. No step replaces a file, and the held one goes only after a verified copy stands.

import path from 'node:path';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { listOf } from '../../../shared/plain.ts';
import { WRITTEN_BY_RULE } from '../../../shared/prompt-kinds.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReviewFailure } from '../../../shared/requests/review.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import { isSymlinkAsync } from '../../kit/path-confine.ts';
import { noted, tidying } from '../../kit/plan-trace.ts';
import { step } from '../../kit/step-timing.ts';
import { placeNew } from '../../kit/write-file.ts';
import { deriveStem, nextFreeStem } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import type { Source } from '../../packages/package-writer.ts';
import { signatureChanged, statSignature } from '../../storage/cloud/package-integrity.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { finalizeVersion } from '../../versions/changes/change-log.ts';
import { manifestOrNull, removeSeen, startRun } from '../../versions/store.ts';
import { type HeldPackage, isHoldable, isNamedRightly, isPlainFile } from '../arrivals/held-sops.ts';
import { CHANGED_SINCE_SEEN, NOT_WAITING } from '../replies.ts';
import type { Area } from '../surroundings.ts';
import { moveAside } from './move-aside.ts';

export const NOT_HELD: ReviewFailure = Object.freeze({ ...failure(NOT_WAITING), notHeld: true });
export const DRAFT_CHANGED: ReviewFailure = Object.freeze({ ...failure(CHANGED_SINCE_SEEN), changed: true });

const NAME_TRIES = 20;
const NOT_ADDED =
  'This SOP couldn’t be added to your library. It’s still waiting here, so you can try again. If it keeps happening, send us your log.';

/**
 * Removes the very file that was copied. One that its maker has saved since stays, and one that has gone
 * counts as removed. Throws when it can be neither recycled nor deleted.
 */
export async function removeApproved(area: Area, { file: held, signature }: Source): Promise<void> {
  const { files, clock, trash } = area;
  if (signatureChanged(signature, await statSignature(held))) return;
  const what = 'tidying the approved draft';
  const aside = await moveAside(area, held, what).catch(async (error: unknown) => {
    if (await statSignature(held)) throw error;
    return null;
  });
  if (!aside) return;
  const { file, putBack } = aside;
  if (signatureChanged(signature, await statSignature(file))) return putBack();
  // In the Trash, people know it by its title.
  const titled = path.join(path.dirname(file), deriveStem((await manifestOrNull(area, file))?.title) + OSTREL_EXT);
  const left = await placeNew(file, titled, files).then(
    () => titled,
    () => file,
  );
  const patiently = { what, target: held, clock };
  await retryBusy(() => trash(left), patiently)
    .catch(() => retryBusy(() => files.unlink(left), patiently))
    .catch(async (error: unknown) => {
      if (!(await statSignature(left))) return;
      await putBack(left);
      throw error;
    });
}

/** Whoever approves it has checked what was written by rule. Of a recording, the overview says so. */
function withoutRuleNotice({ overview, warnings }: StoredManifest): StoredManifest {
  const kept = listOf(warnings).filter((warning) => warning !== WRITTEN_BY_RULE);
  return {
    ...(kept.length < listOf(warnings).length && { warnings: kept }),
    ...(overview === WRITTEN_BY_RULE && { overview: '' }),
  };
}

/**
 * In one write, for in the library a draft would be its maker's to change. The stamp holds neither time nor person, so two
 * computers that approve one draft under one name make the same bytes. Throws "EEXIST" when the name is taken. After any failure the
 * item is still held and nothing new is in the library.
 */
async function addFinished(area: Area, seen: SeenPackage, dest: string, identity: StoredManifest): Promise<void> {
  const finished = { ...finalizeVersion({ tipManifest: seen.manifest }), ...withoutRuleNotice(seen.manifest) };
  const run = startRun(area);
  const signature = await step('copy', () =>
    noted('copy', () => run.packages.stampInto(dest, seen, { ...finished, ...identity }, 'absent', { verify: true })),
  );
  try {
    await step('recycle held', () => noted('trash', () => removeApproved(area, seen)));
  } catch (error) {
    // What a colleague has written into it by now stays.
    await tidying('undo', () => removeSeen(run, { file: dest, signature })).catch(() => {});
    throw error;
  }
}

export async function readHeldSop(
  area: Area,
  { file }: HeldPackage,
): Promise<{ ok: true; seen: SeenPackage } | ReviewFailure> {
  const seen = await step('read', () => area.packages.seePackage(file)).catch(() => null);
  if (seen && isNamedRightly(file, seen.manifest) && isHoldable(seen.manifest, seen.manifest.id))
    return { ok: true, seen };
  return seen || (await isPlainFile(area, file)) ? failure('This held SOP could not be read.') : NOT_HELD;
}

async function whyNotAdmitted(area: Area, seen: SeenPackage, error: unknown): Promise<ReviewFailure> {
  if (!(await isPlainFile(area, seen.file))) return NOT_HELD;
  const code = errorCode(error) ?? 'EIO';
  if (code === 'EPKGCHANGED') return DRAFT_CHANGED;
  area.log(`admit ${seen.manifest.id} failed: ${code} ${errorMessage(error).slice(0, 300)}`);
  return { ...failure(NOT_ADDED), code };
}

/** Under a free name, made from its title. The fields of `identity` are laid over its manifest. */
export async function admitHeld(
  area: Area,
  seen: SeenPackage,
  { destDir, identity }: { destDir: string; identity: StoredManifest },
): Promise<{ ok: true; dest: string } | ReviewFailure> {
  const fileOf = (stem: string) => path.join(destDir, stem + OSTREL_EXT);
  const isTaken = async (stem: string) => (await statSignature(fileOf(stem))) !== null;

  for (let tries = 0; tries < NAME_TRIES; tries++) {
    const dest = fileOf(await nextFreeStem(deriveStem(seen.manifest.title), isTaken));
    if (await isSymlinkAsync(dest)) return failure('The destination name is a link.');
    try {
      await addFinished(area, seen, dest, identity);
      return { ok: true, dest };
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') return whyNotAdmitted(area, seen, error);
    }
  }
  return failure('The SOP could not be given a free file name.');
}
