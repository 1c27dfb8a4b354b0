// The current screen, large: here boxes are drawn, and switched by a click.

import { Minus, Plus, SquareDashed, TriangleAlert } from 'lucide-react';
import { useRef } from 'react';
import { minuteClock } from '../../../../../shared/video-import.ts';
import { coverBoxStyle } from '../../../../rules/blur/view.ts';
import type { ScreenTrust } from '../../../../rules/privacy-review/view.ts';
import type { ReviewDesk } from '../../../../state/privacy-review/desk.ts';
import { reviewPictureOf } from '../../../../state/privacy-review/pictures.ts';
import { useStore } from '../../../../state/store.ts';
import { Button, IconButton } from '../../../../ui/Button.tsx';
import { classes } from '../../../../ui/classes.ts';
import { Icon } from '../../../../ui/Icon.tsx';
import { Spinner } from '../../../../ui/Spinner.tsx';
import { useKeyedBox } from '../../../blur/use-keyed-box.ts';
import { Hatch } from '../Hatch.tsx';
import { Scrubber } from './Scrubber.tsx';
import { StageBoxes } from './StageBoxes.tsx';
import { useStageKeys } from './use-stage-keys.ts';
import { useStagePointer } from './use-stage-pointer.ts';
import { MAX_ZOOM, useZoom } from './use-zoom.ts';
import './ReviewStage.css';

/** They stand above the picture, not on it: nothing of it may be out of sight. */
const WARNINGS: Partial<Record<ScreenTrust, string>> = {
  unread: 'Couldn’t read this screen, so your blurs aren’t matched here. Look at it yourself.',
  quick: 'Read quickly: your blurs may miss small text here. Look at it yourself.',
  unclear: 'Your blurs may miss small text here. Look at it yourself.',
};

/**
 * The hooks build on each other in this order. `useZoom` gives the frame's size in px, the keys
 * then tell whether a press should move the picture, and the pointer needs that answer before it
 * can tell a move from a new box.
 */
export function ReviewStage({ desk }: { desk: ReviewDesk }) {
  const index = useStore(desk, (state) => state.index);
  const t = useStore(desk, (state) => state.t);
  const trust = useStore(desk, ({ view }) => view.trustOf(t));
  const picture = useStore(desk.pictures, (pictures) => reviewPictureOf(pictures, t));
  const [view, frame] = [useRef<HTMLDivElement>(null), useRef<HTMLDivElement>(null)];
  // Before the picture is there, the frame takes the size known for the recording, or else a shape
  // of 16 by 9. There is thus always a width to divide by, and the frame has a shape while it
  // loads.
  const size = picture ?? desk.material.size ?? { w: 16, h: 9 };
  const { width, height, ...zooming } = useZoom(view, frame, size);
  const isZoomed = zooming.zoom > 1;
  // The hook stands first on purpose: after `isZoomed &&` it would be skipped in some renders,
  // which React does not allow. Space held at a zoom of 1 moves nothing.
  const pans = useStageKeys(desk, view, isZoomed) && isZoomed;
  const { live, handlers } = useStagePointer(desk, view, frame, pans);
  // A box made with the keyboard ends in the same `desk.edits.draw` as one made with the pointer,
  // on the screen that is current now.
  const keyed = useKeyedBox((rect) => desk.edits.draw(t, rect));
  // The pointer's box goes before the keyboard's, so one box at most is drawn as being in hand.
  const inHand = live ?? keyed.box;
  // Shown px for each px of the picture: a picture 1920 wide in a frame of 960 gives 0.5. It grows
  // with the zoom, and the hatches are given it to fit the picture at its present size.
  const scale = width / size.w;

  // The pointer handlers sit on the canvas around the frame, so a drag may begin beside the
  // picture, and its points are then held to the picture's edge. The box in hand appears only once
  // it has an area: 0.3 wide and 0 high draws nothing. The image has `t` as its key, so each
  // screen gets an element of its own and the last picture does not linger under the next one's
  // boxes.
  return (
    <div className="privacy-stage">
      <StageTools {...zooming} warning={WARNINGS[trust]} />
      <div className="privacy-desk">
        <div ref={view} className={classes('privacy-view', isZoomed && 'is-zoomed')}>
          <div className={classes('privacy-canvas', pans && 'pans', live && 'is-drawing')} {...handlers}>
            <div {...keyed.props} ref={frame} className="privacy-frame" style={{ width, height }}>
              {picture ? (
                <img
                  key={t}
                  src={picture.src}
                  alt={`Screen ${index + 1}, at ${minuteClock(t)} in the recording`}
                  draggable={false}
                />
              ) : (
                'Still loading…'
              )}
              <StageBoxes desk={desk} t={t} picture={picture} scale={scale} />
              {inHand && inHand[2] * inHand[3] > 0 && (
                <div className="privacy-box" data-state="on" style={coverBoxStyle(inHand)}>
                  <Hatch rect={inHand} picture={picture} scale={scale} />
                </div>
              )}
            </div>
          </div>
        </div>
        {trust === 'waiting' && (
          <p className="privacy-notice">
            <Spinner />
            Reading this screen next
          </p>
        )}
        {isZoomed && !pans && <p className="privacy-notice privacy-pan-hint">Hold Space to move around</p>}
      </div>
      <Scrubber desk={desk} />
    </div>
  );
}

/**
 * Taken from what `useZoom` returns, so a change to the hook shows up here as a type error.
 */
type ToolsProps = Pick<ReturnType<typeof useZoom>, 'zoom' | 'zoomTo' | 'step'> & { warning: string | undefined };

/**
 * A warning takes the place of the tip, so the line is there either way and the picture below
 * keeps its place. The zoom is a factor with 1 as the fitted size: 1.254 reads 125%. Zooming out
 * stops at 1 and zooming in at `MAX_ZOOM`, while Fit goes straight back to 1.
 */
function StageTools({ zoom, zoomTo, step, warning }: ToolsProps) {
  return (
    <div className="privacy-line">
      <p className={classes('privacy-tip grow', warning && 'privacy-warning')}>
        <Icon of={warning ? TriangleAlert : SquareDashed} size={14} />
        {warning ?? 'Drag on the screen to blur. Click a blur to show or hide it.'}
      </p>
      <fieldset className="privacy-group" aria-label="Zoom the screen">
        <IconButton size="small" icon={Minus} label="Zoom out" disabled={zoom <= 1} onClick={() => step(-1)} />
        <span className="figure">{Math.round(zoom * 100)}%</span>
        <IconButton size="small" icon={Plus} label="Zoom in" disabled={zoom >= MAX_ZOOM} onClick={() => step(1)} />
        <Button kind="quiet" size="small" onClick={() => zoomTo(1)}>
          Fit
        </Button>
      </fieldset>
    </div>
  );
}
