// The buttons of a draft that is open outside the hall: in the reader, in the editor or on the process page.

import { useEffect } from 'react';
import type { HeldProcessFacts } from '../../../shared/requests/review.ts';
import type { DocumentView } from '../../../shared/sop-view.ts';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import {
  approveArrival,
  approveHeldProcess,
  discardArrival,
  discardHeldProcess,
} from '../../commands/review/decide.ts';
import { discardProposedVersion, publishPendingProposal } from '../../commands/review/proposals.ts';
import { approveLabel, groupArrivals, WAITING_LABEL } from '../../rules/review/cards.ts';
import { useStore } from '../../state/store.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import { useArrivalCaps } from './use-caps.ts';

/**
 * The chip and buttons shared by SOPs and processes; the callers supply only what approving and
 * discarding mean. Without `createSop` the chip stands alone. An item that already waits for
 * approval can be approved only by somebody with `land`, since sending it for approval again would
 * change nothing, while discarding stays open to both.
 */
function HeldActions({
  id,
  waiting,
  onApprove,
  onDiscard,
}: {
  id: string;
  waiting: boolean;
  onApprove(): void;
  onDiscard(): void;
}) {
  const { createSop, land } = useArrivalCaps();
  // Busy is kept by id in the review store, so a decision begun on the card in the hall also
  // disables these buttons.
  const busy = useStore(useApp().stores.review, (review) => review.busy.has(id));
  return (
    <>
      <Chip tone={waiting ? 'warn' : undefined} className="sop-state">
        {waiting ? WAITING_LABEL : 'In Review'}
      </Chip>
      {createSop && (
        <>
          <Button kind="quiet" disabled={busy} onClick={onDiscard}>
            Discard
          </Button>
          <Button disabled={busy || (waiting && !land)} onClick={onApprove}>
            {approveLabel(land)}
          </Button>
        </>
      )}
    </>
  );
}

/** They stand beside the text, so it has been read once they do. */
export function HeldSopActions({ id, doc: { updated_at: updatedAt } }: { id: string; doc: DocumentView }) {
  const app = useApp();
  const { review } = app.stores;
  // An id that is not in the list counts as not waiting, and the chip then says 'In Review'.
  const waiting = useStore(review, ({ items }) => items.some((item) => item.id === id && item.waiting));
  // Runs again when the text's `updated_at` changes, so the mark names the text now on screen.
  // `ArrivalCard` reads this mark back as `readAt` and approves with it.
  useEffect(() => review.markReviewed(id, updatedAt), [review, id, updatedAt]);
  const approve = () => approveArrival(app, { id, updatedAt });
  return <HeldActions id={id} waiting={waiting} onApprove={approve} onDiscard={() => discardArrival(app, id)} />;
}

export function HeldProcessActions({
  held: { id, waiting },
  title,
  updatedAt,
}: {
  held: HeldProcessFacts;
  title: string;
  updatedAt: string;
}) {
  const app = useApp();
  // Reads the store when pressed, not when drawn, so the members are those listed at that moment.
  // They come from the same grouping rule as the hall's; a process that is not among the groups is
  // approved with an empty member list.
  function approve() {
    const { items, processes } = app.stores.review.get();
    const group = groupArrivals(items, processes).groups.find((one) => one.id === id);
    void approveHeldProcess(app, { id, updatedAt, members: group?.members ?? [] });
  }
  const discard = () => discardHeldProcess(app, { id, title, members: [] });
  // Here `waiting` is a value or null, not a boolean, so anything but null counts as waiting.
  return <HeldActions id={id} waiting={waiting !== null} onApprove={approve} onDiscard={discard} />;
}

/**
 * Publishing and discarding follow separate library rights, so a user may see one button, both or
 * neither. The small size also leaves out the chip, for places that need only the buttons.
 */
export function ProposalActions({
  doc: { id, version, updated_at },
  size,
}: {
  doc: Pick<DocumentView, 'id' | 'version' | 'updated_at'>;
  size?: 'small';
}) {
  const app = useApp();
  const { publish, remove } = useLibraryRights();
  // One flag for the whole versions store, not one for each id: while it is set, these buttons are
  // disabled for whichever proposal is shown.
  const busy = useStore(app.stores.versions, (versions) => versions.busy);
  // A view without an id has nothing to publish or discard. The check stands after the hooks
  // because React needs the same hooks to run at each drawing.
  if (id === null) return null;
  return (
    <>
      {!size && (
        <Chip tone="warn" className="sop-state">
          Proposed
        </Chip>
      )}
      {remove && (
        <Button kind="quiet" size={size} disabled={busy} onClick={() => discardProposedVersion(app, { id, version })}>
          Discard
        </Button>
      )}
      {publish && (
        <Button size={size} disabled={busy} onClick={() => publishPendingProposal(app, { id, version, updated_at })}>
          Publish
        </Button>
      )}
    </>
  );
}
