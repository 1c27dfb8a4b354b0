// The three ways to settle a pair.

import { useState } from 'react';
import type { DuplicateCandidate, SopCard } from '../../../shared/requests/duplicates.ts';
import { answerOf } from '../../commands/answer-of.ts';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import { deleteSop } from '../../commands/library.ts';
import { mergeSops } from '../../commands/versions/lineage.ts';
import { Button } from '../../ui/Button.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { SIDE_LABELS, type Side } from './StepComparison.tsx';

/**
 * Deleting, separating and merging each wait for their command and call onResolved only when it
 * succeeded, so a pair that was not settled stays on screen. Merging and deleting act on the
 * primary side, while separating treats both alike. Only separating reports its failure in the
 * error line here.
 */
const NOT_KEPT = 'Could not keep these two separate.';

interface PairActionsProps {
  cards: { a: SopCard; b: DuplicateCandidate };
  primary: Side;
  by: string | null;
  isMerging: boolean;
  setMerging(isMerging: boolean): void;
  onResolved(): void;
}

export function PairActions({ cards, primary, by, isMerging, setMerging, onResolved }: PairActionsProps) {
  const app = useApp();
  const { remove } = useLibraryRights();
  const [isSeparating, setSeparating] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // Makes the token and title that the commands take, with a name for an untitled SOP.
  const sopAt = (side: Side) => ({ token: cards[side].id, title: cards[side].title || 'Untitled' });
  const chosen = sopAt(primary);

  async function merge() {
    setMerging(true);
    // The primary SOP goes first and the other second: with 'b' as primary, b is first and a
    // second. The merging state is cleared even if the merge throws, and before onResolved, which
    // may take this pair off the screen.
    const isMerged = await mergeSops(app, chosen, sopAt(primary === 'a' ? 'b' : 'a')).finally(() => setMerging(false));
    if (isMerged) onResolved();
  }

  // The earlier error is cleared first, so that it does not stand beside a new attempt. The ids go
  // as a and b whichever side is primary. `trim` drops the blank that is left when the reply
  // brings no text of its own.
  async function separate() {
    setSeparating(true);
    setError(null);
    const request = { id: cards.a.id, otherId: cards.b.id, similarity: cards.b.score, by };
    const reply = await answerOf(app.bridge.dupKeepSeparate(request), '');
    setSeparating(false);
    if (reply.ok) onResolved();
    else setError(`${NOT_KEPT} ${reply.error}`.trim());
  }

  // Duplicates often have one title, so the question also says which side goes.
  async function deletePrimary() {
    if (await deleteSop(app, chosen.token, chosen.title, { which: SIDE_LABELS[primary] })) onResolved();
  }

  return (
    <>
      <ErrorLine error={error} />
      {remove && (
        <Button kind="danger" title={`Delete “${chosen.title}”`} disabled={isMerging} onClick={deletePrimary}>
          Delete
        </Button>
      )}
      <Button title="Keep these as two separate SOPs" disabled={isSeparating} onClick={separate}>
        Separate
      </Button>
      <Button
        kind="ink"
        title="Merge as a new version of the primary SOP"
        busy={isMerging && 'Merging…'}
        onClick={merge}
      >
        Merge
      </Button>
    </>
  );
}
