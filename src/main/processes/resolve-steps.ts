// A step names its SOP by lineage. This finds what each step stands for in the library as it is listed now.

import { allDocs, type LibraryTree, type ListingRow, rowsByLineage } from '../../shared/listing.ts';
import { isUnsupportedStep, type Process, type SopStep } from '../../shared/process.ts';
import type { NoteStepView, SopStepView, UnsupportedStepView } from '../../shared/requests/processes.ts';

export type ResolvedSop = SopStepView<ListingRow, { from: string; to: string }>;
export type ResolvedStep = UnsupportedStepView | NoteStepView | ResolvedSop;

function resolveSop(step: SopStep, doc: ListingRow | undefined, librarySyncs: boolean): ResolvedSop {
  const { ref_lineage_id: refLineageId, title_snapshot: titleSnapshot, version_snapshot: from } = step;
  const named = { type: 'sop' as const, refLineageId, titleSnapshot, versionSnapshot: from };
  // A file that is still on its way does not tell its lineage: it could be anybody's.
  if (!doc) return { ...named, state: refLineageId && librarySyncs ? 'syncing' : 'missing', doc: null, drift: null };
  const to = doc.version;
  return { ...named, state: 'ok', doc, drift: from && to && from !== to ? { from, to } : null };
}

export function resolveProcessSteps({ steps }: Pick<Process, 'steps'>, tree: LibraryTree): ResolvedStep[] {
  const rows = rowsByLineage(tree);
  const librarySyncs = allDocs(tree).some((row) => row.syncing);
  return steps.map((step) => {
    if (isUnsupportedStep(step)) {
      const { type, _unsupportedIndex, title = '' } = step;
      return { type, state: 'unsupported', _unsupported: true, _unsupportedIndex, title };
    }
    if (step.type === 'text')
      return { type: 'text', state: 'ok', textTitle: step.text_title, textBody: step.text_body };
    return resolveSop(step, rows.get(step.ref_lineage_id ?? ''), librarySyncs);
  });
}
