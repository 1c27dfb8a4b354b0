// The check before anything of a recording is sent. It draws its parts into the places that the import screen lends it.

import { useEffect, useEffectEvent, useState } from 'react';
import { createPortal } from 'react-dom';
import type { ScanProgress } from '../../../../shared/video-import.ts';
import { useApp } from '../../../commands/context.ts';
import { createReviewDesk, type ReviewDesk } from '../../../state/privacy-review/desk.ts';
import { followPrivacyReview } from '../../../state/privacy-review/follower.ts';
import { useStore } from '../../../state/store.ts';
import { ErrorLine } from '../../../ui/ErrorLine.tsx';
import { Loading } from '../../../ui/Spinner.tsx';
import { Toast } from '../../../ui/Toast.tsx';
import { BlursCard } from './BlursCard.tsx';
import { ReadingStatus, ReviewFooter } from './ReviewFooter.tsx';
import { ReviewStrip } from './ReviewStrip.tsx';
import { SaidCard } from './SaidCard.tsx';
import { ReviewStage } from './stage/ReviewStage.tsx';
import './VideoPrivacyReview.css';

/**
 * Opens the review, then draws its parts through portals into the elements in `hosts`. `Opening`
 * shows loading or an error until `useReviewDesk` has a desk, and `PrivacyReviewScreen` takes over
 * from there. A retry changes the key of `Opening`, which mounts it anew with a new follower. When
 * the review goes away, boxes not yet delivered are kept in the `video` store under the import's
 * id, and the next opening takes them up again.
 */
interface Props {
  scan: ScanProgress | null | undefined;
  hosts: Record<'stage' | 'strip' | 'slot' | 'said' | 'foot' | 'status', HTMLElement>;
  /** For the timeline: the current screen, and the screens of the selected blur. */
  onMarks(marks: { t: number; hashes: number[] }): void;
}

function useReviewDesk(): { desk: ReviewDesk | null; error: string } {
  const { bridge, clock, stores } = useApp();
  const { video } = stores;
  const [desk, setDesk] = useState<ReviewDesk | null>(null);
  const [error, setError] = useState('');
  useEffect(() => {
    const follower = followPrivacyReview(bridge);
    // Plain variables and not state: the callback and the cleanup below must see the desk as it is
    // now, while `desk` would stay as it was when the effect ran.
    let opened: ReviewDesk | undefined;
    let importId = '';
    const stop = follower.subscribe(() => {
      const { loaded, error } = follower.get();
      // Comes before the check for `loaded`, so that an opening that failed still reaches the
      // screen.
      setError(error);
      if (!loaded) return;
      // One desk serves the whole life of the effect. Later updates only pass through `follow`, so
      // they do not replace the desk and what it holds.
      if (!opened) {
        opened = createReviewDesk(loaded, bridge, clock);
        importId = loaded.id;
        // Boxes kept from an earlier opening are drawn again once, on the new desk, before it
        // follows its first state.
        for (const { t, rect } of video.takeDrawn(importId)) opened.edits.draw(t, rect);
      }
      opened.follow(loaded.state);
      setDesk(opened);
    });
    // The subscription ends first, so no late update can open a desk during the cleanup. The
    // undelivered boxes are asked for while the desk is still open. If none was opened there is
    // nothing to keep, and `importId` is still unset.
    return () => {
      stop();
      follower.close();
      if (opened) video.keepDrawn(importId, opened.edits.undelivered());
      opened?.close();
    };
  }, [bridge, clock, video]);
  return { desk, error };
}

export function VideoPrivacyReview(props: Props) {
  const [attempt, setAttempt] = useState(0);
  return <Opening key={attempt} {...props} onRetry={() => setAttempt(attempt + 1)} />;
}

function Opening({ onRetry, ...props }: Props & { onRetry(): void }) {
  const { desk, error } = useReviewDesk();
  if (desk) return <PrivacyReviewScreen desk={desk} {...props} />;
  const { stage, foot } = props.hosts;
  return (
    <>
      {createPortal(error ? <ErrorLine error={error} /> : <Loading>Opening the review…</Loading>, stage)}
      {error && createPortal(<ReviewFooter onRetry={onRetry} />, foot)}
    </>
  );
}

function PrivacyReviewScreen({ desk, scan, hosts, onMarks }: Props & { desk: ReviewDesk }) {
  const t = useStore(desk, (state) => state.t);
  // Undefined when no row is selected. The empty list is filled in inside the effect, since a new
  // `[]` made here would differ at each reading.
  const screens = useStore(desk, ({ view, selected }) => view.rowOf(selected)?.screens);
  const toast = useStore(desk, (state) => state.toast);
  // Calls the latest `onMarks` without being a dependency, so a parent that passes a new function
  // at each render does not set off the effect again.
  const tell = useEffectEvent(onMarks);
  useEffect(() => tell({ t, hashes: screens ?? [] }), [t, screens]);

  // The toast stays mounted when there is none: spreading null adds nothing, so the empty message
  // stands and `shown` is false.
  return (
    <>
      {createPortal(<ReadingStatus desk={desk} scan={scan} />, hosts.status)}
      {createPortal(<ReviewStage desk={desk} />, hosts.stage)}
      {createPortal(<ReviewStrip desk={desk} />, hosts.strip)}
      {createPortal(<BlursCard desk={desk} />, hosts.slot)}
      {createPortal(<SaidCard desk={desk} />, hosts.said)}
      {createPortal(<ReviewFooter desk={desk} />, hosts.foot)}
      <Toast toast={{ message: '', ...toast, shown: toast !== null }} />
    </>
  );
}
