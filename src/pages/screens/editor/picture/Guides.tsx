// What the editor draws over a picture beside its marks. Lines and handles keep their size on screen at any zoom.

import type { Framing } from '../../../../shared/framing.ts';
import type { MarkBox } from '../../../../shared/mark-primitives.ts';
import { type Mark, sizeFactor } from '../../../../shared/marks.ts';
import type { ViewRect, ViewSize } from '../../../sheet/lightbox/view.ts';
import { boundsOf, framingOutline, handlesOf } from './outlines.ts';

interface Drawn {
  box: MarkBox;
  zoom: number;
}

/** A light dashed line on a dark one shows on any picture. `rect` is in fractions of the picture, `gap` in pixels. */
function Outline({ rect, gap = 0, box, zoom }: Drawn & { rect: ViewRect; gap?: number }) {
  const place = {
    x: rect.x * box.w - gap,
    y: rect.y * box.h - gap,
    width: rect.w * box.w + 2 * gap,
    height: rect.h * box.h + 2 * gap,
  };
  return (
    <g strokeLinecap="butt">
      <rect {...place} className="picture-guide-dark" strokeWidth={3 / zoom} />
      <rect
        {...place}
        className="picture-guide-light"
        strokeWidth={1.5 / zoom}
        strokeDasharray={`${6 / zoom} ${4 / zoom}`}
      />
    </g>
  );
}

/** The part of the picture that the step will show. */
export function FramingOutline({ framing, size, ...drawn }: Drawn & { framing: Framing; size: ViewSize }) {
  const rect = framingOutline(framing, size);
  return rect && <Outline rect={rect} {...drawn} />;
}

export function Selection({ mark, box, zoom }: Drawn & { mark: Mark }) {
  const bounds = boundsOf(mark);
  // Clear of the mark's own line, whose colour and size the user may be choosing.
  const gap = (box.base.stroke * sizeFactor(mark)) / 2 + 4 / zoom;
  return (
    <>
      {bounds && <Outline rect={bounds} gap={gap} box={box} zoom={zoom * 1.5} />}
      {handlesOf(mark).map(({ handle, x, y }) => (
        <circle
          key={handle}
          className="picture-handle"
          data-handle={handle}
          cx={(x / 100) * box.w}
          cy={(y / 100) * box.h}
          r={Math.max(5, box.base.stroke * 1.6) / zoom}
          strokeWidth={1.5 / zoom}
        />
      ))}
    </>
  );
}
