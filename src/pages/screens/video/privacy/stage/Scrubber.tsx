// Moves from screen to screen, and from one screen with a blur to the next.

import { ChevronLeft, ChevronRight } from 'lucide-react';
import { minuteClock } from '../../../../../shared/video-import.ts';
import { hereSummary, markPosition } from '../../../../rules/privacy-review/texts.ts';
import { stepAmong, stripMarks } from '../../../../rules/privacy-review/view.ts';
import { dotted } from '../../../../rules/video/clocks.ts';
import type { ReviewDesk } from '../../../../state/privacy-review/desk.ts';
import { useStore } from '../../../../state/store.ts';
import { Button, IconButton } from '../../../../ui/Button.tsx';

/**
 * Tells where the current screen stands and moves to another one. The arrows, the slider and the
 * two blur buttons all end in `desk.goTo` with an index, and the new index comes back from the
 * store to move the slider and the text. It follows the desk's whole state, so it draws again
 * whenever that changes.
 */
export function Scrubber({ desk }: { desk: ReviewDesk }) {
  const { view, index, t } = useStore(desk);
  // Indexes run from 0 to `count - 1`, and the labels add 1. With 12 screens the last index is 11,
  // shown as "Screen 12 of 12", and there the next button is off.
  const count = view.frames.length;
  // One list feeds the dots on the track, the steps from blur to blur and the position between the
  // two buttons, so the three agree.
  const marks = stripMarks(view);
  const { text, shown } = hereSummary(view.placesAt(t));
  // `shown` is left out here because it gets a colour of its own below. The title joins it on
  // again, for when the line is cut short.
  const rest = dotted(`of ${count}`, `${minuteClock(t)} in the recording`, text);
  // Steps over the indexes of the marked screens. If there is none in that direction, `?? index`
  // stays on the current screen, and without marks the button is off.
  const blurButton = (label: string, direction: 1 | -1) => (
    <Button
      kind="quiet"
      size="small"
      disabled={marks.length === 0}
      onClick={() =>
        desk.goTo(
          stepAmong(
            marks.map(({ i }) => i),
            index,
            direction,
          ) ?? index,
        )
      }
    >
      {label}
    </Button>
  );

  return (
    <>
      <div className="privacy-line">
        <IconButton
          size="small"
          icon={ChevronLeft}
          label="Previous screen"
          disabled={index === 0}
          onClick={() => desk.goTo(index - 1)}
        />
        <div className="privacy-track grow">
          <input
            type="range"
            min={0}
            max={count - 1}
            value={index}
            aria-label="Screens that will be sent"
            aria-valuetext={`Screen ${index + 1} of ${count}, at ${minuteClock(t)}`}
            onChange={(event) => desk.goTo(event.target.valueAsNumber)}
          />
          <span className="privacy-dots">
            {marks.map(({ i, left, state }) => (
              <i key={i} data-state={state} data-current={i === index || undefined} style={{ left }} />
            ))}
          </span>
        </div>
        <IconButton
          size="small"
          icon={ChevronRight}
          label="Next screen"
          disabled={index === count - 1}
          onClick={() => desk.goTo(index + 1)}
        />
      </div>
      <div className="privacy-line">
        <p className="grow cut" title={dotted(`Screen ${index + 1} ${rest}`, shown)}>
          <b>Screen {index + 1}</b> {rest}
          {shown && <span className="privacy-warning"> · {shown}</span>}
        </p>
        {blurButton('‹ Previous blur', -1)}
        <span>{markPosition(marks, index)}</span>
        {blurButton('Next blur ›', 1)}
      </div>
    </>
  );
}
