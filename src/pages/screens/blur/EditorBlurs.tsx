// The blurs of the SOP in the editor, for its rail.

import { useDeferredValue, useMemo } from 'react';
import { holdTextBlur, releaseTextBlur } from '../../commands/blur/panel.ts';
import { stepNumberIn } from '../../commands/blur/write.ts';
import { useApp } from '../../commands/context.ts';
import { type BlurPanelRow, mergeBlurRows } from '../../rules/blur/rows.ts';
import { countTextBlurHits, listTextPaths } from '../../rules/blur/text-blurs.ts';
import { useStore } from '../../state/store.ts';
import { BlursPanel } from './BlursPanel.tsx';

/**
 * Supplies the blurs panel with the open SOP's session. Typed texts go to that session as ops,
 * while replacing and undoing go through the hold and release commands. The counts by the rows
 * come from searching the document's texts for each blur, joined with what is held for it.
 */
const HOW = 'Type text above, or click a photo and drag a box with Blur. Either is blurred on every step.';

export default function EditorBlurs() {
  const app = useApp();
  const { blurs, openSop } = app.stores;
  const view = useStore(blurs.sop, (state) => state.view);
  const { held, notice } = useStore(blurs);
  const settling = useStore(openSop, (state) => state.settling > 0);
  const rows = mergeBlurRows([], view?.rows ?? [], []);
  // The texts are followed only while there are words to count, and never ahead of a key.
  const hasWords = rows.some(({ texts }) => texts.length > 0);
  // Being deferred, the document may lag behind typing for a moment, and the counts lag with it.
  // Without words it is null, so an edit of the SOP starts no new count.
  const doc = useDeferredValue(useStore(openSop, ({ activeDoc }) => (hasWords ? activeDoc : null)));
  // The map is keyed by the ids in the session's view, while the panel shows merged rows. `hitsOf`
  // therefore looks up `sopId` and not the merged row's own id.
  const hits = useMemo(() => {
    const entries = doc ? listTextPaths(doc) : [];
    return new Map(view?.rows.map((row) => [row.id, countTextBlurHits(entries, row, held.get(row.id))]));
  }, [doc, view, held]);

  const texts = {
    // A row the map does not hold is shown with zero hits and nothing held.
    hitsOf: ({ sopId = '' }: BlurPanelRow) => hits.get(sopId) ?? { n: 0, heldN: 0 },
    onReplace: (row: BlurPanelRow) => holdTextBlur(app, row),
    onUndo: (row: BlurPanelRow) => releaseTextBlur(app, row),
  };
  // As long as `settling` is above zero the whole panel is inert, so no blur can be added or
  // replaced from it meanwhile.
  return (
    <div inert={settling}>
      <BlursPanel
        rows={rows}
        texts={texts}
        word="step"
        sources={[{ session: blurs.sop, word: 'step', numberOf: (key) => stepNumberIn(openSop.get().activeDoc, key) }]}
        onText={(text) => blurs.sop.apply({ op: 'text', text })}
        notes={[notice || false, rows.length === 0 && HOW]}
      />
    </div>
  );
}
