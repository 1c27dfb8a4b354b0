// The screenshots of the running session, in their order.

import { useEffect, useRef } from 'react';
import { counted } from '../../../shared/counted.ts';
import { addDraftFiles, openDraft } from '../../commands/capture/staging.ts';
import { useApp } from '../../commands/context.ts';
import { frameKey } from '../../rules/capture/staged-order.ts';
import { useStore } from '../../state/store.ts';
import { Chip } from '../../ui/Badges.tsx';
import { BlursRail } from '../blur/BlursRail.tsx';
import { CaptureCard } from './CaptureCard.tsx';
import { KeptText } from './KeptText.tsx';
import { ShortcutKeys } from './ShortcutKeys.tsx';
import { usePastedPictures } from './use-pasted-pictures.ts';
import './CaptureFeed.css';

/**
 * Lists the running session's screenshots as numbered cards and puts the blurs rail beside them
 * once there is at least one. Frames and the processing flag come from the capture store, and
 * while processing the cards are inert. A new screenshot is scrolled into view. Pasted pictures do
 * not join this list: they open a draft and are added there.
 */
function NothingYet() {
  return (
    <div className="capture-feed-empty">
      <h2>No captures yet.</h2>
      <p>
        Use <ShortcutKeys slot="primary" /> or <ShortcutKeys slot="secondary" /> to capture a screenshot,
      </p>
      <p>
        or click <b>Take screenshot</b> above.
      </p>
    </div>
  );
}

export function CaptureFeed() {
  const app = useApp();
  const frames = useStore(app.stores.capture, (capture) => capture.frames);
  const processing = useStore(app.stores.capture, (capture) => capture.processing);
  const list = useRef<HTMLDivElement>(null);
  // Starts with the count at mounting, so opening the feed on an existing session does not scroll.
  const countShown = useRef(frames.length);

  useEffect(() => {
    // Going from 3 to 4 scrolls to the last card, while going from 4 to 3 just records the new
    // count. Reordering leaves the length alone and does not run this. With 'nearest', a card
    // already in full view does not move the page.
    if (frames.length > countShown.current) list.current?.lastElementChild?.scrollIntoView({ block: 'nearest' });
    countShown.current = frames.length;
  }, [frames.length]);

  // Only a draft can hold pictures beside the screenshots; it takes the session along.
  usePastedPictures((files) => {
    // The draft is opened first, but its result is not awaited: only what `openDraft` does
    // synchronously is done when the files are added.
    void openDraft(app);
    addDraftFiles(app, files);
  });

  // Cards are keyed by frame and not by position, so an open window or a half-written note moves
  // along with its screenshot. The number is the position plus one and changes with each reorder.
  return (
    <div className="beside-blurs">
      <section className="capture-feed" aria-label="Capture Session">
        <header>
          <h1>Capture Session</h1>
          <span className="muted">{counted(frames.length, 'capture')}</span>
          <Chip tone="marker">Active</Chip>
        </header>
        <KeptText />
        {frames.length === 0 && <NothingYet />}
        <div className="capture-feed-cards" ref={list} inert={processing}>
          {frames.map((frame, at) => (
            <CaptureCard key={frameKey(frame)} frame={frame} number={at + 1} count={frames.length} />
          ))}
        </div>
      </section>
      {frames.length > 0 && <BlursRail />}
    </div>
  );
}
