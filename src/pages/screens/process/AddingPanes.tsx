// Both panes while SOPs are added: the library to pick from on the left, the SOP that is looked at on the right.

import { Check, Plus } from 'lucide-react';
import { useMemo } from 'react';
import { allDocs, type ListingRow } from '../../../shared/listing.ts';
import { useApp } from '../../commands/context.ts';
import { canBePicked, cancelAdding, finishAdding, pickSop } from '../../commands/process/edit.ts';
import { type AddPane, lineagesIn, previewSop } from '../../rules/process/process-edit.ts';
import { addedStepNumber, insertPointText } from '../../rules/process/step-rows.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { SopPicker } from './picker/SopPicker.tsx';
import { ReaderPane } from './ReaderPane.tsx';
import { stepCountOf, useProcess } from './use-process.ts';

/**
 * Lets SOPs be picked from the library while the chosen one is read beside it. Selecting a row
 * stores its id through previewSop, and AddingPreview looks that id up in the same listing. The
 * buttons of both panes call pickSop, and both judge by lineage, not by row id, whether an SOP is
 * already picked. Done and Cancel end the round through finishAdding and cancelAdding.
 */
const isPicked = (added: AddPane['added'], { lineage_id }: ListingRow) => added.includes(lineage_id ?? '');

const useListing = () => useStore(useApp().stores.library, ({ listing }) => listing);

export function AddingList({ pane: { afterIdx, added, previewId } }: { pane: AddPane }) {
  const app = useApp();
  const form = useProcess(({ edit }) => edit?.form);
  // The lineages that the form's steps already hold. They only change the label to “Add again”, so
  // the same SOP may stand in a process twice. Without an edit, an empty list of steps stands in.
  const inProcess = useMemo(() => lineagesIn(form ?? { steps: [] }), [form]);
  const where = insertPointText(afterIdx, useProcess(stepCountOf));

  // SopPicker calls this for its rows. The order of the tests matters: a row that can't be picked
  // gets no button, and a row picked in this round shows “Added” even if the process held it
  // before. Both buttons share one handler, so a second click goes to pickSop too.
  function addButton(row: ListingRow, tabIndex: number) {
    const shared = { size: 'small', tabIndex, onClick: () => pickSop(app, row) } as const;
    if (!canBePicked(row)) return null;
    if (isPicked(added, row)) {
      const words = { 'aria-label': `${row.title} added. Take it out`, title: 'Added. Select to take it out again.' };
      return (
        <Button {...shared} {...words} icon={Check} aria-pressed>
          Added
        </Button>
      );
    }
    return (
      <Button {...shared} icon={Plus} aria-label={`Add ${row.title}`} title="Add to the process">
        {inProcess.has(row.lineage_id) ? 'Add again' : 'Add'}
      </Button>
    );
  }

  return (
    <>
      <div className="process-adding-bar">
        <div className="grow">
          <b className="cut">Adding to {form?.title.trim() || 'this process'}</b>
          <span className="process-small">{added.length > 0 ? `${where} · ${added.length} added` : where}</span>
        </div>
        <Button onClick={() => cancelAdding(app)}>Cancel</Button>
        <Button kind="ink" onClick={() => finishAdding(app)}>
          Done
        </Button>
      </div>
      <SopPicker
        listing={useListing()}
        selectedId={previewId}
        onSelect={({ id }) => app.stores.process.change((edit) => previewSop(edit, id))}
        itemAction={addButton}
      />
    </>
  );
}

export function AddingPreview({ pane }: { pane: AddPane }) {
  const app = useApp();
  const listing = useListing();
  const { previewId } = pane;
  // Stays empty while there is no listing or when no document has the previewed id; the hint is
  // shown then.
  const row = useMemo(() => listing && allDocs(listing.tree).find(({ id }) => id === previewId), [listing, previewId]);
  if (!row) {
    return (
      <>
        <div className="process-pane-bar">
          <b>Preview</b>
        </div>
        <p className="process-hint">Select an SOP to read it here. Add as many as you need, then select Done.</p>
      </>
    );
  }
  const picked = isPicked(pane.added, row);
  // Worked out for picked and unpicked SOPs alike: the bar tells where a picked one will go, or
  // where this one would.
  const number = addedStepNumber(pane, row.lineage_id);
  return (
    <>
      <div className="process-pane-bar">
        <b className="grow cut">
          <BlurredText text={row.title} />
        </b>
        <span className="muted">
          {picked ? `Added. It goes in as step ${number} when you select Done.` : `Adds as step ${number}.`}
        </span>
        {canBePicked(row) && (
          <Button kind={picked ? 'soft' : 'ink'} icon={picked ? Check : Plus} onClick={() => pickSop(app, row)}>
            {picked ? 'Added' : 'Add'}
          </Button>
        )}
      </div>
      <ReaderPane key={row.id} docId={row.id} />
    </>
  );
}
