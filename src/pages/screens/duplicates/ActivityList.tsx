// The decisions that were taken on pairs so far, newest first.

import type { DupActivityEvent } from '../../../shared/requests/duplicates.ts';
import { useApp } from '../../commands/context.ts';
import { useReply } from '../../commands/use-reply.ts';
import { formatActivityTime } from '../../rules/dates.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { useStore } from '../../state/store.ts';
import { Chip } from '../../ui/Badges.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import './ActivityList.css';

/**
 * The past decisions are fetched through the bridge and shown one row each, in the order of the
 * reply. The fetch hangs on the recompute tick of the duplicates store, so a new tick brings the
 * list up to date while it is open. An action without a label here is shown by its raw name and
 * does not break the row.
 */
const DUP_ACTION_LABELS = new Map([
  ['merged', 'Merged'],
  ['keep-separate', 'Kept separate'],
  ['cross-referenced', 'Linked as related'],
  ['unlinked', 'Unlinked'],
]);

/**
 * An undefined reply means that the answer is still awaited. Any other reply without events is a
 * failure, while an empty list is a good answer with a sentence of its own: an empty array is
 * truthy, so the error line stays away.
 */
export function ActivityList() {
  const { bridge, stores } = useApp();
  const tick = useStore(stores.duplicates, ({ recomputeTick }) => recomputeTick);
  const { reply } = useReply('activity', bridge.dupActivity, [tick]);
  const events = reply?.ok ? reply.events : null;
  return (
    <div className="dups-list">
      <div className="dups-notes">
        <p className="muted">
          <span aria-hidden>◆ </span>
          <b>It learns as you go.</b> Every “merge” or “keep separate” teaches Ostrel your library — here’s the history.
        </p>
        {reply === undefined && <p className="muted">Loading the activity log…</p>}
        <ErrorLine error={reply !== undefined && !events ? 'Could not load the activity log.' : null} />
        {events?.length === 0 && (
          <p>No duplicate decisions yet. Merging or keeping separate a pair will show up here.</p>
        )}
      </div>
      <ul>
        {events?.map((event, index) => (
          <ActivityRow key={index} event={event} />
        ))}
      </ul>
    </div>
  );
}

/**
 * The fallbacks use `||`, so an empty title or name is replaced just like a missing one. Only a
 * merge gets the marker tone.
 */
function ActivityRow({ event: { action, titleA, titleB, by, at } }: { event: DupActivityEvent }) {
  return (
    <li className="dups-event">
      <Chip tone={action === 'merged' ? 'marker' : undefined}>{DUP_ACTION_LABELS.get(action) ?? action}</Chip>
      <p>
        <BlurredText text={titleA || 'Untitled'} />
        <span className="faint"> ↔ </span>
        <BlurredText text={titleB || 'Untitled'} />
      </p>
      <small className="faint">{`${by || 'Someone'} · ${formatActivityTime(at)}`}</small>
    </li>
  );
}
