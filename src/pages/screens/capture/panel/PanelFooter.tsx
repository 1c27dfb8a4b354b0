// The ways out of a draft: built by the AI, built by hand, or given up.

import { Sparkles } from 'lucide-react';
import { buildNewDraftManually, NO_MANUAL_UPLOADS, submitNewDraft } from '../../../commands/capture/build.ts';
import { cancelAiDraft } from '../../../commands/capture/ending.ts';
import { buildResubmitManually, reprocessSop, submitResubmitDraft } from '../../../commands/capture/resubmit.ts';
import { useApp, useLibraryRights } from '../../../commands/context.ts';
import { createBlankSop } from '../../../commands/draft.ts';
import type { AiProcessDraft } from '../../../rules/capture/draft.ts';
import { draftSummary } from '../../../rules/capture/panel-rows.ts';
import { useStore } from '../../../state/store.ts';
import { Button } from '../../../ui/Button.tsx';

/**
 * Offers the ways to finish or leave a draft, and decides from its contents which are open. The
 * draft's mode picks the command behind Manual and Submit to AI: one pair builds a new SOP, the
 * other changes the existing one. This function returns the reason against a manual build, or null
 * where there is none, and that one value both disables the button and explains it.
 */
function whyNotManual({ items, order }: AiProcessDraft, hasBlurs: boolean): string | null {
  // Comes first, so a draft with an upload is refused for that reason whatever else it holds.
  if (items.some(({ kind }) => kind === 'upload')) return NO_MANUAL_UPLOADS;
  return order.length === 0 && !hasBlurs ? 'Add a screenshot or note first' : null;
}

/**
 * Submit to AI counts marked deletions as well as new entries, while Manual looks at entries and
 * blurs. With no entries, no blurs and one step marked, Submit sees 0 + 1 = 1 and is open, but
 * Manual stays disabled.
 */
export function PanelFooter({ draft, processing }: { draft: AiProcessDraft; processing: boolean }) {
  const app = useApp();
  const rights = useLibraryRights();
  const isNew = draft.mode === 'new';
  // False for a new draft whatever the store says, so blurs in an open SOP do not open the manual
  // build of another one.
  const hasBlurs = useStore(app.stores.openSop, (state) => !isNew && state.unwrittenBlurs);
  const noManual = whyNotManual(draft, hasBlurs);
  // Shown when nothing speaks against Manual. An empty order gets that far only with unwritten
  // blurs, hence the wording about saving them.
  const manualHint =
    draft.order.length === 0 ? 'Save the blurs on the existing steps' : 'Build the SOP yourself — no AI, no cost';
  return (
    <footer className="draft-foot" data-bottom-bar>
      <div>
        {isNew && (
          <Button kind="quiet" disabled={processing} onClick={() => createBlankSop(app)}>
            Start a blank SOP
          </Button>
        )}
        <Button kind="quiet" disabled={processing} onClick={() => cancelAiDraft(app)}>
          Cancel
        </Button>
      </div>
      <p className="muted cut" role="status">
        {draftSummary(draft)}
      </p>
      <div>
        {!isNew && rights.editLive && (
          <Button
            title="Rewrite every step description from this SOP’s photos — saved as a new version"
            disabled={processing}
            onClick={() => reprocessSop(app)}
          >
            Reprocess
          </Button>
        )}
        <Button
          title={noManual ?? manualHint}
          disabled={processing || noManual !== null}
          onClick={() => (isNew ? buildNewDraftManually(app) : buildResubmitManually(app))}
        >
          Manual
        </Button>
        <Button
          kind="ink"
          icon={Sparkles}
          busy={processing && 'Submitting…'}
          disabled={draft.order.length + draft.deletedRefs.length === 0}
          onClick={() => (isNew ? submitNewDraft(app) : submitResubmitDraft(app))}
        >
          Submit to AI
        </Button>
      </div>
    </footer>
  );
}
