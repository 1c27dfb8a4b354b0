// The blurs beside a capture's screenshots. In Capture Mode it also lists those on the SOP's own pictures.

import { Droplet, PanelRightClose, PanelRightOpen } from 'lucide-react';
import { useState } from 'react';
import { addCaptureText, captureTexts, replaceInCaptureTexts, undoInCaptureTexts } from '../../commands/blur/panel.ts';
import { stepNumberIn } from '../../commands/blur/write.ts';
import { useApp } from '../../commands/context.ts';
import { type BlurPanelRow, mergeBlurRows } from '../../rules/blur/rows.ts';
import { countTextBlurHits } from '../../rules/blur/text-blurs.ts';
import { useStore } from '../../state/store.ts';
import { Badge } from '../../ui/Badges.tsx';
import { IconButton } from '../../ui/Button.tsx';
import { BlursPanel, type PanelSource } from './BlursPanel.tsx';
import './BlursRail.css';

/**
 * Gathers what the blurs panel shows beside a capture: rows of the capture's session, queued ones,
 * and in a 'resubmit' draft also those of the SOP's session. That mode decides as well whether the
 * SOP becomes a second source, whether its notice is shown and how a typed text is added.
 * Counting, replacing and undoing work on the capture's texts through the panel commands. Folded,
 * the rail keeps only its buttons and the number of rows.
 */
const HOW = Object.freeze({
  feed: 'Click Blur on a screenshot and drag a box. Words under it are blurred on every screenshot.',
  draft: 'Click Blur on a screenshot and drag a box, or type text above. Either is blurred on every screenshot.',
  empty: 'Type text above to blur it on every screenshot you take, or click Blur on a screenshot and drag a box.',
});
/**
 * Appears only when there are both rows and screenshots; without rows its place is taken by one of
 * the hints above.
 */
const WHOLE = 'Screenshots are sent whole. A frame marks what the step will show.';
const UPLOADS = 'Uploaded pictures and files are sent as they are.';

export function BlursRail() {
  const app = useApp();
  const { blurs, capture, places, openSop } = app.stores;
  const [isOpen, setOpen] = useState(true);
  const { frames, processing } = useStore(capture);
  const draft = useStore(places, (state) => state.aiProcess);
  const { queued, replaced, notice } = useStore(blurs);
  const withSop = draft?.mode === 'resubmit';
  const ofCapture = useStore(blurs.capture, ({ view }) => view?.rows);
  // Outside 'resubmit' this yields undefined, so the SOP's blurs stay out of the merged list even
  // when that session has some.
  const ofSop = useStore(blurs.sop, ({ view }) => (withSop ? view?.rows : undefined));
  // Merged before the folded return, since the badge there shows the same count as the open panel.
  const rows = mergeBlurRows(ofCapture ?? [], ofSop ?? [], queued);

  const fold = (
    <IconButton
      icon={isOpen ? PanelRightClose : PanelRightOpen}
      label={isOpen ? 'Collapse the side panel' : 'Expand the side panel'}
      title={isOpen ? 'Collapse' : 'Expand'}
      onClick={() => setOpen(!isOpen)}
    />
  );
  // Stands below the hooks of this component, which React needs in the same order in both states.
  // Being folded also spares the gathering of texts.
  if (!isOpen) {
    return (
      <aside className="blurs-rail blurs-rail-folded" aria-label="Your blurs">
        {fold}
        <IconButton icon={Droplet} label="Blurs" title="Show blurs" onClick={() => setOpen(true)} />
        {rows.length > 0 && <Badge>{rows.length}</Badge>}
      </aside>
    );
  }

  const entries = captureTexts(app);
  const texts = {
    // `n` counts hits in the present texts, and `heldN` adds up what was already replaced for this
    // row. Held entries with 2 and 1 give 3; a row without any gives 0.
    hitsOf: (row: BlurPanelRow) => ({
      n: countTextBlurHits(entries, row).n,
      heldN: (replaced.get(row.id) ?? []).reduce((total, { n }) => total + n, 0),
    }),
    onReplace: (row: BlurPanelRow) => void replaceInCaptureTexts(app, row),
    onUndo: (row: BlurPanelRow) => undoInCaptureTexts(app, row),
  };
  const sources: PanelSource[] = [{ session: blurs.capture, word: 'screenshot' }];
  if (withSop) {
    sources.push({ session: blurs.sop, word: 'step', numberOf: (key) => stepNumberIn(openSop.get().activeDoc, key) });
  }
  // Having no screenshots comes first: an open draft with none still gets 'empty'. With three
  // screenshots it is 'draft' or 'feed', depending on whether there is a draft.
  const how = HOW[frames.length === 0 ? 'empty' : draft ? 'draft' : 'feed'];
  const hasUploads = draft?.items.some(({ kind }) => kind === 'upload') ?? false;
  // While the capture is processing, the open rail is inert, so nothing in it can be clicked or
  // focused.
  return (
    <aside className="blurs-rail" aria-label="Your blurs" inert={processing}>
      <BlursPanel
        sources={sources}
        rows={rows}
        texts={texts}
        word={withSop ? 'picture' : 'screenshot'}
        tools={fold}
        onText={(text) => addCaptureText(app, text, withSop)}
        notes={[
          rows.length === 0 ? how : frames.length > 0 && WHOLE,
          hasUploads && UPLOADS,
          withSop && (notice || false),
        ]}
      />
    </aside>
  );
}
