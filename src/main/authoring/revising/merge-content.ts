// The request that changes an existing SOP with new content: its refusals first, then one of three roads.

import { fieldsOf } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { MergeReply, MergeRequest } from '../../../shared/requests/authoring.ts';
import type { BuildContext } from '../../capture/builds/fragments.ts';
import { CHANGED_MEANWHILE } from '../../documents/saving/change-content.ts';
import { INVALID_ID } from '../../documents/sentences.ts';
import { isValidSlug } from '../../kit/safe-names.ts';
import { atWorkbench, type Workbench } from '../sources/builders.ts';
import { usesSession } from '../sources/read-sources.ts';
import type { AuthoringSurroundings } from '../surroundings.ts';
import { addContent } from './add-content.ts';
import { type Merge, readMerge } from './merge-request.ts';
import { replaceWithNewVersion } from './replace.ts';
import { buildReprocessFragment } from './reprocess.ts';

const VIEW_ONLY = 'This SOP is open in view-only mode and can’t be edited.';

async function mergeContentIntoDocument(
  around: AuthoringSurroundings,
  merge: Merge,
  context: BuildContext,
  workbench: Workbench,
): Promise<MergeReply> {
  const found = await around.documents.resolveActionTargetFor(merge.token, { hydrate: true, tag: 'merge-content' });
  if (!found.ok) return found;
  const { target } = found;
  // The places that the user chose mean other steps by now.
  const { updated_at, created_at } = target.tipManifest;
  // An SOP that was never updated is compared by its creation time. A null basedOn means that the
  // request names no state, and the test is skipped.
  if (merge.basedOn !== null && merge.basedOn !== (updated_at || created_at)) return CHANGED_MEANWHILE;
  const { author, signal } = context;
  // Adding leaves here and builds its own fragments. What follows is for replacing alone, which
  // works from the first source.
  if (merge.mode !== 'replace') return addContent(around, merge, target, { ...workbench, author, signal });

  const source = merge.specs[0]?.source ?? null;
  const fragment = await (source?.kind === 'reprocess'
    ? buildReprocessFragment(around, target.tipPath, context, workbench)
    : workbench.build(source, 'replace'));
  if (!fragment.ok) return fragment;
  // The last chance to cancel in this function: after it the new version is written.
  signal?.throwIfAborted();
  return replaceWithNewVersion(around, { ...merge, target, content: fragment.document, kind: source?.kind, author });
}

/**
 * The id is checked for its form before it is used to look anything up, and a refusal by admit
 * comes before a build is begun. The body is then read once, and the same merge serves the choice
 * of road, the session and the work.
 */
export async function mergeContent(around: AuthoringSurroundings, request: unknown): Promise<MergeReply> {
  const { targetId: token } = fieldsOf<MergeRequest>(request);
  if (!isValidSlug(token)) return failure(INVALID_ID);
  const refused = await around.versions.admit([token], VIEW_ONLY);
  if (refused) return refused;

  const merge = readMerge(token, request);
  const sources = merge.specs.map(({ source }) => source);
  return around.capture.runBuild(request, { usesSession: sources.some(usesSession) }, (context) => {
    // Kept as a function so that the work starts only when it is called, for a reprocess from
    // within stampMetadata.
    const run = () => atWorkbench(around, context, (bench) => mergeContentIntoDocument(around, merge, context, bench));
    // A reprocess writes back all that it read, so nothing may be saved in between.
    const isReprocess = merge.mode === 'replace' && sources[0]?.kind === 'reprocess';
    // The other roads run without this hold, so a save can come in while the model writes; they
    // are then refused instead of overwriting it.
    return isReprocess ? around.documents.stampMetadata({ tokens: [token] }, run) : run();
  });
}
