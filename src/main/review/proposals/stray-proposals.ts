// A proposal is found by its id alone. Two kinds of file hold text that no id leads to: a sync client's copy of a
// proposal, and one that its maker saved while somebody else published it. Each becomes a further proposal.

import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { textOr } from '../../../shared/plain.ts';
import { textsOfManifest } from '../../documents/working/baseline.ts';
import { digestOf } from '../../kit/file-digest.ts';
import { asUuid } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { underFreshId } from '../../versions/changes/change-log.ts';
import { hasSameContent } from '../../versions/commit/version-fields.ts';
import { removeSeen, startRun } from '../../versions/store.ts';
import type { Area } from '../surroundings.ts';

/** The id comes from the bytes, so that a second try, or a second computer, makes the same file. Answers that file. */
export async function moveToFreshId(area: Area, proposal: SeenPackage): Promise<string> {
  const fields = underFreshId(proposal.manifest, asUuid(await digestOf(proposal.file)));
  const file = path.join(path.dirname(proposal.file), fields.id + OSTREL_EXT);
  const run = startRun(area);
  await run.packages.stampInto(file, proposal, fields, 'absent').catch((error: unknown) => {
    if (errorCode(error) !== 'EEXIST') throw error;
  });
  await removeSeen(run, proposal);
  return file;
}

const addsNothing = (stray: SeenPackage, owner: SeenPackage): boolean =>
  hasSameContent(stray, owner) ||
  textsOfManifest(owner.manifest.edit_sessions).includes(textOr(stray.manifest.updated_at));

/** `ownerFile` is where the stray's id leads, if anywhere. Null when it held nothing of its own, and was removed. */
export async function settleStrayProposal(area: Area, file: string, ownerFile: string | null): Promise<string | null> {
  const stray = await area.packages.seePackage(file);
  const owner = ownerFile === null ? null : await area.packages.seePackage(ownerFile);
  if (!owner || !addsNothing(stray, owner)) return moveToFreshId(area, stray);
  await removeSeen(area, stray);
  return null;
}
