// What was approved is a finished version. A program that ends in the middle of an approval can leave it a draft, and in
// the library a first version that is a draft is its maker's to change.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import { textOr } from '../../../shared/plain.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { docIdOrNull } from '../../packages/ids.ts';
import { finalizeTipRetrying } from '../../versions/changes/finalize-tip.ts';
import { manifestOrNull } from '../../versions/store.ts';
import { isNamedRightly, isPackageName, isPlainFile } from '../arrivals/held-sops.ts';
import type { Lookups } from '../lookups.ts';
import type { Area, ReviewSurroundings } from '../surroundings.ts';

const ID_LENGTH = 36;
const AT_ONCE = 4;

/** Answers whether it finished the version; never fails. */
export async function finishApproved(
  { area, documents, versions, log }: ReviewSurroundings,
  id: string,
  pkg: string,
): Promise<boolean> {
  const { packages, clock } = area();
  const finished = await finalizeTipRetrying(
    {
      ...packages,
      pkg,
      withLineageLock: (lineageId, work) => documents.lineageLocks.run(lineageId ?? id, work),
      changeTextFor: (tip) => versions.changeTextFor(tip, false),
    },
    { sleep: clock.sleep, log: (line) => log(`${id}: ${line}`) },
  );
  return finished.ok && finished.finalized;
}

/** Once in each run, for every SOP of the library that has left a note or a file in an owner folder. */
export function createLeftFinisher(around: ReviewSurroundings, lookups: Lookups) {
  const { index, probe } = around.library;
  const seen = new Set<string>();

  /** The draft of an SOP in the library, if an approval has given it the name that it was to have in the Trash. */
  async function recycleApproved(area: Area, file: string): Promise<void> {
    const manifest = (await isPlainFile(area, file)) && (await manifestOrNull(area, file));
    if (!manifest || isNamedRightly(file, manifest) || index.pathOf(textOr(manifest.id)) === null) return;
    await area.trash(file).catch((error: unknown) => around.log(`an approved draft stays: ${errorMessage(error)}`));
  }

  return async function finishLeft(dir: string): Promise<void> {
    if (!lookups.scope().land || seen.has(dir)) return;
    seen.add(dir);
    const area = around.area();
    const names = await area.files.readdir(dir).catch(() => []);
    await sideBySide(names.filter(isPackageName), AT_ONCE, (name) => recycleApproved(area, path.join(dir, name)));
    const ids = new Set(names.flatMap((name) => docIdOrNull(name.slice(0, ID_LENGTH)) ?? []));
    await sideBySide([...ids], AT_ONCE, async (id) => {
      const pkg = index.pathOf(id);
      if (pkg === null) return;
      // The listing has read it already.
      const { facts } = await probe(pkg);
      if (typeof facts === 'object' && facts.pending) await finishApproved(around, id, pkg);
    });
  };
}
