// A picture in its 16:9 frame, which the user may frame anew: drag to pan, wheel to zoom, double-click to reset.
// The owner keeps the framing.

import { type KeyboardEvent, type PointerEvent, type ReactNode, useState } from 'react';
import { type Framing, framingOf, wholeFraming } from '../../shared/framing.ts';
import type { Mark } from '../../shared/marks.ts';
import type { CropView } from '../../shared/sop-view.ts';
import { classes } from '../ui/classes.ts';
import { arrowOf } from '../ui/keys.ts';
import { useWheel } from '../ui/use-wheel.ts';
import { PicturePlane } from './PicturePlane.tsx';
import { panCrop, wheelZoomCrop, zoomCropAt } from './reframing.ts';
import './StepImage.css';
import './StepScreenshotView.css';

/** Null: nobody has framed the picture. */
type ChangeFraming = (update: (framing: Framing | null) => Framing | null) => void;

interface StepScreenshotViewProps {
  src: string;
  alt: string;
  interactive?: boolean;
  cropHint?: CropView | null;
  /** The owner applies the update to the framing that it keeps, and passes the result back as `cropHint`. */
  onLiveChange?: ChangeFraming;
  annotations?: Mark[];
  className?: string;
  /** Lies on the picture, under its marks. */
  children?: ReactNode;
}

export function StepScreenshotView(props: StepScreenshotViewProps) {
  const { src, alt, interactive = false, cropHint = null, onLiveChange, annotations = [], className } = props;
  const [failedSrc, setFailedSrc] = useState<string | null>(null);
  return (
    <div className={classes('step-image', className)}>
      {failedSrc !== src && (
        <PicturePlane src={src} alt={alt} cropHint={cropHint} marks={annotations} onError={() => setFailedSrc(src)}>
          {props.children}
        </PicturePlane>
      )}
      {interactive && onLiveChange && <FramingGrip framing={framingOf(cropHint)} onChange={onLiveChange} />}
    </div>
  );
}

const KEYS_HINT = 'Frame the picture: the arrows move it, plus and minus zoom.';
const KEY_PIXELS = 8;
const ZOOM_KEYS = new Map([
  ['+', 1.1],
  ['=', 1.1],
  ['-', 1 / 1.1],
]);

/** Lies over the picture and takes the pointer, and the keys while it has the focus. */
function FramingGrip({ framing, onChange }: { framing: Framing | null; onChange: ChangeFraming }) {
  const [grip, setGrip] = useState<HTMLElement | null>(null);
  // A pan is measured from its press, so that rounding does not add up.
  const [press, setPress] = useState<{ clientX: number; clientY: number; from: Framing } | null>(null);

  /** Until it has loaded, it counts as 16:9. */
  function pictureSize(): [number, number] {
    const picture = grip?.parentElement?.querySelector('img');
    return [picture?.naturalWidth || 16, picture?.naturalHeight || 9];
  }

  useWheel(grip, ({ deltaY }) => onChange((now) => wheelZoomCrop(now, deltaY, ...pictureSize())));

  function onPointerDown({ currentTarget, pointerId, clientX, clientY }: PointerEvent) {
    currentTarget.setPointerCapture(pointerId);
    setPress({ clientX, clientY, from: framing ?? wholeFraming(...pictureSize()) });
  }

  function onPointerMove({ currentTarget: { clientWidth }, clientX, clientY }: PointerEvent) {
    if (!press) return;
    const [dx, dy] = [clientX - press.clientX, clientY - press.clientY];
    onChange((now) => panCrop(now, dx, dy, clientWidth, ...pictureSize(), press.from));
  }

  function onKeyDown(event: KeyboardEvent) {
    const { clientWidth } = event.currentTarget;
    const [by, zoom, size] = [arrowOf(event.key), ZOOM_KEYS.get(event.key), pictureSize()];
    if (by) onChange((now) => panCrop(now, by.x * KEY_PIXELS, by.y * KEY_PIXELS, clientWidth, ...size));
    else if (zoom) onChange((now) => zoomCropAt(now, zoom, 0.5, 0.5, ...size));
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  const focusable = { tabIndex: 0, onKeyDown };
  return (
    <div
      {...focusable}
      role="application"
      aria-label={KEYS_HINT}
      ref={setGrip}
      className={classes('framing-grip', press && 'framing-grip-held')}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onLostPointerCapture={() => setPress(null)}
      onMouseDown={(event) => event.preventDefault()}
      onDoubleClick={() => onChange(() => null)}
    >
      <span>Dbl-click to reset</span>
    </div>
  );
}
