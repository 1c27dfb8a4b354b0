// In the reader's rail: the SOPs that were linked to this one as related.

import { Unlink } from 'lucide-react';
import { useState } from 'react';
import { shownTitle } from '../../../shared/manifest.ts';
import type { RelatedSop } from '../../../shared/requests/duplicates.ts';
import { answerOf } from '../../commands/answer-of.ts';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import { jumpInReader } from '../../commands/leave.ts';
import { useReply } from '../../commands/use-reply.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { useStore } from '../../state/store.ts';
import { Button, IconButton } from '../../ui/Button.tsx';
import { RailSection } from '../versions/Rail.tsx';
import './RelatedSops.css';

export function RelatedSops({ id }: { id: string }) {
  const { bridge, stores } = useApp();
  // The tick is a dependency of the request, so the list is asked for again when it moves.
  // RelatedRow calls recompute on this same store after a link is removed.
  const tick = useStore(stores.duplicates, ({ recomputeTick }) => recomputeTick);
  const { reply } = useReply(id, () => bridge.dupRelated({ id }), [tick]);
  // No answer yet, a failed one and an empty list all draw nothing, so the rail never shows a bare
  // heading.
  if (!reply?.ok || reply.related.length === 0) return null;
  return (
    <RailSection title="Related SOPs">
      {reply.related.map((related) => (
        <RelatedRow key={related.id} id={id} related={related} />
      ))}
    </RailSection>
  );
}

function RelatedRow({ id, related }: { id: string; related: RelatedSop }) {
  const app = useApp();
  const mayUnlink = useLibraryRights().restructure;
  // The row goes from 'resting' to 'asking' on the icon, then to 'unlinking' on the confirmation,
  // and back to 'resting' by Cancel or by the reply.
  const [stage, setStage] = useState<'resting' | 'asking' | 'unlinking'>('resting');
  // Missing parts are dropped before joining: "Same task" and "Kim" give "Same task · linked by
  // Kim", one part alone has no dot, and none gives an empty string, which leaves out the
  // paragraph.
  const note = [related.why, related.by && `linked by ${related.by}`].filter(Boolean).join(' · ');

  // The stage returns to 'resting' whether or not the link was removed, so after a failure the
  // icon is there to try again. The row doesn't take itself away; it goes when the list is read
  // anew.
  async function unlink() {
    setStage('unlinking');
    const reply = await answerOf(app.bridge.dupUnlink({ id, otherId: related.id }), 'Could not remove the link');
    setStage('resting');
    if (reply.ok) app.stores.duplicates.recompute();
    else app.toast(reply.error ?? '');
  }

  // Cancel takes the focus when the question appears, so a second press of Enter doesn't remove
  // the link. It is disabled once the request is under way, since that can't be called back from
  // here. Icon and question both depend on the right to restructure, so losing it hides them at
  // any stage.
  return (
    <div className="related-sop">
      <div className="related-sop-line">
        <button
          type="button"
          className="related-sop-title grow cut"
          title="Open this related SOP"
          onClick={() => jumpInReader(app, related.id)}
        >
          <BlurredText text={shownTitle(related.title ?? '')} />
        </button>
        {mayUnlink && stage === 'resting' && (
          <IconButton
            icon={Unlink}
            size="small"
            label={`Remove link to ${related.title || 'this SOP'}`}
            title="Remove this link"
            onClick={() => setStage('asking')}
          />
        )}
      </div>
      {note && <p className="faint">{note}</p>}
      {mayUnlink && stage !== 'resting' && (
        <fieldset className="related-sop-line" aria-label="Confirm removing this link">
          <span className="grow">Remove link?</span>
          <Button size="small" autoFocus disabled={stage === 'unlinking'} onClick={() => setStage('resting')}>
            Cancel
          </Button>
          <Button kind="destroy" size="small" busy={stage === 'unlinking' && 'Removing…'} onClick={unlink}>
            Unlink
          </Button>
        </fieldset>
      )}
    </div>
  );
}
