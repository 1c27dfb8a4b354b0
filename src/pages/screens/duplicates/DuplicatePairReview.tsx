// One pair: why it was flagged, its steps side by side, and the decision. Everything below the search is made anew for
// each pair, so that no late reply and no earlier choice can reach another.

import { type ReactNode, useMemo, useState } from 'react';
import {
  DEFAULT_THRESHOLD,
  DUP_THRESHOLD_FLOOR,
  type DuplicateCandidate,
  type SopCard,
} from '../../../shared/requests/duplicates.ts';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import { scanScope } from '../../commands/duplicates.ts';
import { useReply } from '../../commands/use-reply.ts';
import { alignmentCounts, alignSteps } from '../../rules/duplicates/align-steps.ts';
import { type DupSelection, similarityPercent } from '../../rules/duplicates/queue.ts';
import { useStore } from '../../state/store.ts';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Loading } from '../../ui/Spinner.tsx';
import { Explanation, type Explanations } from './Explanation.tsx';
import { PairActions } from './PairActions.tsx';
import { type Side, SideHeaders, StepRows } from './StepComparison.tsx';
import './DuplicatePairReview.css';

/**
 * For one SOP the candidates are searched, one of them is chosen as the other side, and Pair loads
 * both documents, aligns their steps and offers the decision. The search runs at the lowest
 * threshold and the stricter limit is applied here, so a candidate below the limit can be told
 * from none at all. A decision travels back up through onResolved, which hides the candidate at
 * once and asks the store to recompute. The next fitting candidate can then take its place without
 * a new selection.
 */
interface ReviewProps {
  selection: DupSelection;
  folderRel: string;
  /** Who decides. */
  by: string | null;
}

/**
 * The order of the checks matters: first no candidates at all, then a chosen one that is gone, and
 * last candidates that are there but fall short. With a threshold of 0.8 and a single candidate at
 * 0.7 that has no matching title, the last sentence speaks of 80%.
 */
function whyNoPair(candidates: readonly DuplicateCandidate[], otherId: string | null, threshold: number): string {
  if (candidates.length === 0) return 'Nothing left to review here. These may have just been merged or resolved.';
  if (otherId && !candidates.some(({ id }) => id === otherId))
    return 'This pair is no longer flagged. Pick another in the list.';
  return `No possible duplicates at ${similarityPercent(threshold)}% or above.`;
}

/**
 * The screen keys this by the SOP's id, so two pairs with the same first SOP share one instance,
 * and the explanations and settled ids outlive a change of otherId.
 */
export function DuplicatePairReview({ selection: { id, otherId, seed }, folderRel, by }: ReviewProps) {
  const { bridge, stores } = useApp();
  const tick = useStore(stores.duplicates, ({ recomputeTick }) => recomputeTick);
  const ask = () => bridge.dupFind({ id, threshold: DUP_THRESHOLD_FLOOR, ...scanScope(folderRel) });
  const { reply, loading } = useReply(id, ask, [folderRel, tick, otherId]);
  // Kept here and not in Explanation, which is made anew for each pair: coming back to an earlier
  // pair finds its sentence again. The map is changed in place, which by itself renders nothing.
  const [explanations] = useState<Explanations>(() => new Map());
  // Candidates decided on in this instance. They are filtered out of every reply, so an older
  // reply that still lists one cannot bring it back.
  const [settled, setSettled] = useState<readonly string[]>([]);

  function onResolved(candidateId: string) {
    setSettled((ids) => [...ids, candidateId]);
    stores.duplicates.recompute();
  }

  const threshold = seed ?? DEFAULT_THRESHOLD;
  const candidates = reply?.ok ? reply.candidates.filter((candidate) => !settled.includes(candidate.id)) : [];
  // A matching title lets a candidate in below the threshold: at 0.8, one with 0.7 passes only
  // with titleMatch. Without an otherId the id is compared with itself, so the first fitting
  // candidate in the order of the reply is taken.
  const other = candidates.find((it) => (it.score >= threshold || it.titleMatch) && it.id === (otherId ?? it.id));

  function content(): ReactNode {
    // Asked before `loading`, so a pair at hand stays on screen, with the user's choices in it,
    // while the search is repeated. The key on Pair resets the primary side and the merging state
    // when another candidate follows.
    if (reply?.ok && other) {
      // The id that was searched for takes the place of any id in the reply's target, so loading,
      // explaining and deciding all use the same one.
      const target = { ...reply.target, id };
      return (
        <Pair
          key={other.id}
          target={target}
          other={other}
          by={by}
          explanations={explanations}
          onResolved={() => onResolved(other.id)}
        />
      );
    }
    if (loading) return <Loading>Checking your library…</Loading>;
    // An SOP that is not found is no failure: its candidates are empty, and whyNoPair says that
    // nothing is left to review.
    const failed = !reply || (!reply.ok && reply.reason !== 'not-found');
    return (
      <div className="dups-say">
        {failed ? <ErrorLine error="Could not check for duplicates." /> : whyNoPair(candidates, otherId, threshold)}
      </div>
    );
  }

  return (
    <section className="dups-pane" aria-label="Duplicate pair">
      {content()}
    </section>
  );
}

interface PairProps extends Pick<ReviewProps, 'by'> {
  target: SopCard;
  other: DuplicateCandidate;
  explanations: Explanations;
  onResolved(): void;
}

/**
 * The primary side and the merging state live here because the headers and the buttons both need
 * them: the side chosen above is the one the buttons act on, and the choice is locked during a
 * merge.
 */
function Pair({ target, other, by, explanations, onResolved }: PairProps) {
  const { bridge } = useApp();
  const { restructure } = useLibraryRights();
  const [primary, setPrimary] = useState<Side>('a');
  const [isMerging, setMerging] = useState(false);
  // Another score means that somebody has changed the text.
  const load = () => Promise.all([bridge.documentLoad(target.id), bridge.documentLoad(other.id)]);
  const { reply } = useReply('both', load, [other.score]);
  // The steps are aligned again only for a new reply, not when the primary side changes. If either
  // document fails to load the result is null, and neither the sheet nor the counts are shown,
  // since half a comparison would mark every step as missing.
  const compared = useMemo(() => {
    const [a, b] = reply ?? [];
    return a?.ok && b?.ok ? { docs: { a, b }, rows: alignSteps(a.steps, b.steps) } : null;
  }, [reply]);
  const cards = { a: target, b: other };
  const counts = compared && alignmentCounts(compared.rows);

  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by the keys */}
      <section className="dup-desk" aria-label="Comparison" tabIndex={0}>
        <Explanation key={other.score} id={target.id} other={other} known={explanations} />
        {reply === undefined && <Loading>Loading both SOPs to compare…</Loading>}
        <ErrorLine error={reply !== undefined && !compared ? 'Could not load both SOPs to compare.' : null} />
        {compared && (
          <div className="dup-sheet">
            <SideHeaders
              cards={cards}
              docs={compared.docs}
              choice={restructure ? { primary, disabled: isMerging, onChange: setPrimary } : null}
            />
            <StepRows {...compared} />
          </div>
        )}
      </section>
      <footer className="dup-footer" data-bottom-bar>
        <div className="grow">
          <p className="dup-legend">
            <span>≈ Matching</span>
            <span>≠ Differs</span>
            <span>+ Only in one</span>
          </p>
          {counts && <p>{`${counts.match} matching · ${counts.differ} differ · ${counts.only} only in one`}</p>}
        </div>
        {restructure && (
          <PairActions
            cards={cards}
            primary={primary}
            by={by}
            isMerging={isMerging}
            setMerging={setMerging}
            onResolved={onResolved}
          />
        )}
      </footer>
    </>
  );
}
