// One SOP or change that waits.

import { memo } from 'react';
import type { ArrivalItem } from '../../../shared/requests/review.ts';
import { useApp } from '../../commands/context.ts';
import { approveArrival, discardArrival } from '../../commands/review/decide.ts';
import { pullOut } from '../../commands/review/grouping.ts';
import { openHeldInReader } from '../../commands/review/hall.ts';
import { picturesOfSop } from '../../commands/review/thumbs.ts';
import { type ArrivalCardModel, arrivalCardModel } from '../../rules/review/cards.ts';
import { wasChecked } from '../../rules/video/phases.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { useStore } from '../../state/store.ts';
import { Chip, Disc } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import { Checkbox } from '../../ui/Checkbox.tsx';
import { classes } from '../../ui/classes.ts';
import { ArrivalFacts, Card, Note, Shot } from './Card.tsx';
import { useArrivalCaps } from './use-caps.ts';

/**
 * The hall passes `item` alone. A process card that is open passes all three, and `processId` then
 * changes the card's class, tells the model that it sits in a process, and lets Pull out appear.
 */
interface ArrivalCardProps {
  item: ArrivalItem;
  /** The open process that it is shown in, and its place there from 1. */
  processId?: string;
  number?: number;
}

/**
 * Used as the tooltip only when the label is exactly 'Copy'. A copy label with other words is its
 * own tooltip.
 */
const SYNC_COPY_NOTE =
  'A second copy of this draft, made while two computers were syncing. Open it to check it, and discard whichever you don’t need.';

/**
 * The spoken name of the card. Empty parts are dropped before joining, so no stray comma or full
 * stop is read out: title 'Reset router' with step label '5 steps', no change, no status and the
 * notice 'Check it' gives 'Reset router, 5 steps. Check it'.
 */
function nameOf({ title, change, stepLabel, statusLabel, notice, folderNote }: ArrivalCardModel): string {
  const facts = [title, change?.text, stepLabel, statusLabel].filter(Boolean).join(', ');
  return [facts, notice, folderNote].filter(Boolean).join('. ');
}

function Chips({ model }: { model: ArrivalCardModel }) {
  // The status chip appears for an item that waits, was read or carries a notice; otherwise the
  // status is heard only through the card's name. It loses its warning tone only when the item is
  // reviewed and not waiting, so an item with a notice that nobody has reviewed still warns.
  const { change, blurred, waiting, reviewed, wasRead, notice, statusLabel } = model;
  return (
    <>
      {change && (
        <Chip tone={change.kind === 'version' ? 'marker' : 'process'} title={change.title}>
          {change.text}
        </Chip>
      )}
      {blurred && <Chip>Blurs kept</Chip>}
      {(waiting || wasRead || notice) && <Chip tone={waiting || !reviewed ? 'warn' : undefined}>{statusLabel}</Chip>}
    </>
  );
}

/**
 * The hall draws again on changes anywhere in the review store, a typed search letter included.
 * `memo` lets a card whose `item`, `processId` and `number` are unchanged skip that, which is why
 * the card reads its own busy, selected and read state from the stores instead of taking them as
 * props.
 */
export const ArrivalCard = memo(function ArrivalCard({ item, processId, number }: ArrivalCardProps) {
  const app = useApp();
  const { review } = app.stores;
  const { id } = item;
  const caps = useArrivalCaps();
  // The `updatedAt` of the text that was last read here, or undefined if it was not read.
  // Approving sends this one first and falls back to the item's own, so the decision names the
  // text the user saw even if the list has since taken in a newer one.
  const readAt = useStore(review, (state) => state.reviewed.get(id));
  const busy = useStore(review, (state) => state.busy.has(id));
  const selected = useStore(review, (state) => state.selection.includes(id));
  const blurred = useStore(app.stores.video, ({ job }) => wasChecked(job, id));
  // `inProcess` tests against undefined, while the class and Pull out below test `processId` for
  // being non-empty.
  const model = arrivalCardModel(item, { caps, readAt, busy, blurred, inProcess: processId !== undefined });
  const { title, copyLabel, summary } = model;
  // Only the first picture is drawn, but the whole list goes to `Card`, which asks for them when
  // the card comes near.
  const pictures = picturesOfSop(item);

  const byline = (
    <>
      <span className="cut">{model.byline}</span>
      {copyLabel && <Chip title={copyLabel === 'Copy' ? SYNC_COPY_NOTE : copyLabel}>{copyLabel}</Chip>}
    </>
  );
  return (
    <Card
      model={model}
      pictures={pictures}
      className={classes(selected && 'arrival-selected', processId && 'arrival-in-process')}
      aria-label={nameOf(model)}
      count={model.stepLabel}
      onOpen={() => openHeldInReader(app, id)}
      onApprove={() => approveArrival(app, { id, updatedAt: readAt ?? item.updatedAt })}
      onDiscard={() => discardArrival(app, id)}
    >
      <Shot picture={pictures[0]} />
      {caps.createSop && (
        <Checkbox
          className="arrival-tick"
          label={`Select ${title}`}
          hideLabel
          title="Select to group into a process"
          checked={selected}
          onChange={() => review.toggleSelected(id)}
        />
      )}
      {number !== undefined && <Disc className="arrival-number">{number}</Disc>}
      <h3 title={title}>
        <BlurredText text={title} />
      </h3>
      <ArrivalFacts byline={byline} model={model} />
      <div className="arrival-chips">
        <Chips model={model} />
        {processId && model.actions.includes('pull-out') && (
          <Button
            kind="link"
            size="small"
            title="Take this SOP out of the process; it stays here on its own"
            disabled={busy}
            onClick={() => pullOut(app, processId, id)}
          >
            Pull out
          </Button>
        )}
      </div>
      {model.notice && <Note text={model.notice} />}
      <p className="arrival-summary muted" title={summary || undefined}>
        <BlurredText text={summary} />
      </p>
    </Card>
  );
});
