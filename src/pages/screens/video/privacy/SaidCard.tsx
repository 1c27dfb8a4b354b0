// "What’s said": the speech that could be sent, with a pill in the place of each blurred word.

import { Fragment, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { counted } from '../../../../shared/counted.ts';
import type { SaidPlace } from '../../../../shared/privacy-review.ts';
import type { SpeechSegment } from '../../../../shared/recording.ts';
import { minuteClock } from '../../../../shared/video-import.ts';
import { useApp } from '../../../commands/context.ts';
import { BlurPill } from '../../../sheet/BlurredText.tsx';
import type { ReviewDesk } from '../../../state/privacy-review/desk.ts';
import { useStore, watchStore } from '../../../state/store.ts';
import { Button } from '../../../ui/Button.tsx';
import { classes } from '../../../ui/classes.ts';
import { usePickedWords } from './use-picked-words.ts';
import './SaidCard.css';

/**
 * Shows the transcript with a button at each place that is or can be blurred, and lets a selection
 * of words become a new blur. Clicking a mark sends its `op` to `desk.edits`, and picked words go
 * to `desk.addTextBlur`. The result comes back through the desk's `view`, which `useNewlyBlurred`
 * compares with the places it knew. Those it finds new are given the class 'is-new', by which
 * `showBlurredMark` finds them in the page.
 */
const NEW_FOR_MS = 2600;
const OUT_OF_SIGHT_PX = 24;

/** The spoken places that have just been blurred. */
function useNewlyBlurred(desk: ReviewDesk): SaidPlace[] {
  const { clock } = useApp();
  const [fresh, setFresh] = useState<SaidPlace[]>([]);
  useEffect(() => {
    const everyPlace = () => desk.get().view.rows.flatMap(({ said }) => said);
    // A place is known by its segment and start, such as "2:14", and not by whether it is on.
    // Switching a known place off and on again therefore does not make it new.
    const spotOf = ({ seg, start }: SaidPlace) => `${seg}:${start}`;
    // Starts with what is there when the card opens, so blurs that already exist are not
    // announced.
    let known = new Set(everyPlace().map(spotOf));
    return watchStore(
      desk,
      ({ view }) => view,
      () => {
        // Must be worked out before `known` is replaced in the next step, or nothing would ever
        // count as added.
        const added = everyPlace().filter((place) => place.on && !known.has(spotOf(place)));
        // Replaced, not added to: a place that goes away and later returns counts as new again.
        known = new Set(everyPlace().map(spotOf));
        // A change that adds nothing leaves the current highlight to run out by itself.
        if (added.length > 0) setFresh(added);
      },
    );
  }, [desk]);
  // What `clock.after` returns is handed to React as the cleanup. A new batch takes the place of
  // the one before and gets its own full time.
  useEffect(() => (fresh.length > 0 ? clock.after(NEW_FOR_MS, () => setFresh([])) : undefined), [fresh, clock]);
  return fresh;
}

/** A new one, else the first that lies further down, so that pressing again goes on through them. */
function showBlurredMark(transcript: HTMLElement): void {
  // `Paragraph` sets `aria-pressed` to the opposite of `on`, so "false" picks out the blurred
  // marks.
  const marks = [...transcript.querySelectorAll('.privacy-mark[aria-pressed="false"]')];
  const { top } = transcript.getBoundingClientRect();
  const mark =
    marks.find((each) => each.matches('.is-new')) ??
    marks.find((each) => each.getBoundingClientRect().top > top + OUT_OF_SIGHT_PX) ??
    marks[0];
  mark?.scrollIntoView({ block: 'center' });
}

export function SaidCard({ desk }: { desk: ReviewDesk }) {
  // The whole `view` is followed, because `Paragraph` reads `desk.get()` while it draws and does
  // not follow the desk itself.
  const view = useStore(desk, (state) => state.view);
  const flashing = useStore(desk, ({ rowToFlash }) => rowToFlash);
  const box = useRef<HTMLDivElement>(null);
  const fresh = useNewlyBlurred(desk);
  const { pick, take } = usePickedWords(box, desk.toast);
  const blurred = view.rows.flatMap(({ said }) => said).filter(({ on }) => on).length;
  const { transcript } = desk.material;

  // Brings the flashing row's first mark into sight, found by the `data-row` that `Paragraph`
  // writes. With 'nearest' a mark already in sight stays where it is, and a row with no spoken
  // place moves nothing.
  useEffect(() => {
    const row = desk.get().view.rowOf(flashing);
    if (row) box.current?.querySelector(`[data-row="${row.id}"]`)?.scrollIntoView({ block: 'nearest' });
  }, [desk, flashing]);

  // The pick button is drawn into `document.body`, at the pick's own `x` and `y`. Its mousedown is
  // stopped because a press would otherwise clear the selected text before the click comes to use
  // it.
  return (
    <section className="privacy-card" aria-label="What’s said">
      <header>
        <h2 className="grow">What’s said</h2>
        {blurred > 0 ? (
          <Button
            kind="quiet"
            size="small"
            title="Show where words are blurred in what is said"
            onClick={() => box.current && showBlurredMark(box.current)}
          >
            {counted(blurred, 'place')} blurred{fresh.length > 0 && ` · +${fresh.length} new`}
          </Button>
        ) : (
          <small className="faint">Select words to blur</small>
        )}
      </header>
      <div ref={box} className="privacy-transcript">
        {transcript.map((segment, seg) => (
          <Paragraph key={seg} segment={segment} marks={view.saidIn(seg)} fresh={fresh} desk={desk} />
        ))}
      </div>
      {transcript.length === 0 && <p className="privacy-note">Nothing is said in the parts that can be sent.</p>}
      {pick &&
        createPortal(
          <Button
            kind="ink"
            className="privacy-pick"
            style={{ left: pick.x, top: pick.y }}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => desk.addTextBlur(take(pick), true)}
          >
            {view.down ? 'Blur in what’s said' : 'Blur everywhere'}
          </Button>,
          document.body,
        )}
    </section>
  );
}

/**
 * `marks` belong to this segment alone, while `fresh` is the list for the whole card.
 */
interface ParagraphProps {
  segment: SpeechSegment;
  marks: SaidPlace[];
  fresh: SaidPlace[];
  desk: ReviewDesk;
}

/**
 * Cuts the text at its marks, so these must be in order and must not overlap. For "call Anna at
 * noon" with a mark from 5 to 9 it draws "call ", the mark, then " at noon". A blurred mark draws
 * a pill instead of its words, so they are not in the page. Without marks the last slice starts at
 * 0 and gives the full text.
 */
function Paragraph({ segment: { start, text }, marks, fresh, desk }: ParagraphProps) {
  const isNew = (mark: SaidPlace) => fresh.some(({ key }) => key === mark.key);
  return (
    <p className={classes(marks.some(isNew) && 'is-flashing')}>
      <time className="figure faint">{minuteClock(start)}</time>
      <span>
        {marks.map((mark, at) => (
          <Fragment key={mark.key}>
            {text.slice(marks[at - 1]?.end ?? 0, mark.start)}
            <button
              type="button"
              className={classes('privacy-mark', isNew(mark) && 'is-new')}
              data-row={desk.get().view.rowOf(mark.op.id)?.id}
              aria-pressed={!mark.on}
              title={mark.on ? 'Click to show' : 'Click to blur'}
              onClick={() => desk.edits.send(mark.op)}
            >
              {mark.on ? <BlurPill /> : text.slice(mark.start, mark.end)}
            </button>
          </Fragment>
        ))}
        {text.slice(marks.at(-1)?.end ?? 0)}
      </span>
    </p>
  );
}
