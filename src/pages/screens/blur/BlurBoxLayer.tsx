// Lies over a picture: it shows the covers, lets the user drag a new one, and offers to remove one from this place.

import { Eraser } from 'lucide-react';
import { type PointerEvent, useState } from 'react';
import type { Rect } from '../../../shared/rects.ts';
import type { BlurCover } from '../../../shared/requests/step-blur.ts';
import { useApp } from '../../commands/context.ts';
import { boxFromDrag, coverBoxStyle, turnCoverBox } from '../../rules/blur/view.ts';
import type { BlurSession } from '../../state/blur-session.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Segmented } from '../../ui/Segmented.tsx';
import { useKeyedBox } from './use-keyed-box.ts';
import './BlurBoxLayer.css';

/**
 * Lays blur covers over a picture in fractions of its size, and turns a drag or the keyed box into
 * a new box for onDraw. A press notes the start, each move redraws the dashed box, and the release
 * hands over the final one. A click on a cover picks it instead and brings up its remove button.
 * The smaller components draw covers without controls, boxes still on their way, the mark for the
 * current place and the switch for where a box blurs, the last three reading shared stores.
 */
const LEAST_PIXELS = 4;
/**
 * A cover whose top is at 0.05 sets data-below on the choice, since a button above it would leave
 * the picture; a left edge at 0.85 sets data-right in the same way.
 */
const NO_ROOM_ABOVE = 0.09;
const NO_ROOM_RIGHT = 0.8;

interface BlurBoxLayerProps {
  covers: readonly BlurCover[];
  onDraw(box: Rect): void;
  onRemoveHere(cover: BlurCover): void;
  stepWord?: string;
  /** Of the picture under it; the layer's own controls keep their size. */
  zoom?: number;
}

/**
 * The id alone is not enough, since one blur can cover several places on a picture; the box tells
 * them apart.
 */
const nameOf = ({ id, box }: BlurCover) => `${id} ${box}`;

/**
 * Measured against the layer as it stands on screen, so scroll and zoom are already counted: with
 * left 100 and width 400, clientX 200 gives 0.25. Outside the layer the result falls below 0 or
 * above 1.
 */
function pointOf({ currentTarget, clientX, clientY }: PointerEvent) {
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  return { x: (clientX - left) / width, y: (clientY - top) / height };
}

/** Covers that take no pointer. */
export function Covers({ covers }: { covers: readonly BlurCover[] }) {
  return covers.map((cover, at) => <span key={at} className="blur-cover" style={coverBoxStyle(cover.box)} />);
}

/** What was drawn stays covered until its blur is there. */
export function ComingCovers({ session, of: key, turns = 0 }: { session: BlurSession; of: string; turns?: number }) {
  const coming = useStore(session, (state) => state.coming);
  // Keeps the box operations meant for this picture and drops the rest. The caller's turns and
  // those stored with the entry are added, so 1 and 1 turn the box twice.
  const boxes = coming.flatMap(({ op, turns: since }) =>
    op.op === 'box' && op.key === key ? [turnCoverBox(op.box, turns + since)] : [],
  );
  return boxes.map((box, at) => <span key={at} className="blur-cover" style={coverBoxStyle(box)} />);
}

export function BlurBoxLayer({ covers, onDraw, onRemoveHere, stepWord = 'step', zoom = 1 }: BlurBoxLayerProps) {
  // Null when nobody drags; its box is null between the press and the first move.
  const [drag, setDrag] = useState<{ start: { x: number; y: number }; box: Rect | null } | null>(null);
  // A name rather than the cover itself, so the pick outlives a new covers array. Once no cover
  // bears the name, the remove button goes too.
  const [pickedName, setPicked] = useState<string | null>(null);
  const picked = covers.find((cover) => nameOf(cover) === pickedName);
  const keyed = useKeyedBox(onDraw);
  const dashed = drag?.box ?? keyed.box;

  function onPointerDown(event: PointerEvent) {
    // Covers and the remove button lie inside the layer, and a press on them has another target,
    // so it is left to their own click handlers.
    if (event.button !== 0 || event.target !== event.currentTarget) return;
    event.preventDefault();
    event.stopPropagation();
    // Keeps the moves and the release coming here even when the pointer leaves the layer.
    event.currentTarget.setPointerCapture(event.pointerId);
    setPicked(null);
    setDrag({ start: pointOf(event), box: null });
  }

  function onPointerUp(event: PointerEvent) {
    const { width, height } = event.currentTarget.getBoundingClientRect();
    // The least size is turned into fractions: 4 pixels on a layer 800 wide are 0.005. Moves pass
    // no such limit, so the dashed box can show before the drag is big enough to count.
    const box = drag && boxFromDrag(drag.start, pointOf(event), { x: LEAST_PIXELS / width, y: LEAST_PIXELS / height });
    setDrag(null);
    if (box) onDraw(box);
  }

  return (
    <div
      className="blur-layer"
      {...keyed.props}
      onPointerDown={onPointerDown}
      onPointerUp={onPointerUp}
      onPointerMove={(event) => drag && setDrag({ ...drag, box: boxFromDrag(drag.start, pointOf(event)) })}
      onPointerCancel={() => setDrag(null)}
    >
      {covers.map((cover, at) => (
        <button
          key={at}
          type="button"
          className="blur-cover"
          style={coverBoxStyle(cover.box)}
          title="Click to remove this blur here"
          aria-pressed={cover === picked}
          onClick={() => setPicked(cover === picked ? null : nameOf(cover))}
        />
      ))}
      {dashed && <span className="blur-drag" style={coverBoxStyle(dashed)} />}
      {picked && (
        <span
          className="blur-choice"
          style={coverBoxStyle(picked.box)}
          data-below={picked.box[1] < NO_ROOM_ABOVE}
          data-right={picked.box[0] > NO_ROOM_RIGHT}
        >
          <Button
            kind="ink"
            size="small"
            icon={Eraser}
            style={{ scale: 1 / zoom }}
            title={`Remove this blur from this place only. To remove it on every ${stepWord}, use its × in Your blurs.`}
            onClick={() => {
              setPicked(null);
              onRemoveHere(picked);
            }}
          >
            Remove here
          </Button>
        </span>
      )}
    </div>
  );
}

const SCOPES = [
  { value: 'everywhere', label: 'Everywhere', title: 'Blur the words under the box on every step they appear on' },
  { value: 'here', label: 'Here', title: 'Blur this photo only' },
] as const;

export function BlurScopeToggle() {
  const { blurs } = useApp().stores;
  const where = useStore(blurs, (state) => state.where);
  return <Segmented label="Where a box blurs" value={where} options={SCOPES} onChange={blurs.setWhere} />;
}

/** Points for a moment at the cover that the user has stepped to, when that is on this picture. */
export function BlurMark({ of }: { of: string }) {
  const mark = useStore(useApp().stores.blurs, (state) => (state.mark?.key === of ? state.mark : null));
  // A new n gives a new element, so pointing at the same place twice shows the mark afresh.
  return mark && <span key={mark.n} className="blur-mark" style={coverBoxStyle(mark.box)} />;
}
