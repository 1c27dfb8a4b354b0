// The boxes on the current screen: the review's places, and those that are drawn but not in the review yet.

import { Eye, EyeOff, X } from 'lucide-react';
import type { ReviewPlace } from '../../../../../shared/privacy-review.ts';
import { coverBoxStyle } from '../../../../rules/blur/view.ts';
import type { ReviewDesk } from '../../../../state/privacy-review/desk.ts';
import type { DrawnBox } from '../../../../state/privacy-review/edits.ts';
import type { ScreenPicture } from '../../../../state/privacy-review/pictures.ts';
import { useStore } from '../../../../state/store.ts';
import { Button } from '../../../../ui/Button.tsx';
import { classes } from '../../../../ui/classes.ts';
import { fractionsOf, Hatch } from '../Hatch.tsx';

/** Of a box this near the picture's edge, the tools stand on the other side. */
const NEAR = { top: 0.09, left: 0.2 };

/**
 * What both kinds of box are given. `picture` is undefined while the screen loads, and `scale` is
 * passed on to the hatch.
 */
interface Shown {
  desk: ReviewDesk;
  picture: ScreenPicture | undefined;
  scale: number;
}

/**
 * The review's places wait for the picture, because `fractionsOf` needs its size to turn their
 * boxes into fractions. Drawn boxes are already in fractions, so they show at once.
 */
export function StageBoxes({ t, ...shown }: Shown & { t: number }) {
  const { desk, picture } = shown;
  const places = useStore(desk, ({ view }) => view.placesAt(t));
  // Filtered after the selector, which hands back the stored list itself. A filter inside it would
  // make a new list at each reading.
  const drawn = useStore(desk.edits, (state) => state.drawn).filter((box) => box.t === t);
  return (
    <>
      {picture && places.map((place) => <PlaceBox key={place.key} {...shown} picture={picture} place={place} />)}
      {drawn.map((box) => (
        <UnaddedBox key={box.k} {...shown} box={box} />
      ))}
    </>
  );
}

function PlaceBox({ desk, picture, scale, place }: Shown & { picture: ScreenPicture; place: ReviewPlace }) {
  const { view, rowToFlash, fresh } = useStore(desk);
  const { on, op, spot } = place;
  const rect = fractionsOf(place.box, picture);
  // Undefined when the place belongs to no row. It can then still be switched, but has no Remove
  // button.
  const row = view.rowOf(op.id);
  // Shared by the face and the Show or Blur button. Nothing is switched here: the box looks
  // different once `place` arrives with another `on`.
  const flip = () => desk.edits.send(op);
  const title = on ? 'Click to show. Drag to draw a bigger blur.' : 'Click to blur';
  // The face covers the box, yet a drag can start on it: the stage catches the pointer and clicks
  // the button itself if the press moved less than 4 px. Presses on the tools are left alone by
  // the stage, so those get their own clicks. The tools change sides near an edge: a box with its
  // top at 0.05 is under 0.09 and has them below, and one with its left at 0.25 is not under 0.2
  // and keeps the usual side.
  return (
    <div
      className={classes(
        'privacy-box',
        row === view.rowOf(rowToFlash) && 'is-flashing',
        spot && fresh?.includes(op.id ?? '') && 'is-settling',
      )}
      data-state={on ? 'on' : 'off'}
      style={coverBoxStyle(rect)}
    >
      {on && <Hatch rect={rect} picture={picture} scale={scale} />}
      <button type="button" className="privacy-box-face" aria-pressed={!on} title={title} onClick={flip} />
      <div className={classes('privacy-tools', rect[1] < NEAR.top && 'is-below', rect[0] < NEAR.left && 'is-left')}>
        <Button size="small" icon={on ? Eye : EyeOff} onClick={flip}>
          {on ? 'Show' : 'Blur'}
        </Button>
        {row && (
          <Button
            size="small"
            icon={X}
            title={`Remove this blur${view.down ? '' : ' everywhere'}`}
            onClick={() => desk.removeRow(row)}
          >
            Remove
          </Button>
        )}
      </div>
    </div>
  );
}

/**
 * While a box is on its way it has no button, so a click does nothing to it. An error turns it to
 * 'held' and adds a face that tells why and takes it away.
 */
function UnaddedBox({ desk, picture, scale, box: { k, rect, error } }: Shown & { box: DrawnBox }) {
  function takeAway(): void {
    // Matched by `k`, so another box on the same spot stays.
    desk.edits.dropBoxes((box) => box.k === k);
    desk.toast('Blur taken away');
  }
  return (
    <div className="privacy-box is-settling" data-state={error ? 'held' : 'on'} style={coverBoxStyle(rect)}>
      <Hatch rect={rect} picture={picture} scale={scale} />
      {error && (
        <button
          type="button"
          className="privacy-box-face"
          title={`Not added yet: ${error} Click to take it away.`}
          onClick={takeAway}
        />
      )}
    </div>
  );
}
