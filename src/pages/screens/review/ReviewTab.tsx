// The way to Review in the top bar, with how much waits there.

import { Inbox } from 'lucide-react';
import { useApp } from '../../commands/context.ts';
import { openArrivalsFor } from '../../commands/review/hall.ts';
import { reviewTabModel } from '../../rules/review/tab.ts';
import { useStore } from '../../state/store.ts';
import { Badge } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import './ReviewTab.css';

export function ReviewTab({ current }: { current: boolean }) {
  const app = useApp();
  const { review } = app.stores;
  // True only for an explicit 'none'. While the scope is still null the tab is shown, whereas
  // `useArrivalCaps` grants nothing during that time.
  const seesNothing = useStore(review, ({ scope }) => scope?.see === 'none');
  const sops = useStore(review, ({ items }) => items.length);
  const processes = useStore(review, (state) => state.processes.length);
  // Must stay below the hooks, which have to run in the same order at each drawing.
  if (seesNothing) return null;
  const { label, badge, procBadge, title } = reviewTabModel(sops, { processes });

  // The visible word and the count badges are hidden from screen readers, which get one hidden
  // text instead: the label and title when something is counted, or the label alone when both
  // badges are 0.
  return (
    <Button
      kind="quiet"
      icon={Inbox}
      className="review-tab"
      title={title}
      aria-current={current ? 'page' : undefined}
      onClick={() => openArrivalsFor(app)}
    >
      <span className="top-bar-word" aria-hidden>
        {label}
      </span>
      <span className="unseen">{badge + procBadge > 0 ? `${label}: ${title}` : label}</span>
      <span className="review-counts" aria-hidden>
        {badge > 0 && <Badge tone="marker">{badge}</Badge>}
        {procBadge > 0 && <Badge tone="process">{procBadge}</Badge>}
      </span>
    </Button>
  );
}
