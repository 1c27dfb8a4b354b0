// What the review comes to, how far its screens are read, and the two ways out of it.

import { Check, TriangleAlert } from 'lucide-react';
import { counted } from '../../../../shared/counted.ts';
import type { ScanProgress } from '../../../../shared/video-import.ts';
import { useApp } from '../../../commands/context.ts';
import { cancelVideoReview } from '../../../commands/video.ts';
import { blurSummary, scanStatus } from '../../../rules/privacy-review/texts.ts';
import type { ReviewDesk } from '../../../state/privacy-review/desk.ts';
import { useStore } from '../../../state/store.ts';
import { Button } from '../../../ui/Button.tsx';
import { classes } from '../../../ui/classes.ts';
import { Icon } from '../../../ui/Icon.tsx';
import { ProgressRing } from '../../../ui/ProgressRing.tsx';

/**
 * Shows how far the screens are read, what the review adds up to, and the buttons that end or
 * retry it. The totals and the trust in each screen come from the desk's `view`, while boxes that
 * are still on their way come from `desk.edits`. Without a desk only Cancel is left, joined by Try
 * again when `onRetry` is given.
 */
export function ReadingStatus({ desk, scan }: { desk: ReviewDesk; scan: ScanProgress | null | undefined }) {
  const view = useStore(desk, (state) => state.view);
  const { done, warn, pct, text } = scanStatus(scan, view.frames.map(view.trustOf));
  return (
    <div className={classes('privacy-status', warn && 'privacy-warning')} role="status">
      {done ? <Icon of={warn ? TriangleAlert : Check} /> : <ProgressRing pct={pct} size={20} label={false} />}
      {text}
    </div>
  );
}

function Summary({ desk }: { desk: ReviewDesk }) {
  const { text, shown } = blurSummary(useStore(desk, ({ view }) => view.totals));
  // Counts just the drawn boxes that carry an error: of three drawn with one failed, `held` is 1.
  // The other two are not mentioned here.
  const held = useStore(desk.edits, ({ drawn }) => drawn.filter(({ error }) => error).length);
  return (
    <p className="privacy-summary muted">
      {text}
      {shown && <span className="privacy-warning"> · {shown}</span>}
      {held > 0 && <span className="privacy-warning"> · {counted(held, 'blur')} not added yet</span>}
    </p>
  );
}

function Continue({ desk }: { desk: ReviewDesk }) {
  const finishing = useStore(desk.edits, (state) => state.finishing);
  // True as long as a single screen is still 'waiting'. It changes the label alone: the button is
  // held back by `finishing`, so Continue can be pressed before the reading is over.
  const isReading = useStore(desk, ({ view }) => view.frames.some((t) => view.trustOf(t) === 'waiting'));
  return (
    <Button kind="ink" size="large" disabled={finishing} onClick={desk.edits.finish}>
      {finishing && isReading ? 'Finishing your blurs…' : 'Continue'}
    </Button>
  );
}

/** Without a desk the review could not be opened. */
export function ReviewFooter({ desk, onRetry }: { desk?: ReviewDesk; onRetry?(): void }) {
  const app = useApp();
  // Read at the moment of the click, not followed. Rows and drawn boxes are added up, so 3 rows
  // and 2 drawn boxes give 5, and a review that never opened gives 0.
  const blurs = () => (desk ? desk.get().view.rows.length + desk.edits.get().drawn.length : 0);
  return (
    <div className="privacy-footer">
      {desk && <Summary desk={desk} />}
      <Button size="large" onClick={() => cancelVideoReview(app, blurs())}>
        Cancel
      </Button>
      {desk && <Continue desk={desk} />}
      {onRetry && (
        <Button kind="ink" size="large" onClick={onRetry}>
          Try again
        </Button>
      )}
    </div>
  );
}
