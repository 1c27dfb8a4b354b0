// All the screens that will be sent, small, with their blurs and how far each could be read.

import { memo, useEffect, useRef, useState } from 'react';
import { clamp } from '../../../../shared/numbers.ts';
import type { ReviewPlace } from '../../../../shared/privacy-review.ts';
import { minuteClock } from '../../../../shared/video-import.ts';
import { coverBoxStyle } from '../../../rules/blur/view.ts';
import type { ScreenTrust } from '../../../rules/privacy-review/view.ts';
import type { ReviewDesk } from '../../../state/privacy-review/desk.ts';
import type { ScreenPicture } from '../../../state/privacy-review/pictures.ts';
import { useStore } from '../../../state/store.ts';
import { classes } from '../../../ui/classes.ts';
import { fractionsOf, Hatch } from './Hatch.tsx';
import './ReviewStrip.css';

/**
 * Draws a row of small screen buttons, each of which picks its own few values from the desk and
 * calls `desk.goTo` when clicked. An observer tells each thumbnail whether it is in sight, and
 * only then are its picture and boxes drawn. When the desk's index arrives at a thumbnail, that
 * thumbnail scrolls the strip to itself.
 */
const THUMB_WIDTH = 80;
const RING = 4;
/**
 * Used twice: the text ends the button's label, and having a key here is what gives a thumbnail
 * the 'is-doubted' class. A trust without an entry gets neither.
 */
const DOUBTS: Partial<Record<ScreenTrust, string>> = {
  unread: ', could not be read',
  quick: ', read quickly',
  unclear: ', could not be fully read',
};

/** Moves the strip alone: in a low window the stage would be scrolled out of sight with it. */
function scrollAlongTo(item: HTMLElement): void {
  const [own, strip] = [item.getBoundingClientRect(), item.parentElement?.getBoundingClientRect()];
  // The bounds are the least and the greatest scroll that show the whole item, and 0 is kept if it
  // lies between them. In a strip from 0 to 400, an item at 380 to 460 gives 64 and 376, so it
  // scrolls by 64. One at 100 to 180 gives -216 and 96, so nothing moves.
  if (strip) item.parentElement?.scrollBy(clamp(0, own.right + RING - strip.right, own.left - RING - strip.left), 0);
}

export function ReviewStrip({ desk }: { desk: ReviewDesk }) {
  return (
    <ol className="privacy-strip" aria-label="Screens">
      {desk.material.frames.map((t, index) => (
        <Thumbnail key={t} desk={desk} t={t} index={index} />
      ))}
    </ol>
  );
}

/** There may be hundreds, so each follows only what it shows, and draws its boxes only while it is in sight. */
const Thumbnail = memo(({ desk, t, index }: { desk: ReviewDesk; t: number; index: number }) => {
  const item = useRef<HTMLLIElement>(null);
  const [isInSight, setInSight] = useState(false);
  // Compared inside the selector, so a move changes this value in the thumbnail that is left and
  // the one that is reached, not in the hundreds between.
  const isCurrent = useStore(desk, (state) => state.index === index);
  const trust = useStore(desk, ({ view }) => view.trustOf(t));
  const isJustRead = useStore(desk, ({ justRead }) => justRead?.includes(t) ?? false);
  // This and `hasShown` are followed out of sight too, since the dots below the button do not wait
  // for `isInSight`.
  const hasBlurred = useStore(desk, ({ view }) => view.placesAt(t).some(({ on }) => on));
  const hasShown = useStore(desk, ({ view }) => view.placesAt(t).some(({ on }) => !on));
  // Null means out of sight, and an empty list means in sight without blurs. The picture is drawn
  // for the second but not for the first.
  const places = useStore(desk, ({ view }) => (isInSight ? view.placesAt(t) : null));
  const picture = useStore(desk.pictures, ({ thumb }) => thumb.get(t));

  useEffect(() => {
    // Entries come in order of time, so the last one tells how things stand now. A thumbnail that
    // came and went in one batch ends as out of sight.
    const observer = new IntersectionObserver((entries) => setInSight(entries.at(-1)?.isIntersecting ?? false));
    if (item.current) observer.observe(item.current);
    return () => observer.disconnect();
  }, []);
  useEffect(() => {
    if (isCurrent && item.current) scrollAlongTo(item.current);
  }, [isCurrent]);

  // Only the current thumbnail has `tabIndex` 0, so Tab passes the strip in one stop however many
  // screens there are.
  return (
    <li ref={item}>
      <button
        type="button"
        className={classes('privacy-thumb', trust in DOUBTS && 'is-doubted', isJustRead && 'is-flashing')}
        data-trust={trust}
        tabIndex={isCurrent ? 0 : -1}
        aria-current={isCurrent || undefined}
        aria-label={`Screen ${index + 1}, ${minuteClock(t)}${DOUBTS[trust] ?? ''}`}
        onClick={() => desk.goTo(index)}
      >
        {picture && places && <SmallPicture picture={picture} places={places} />}
        <span className="privacy-thumb-number">{index + 1}</span>
      </button>
      <span className="privacy-dots">
        {hasBlurred && <i data-state="on" />}
        {hasShown && <i data-state="off" />}
      </span>
    </li>
  );
});

/**
 * The width is what a height of 45 px asks for: a picture of 1920 by 1080 becomes 80 px wide, the
 * same as `THUMB_WIDTH`. A wide one is held to 100% of its button.
 */
function SmallPicture({ picture, places }: { picture: ScreenPicture; places: ReviewPlace[] }) {
  return (
    <span className="privacy-thumb-picture" style={{ width: `min(100%, ${(45 * picture.w) / picture.h}px)` }}>
      <img src={picture.src} alt="" draggable={false} />
      {places.map(({ key, box, on }) => (
        <span
          key={key}
          className="privacy-box"
          data-state={on ? 'on' : 'off'}
          style={coverBoxStyle(fractionsOf(box, picture))}
        >
          {on && <Hatch rect={fractionsOf(box, picture)} picture={picture} scale={THUMB_WIDTH / picture.w} />}
        </span>
      ))}
    </span>
  );
}
