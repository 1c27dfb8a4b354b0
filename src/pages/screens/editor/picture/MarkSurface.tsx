// The picture with its marks, letterboxed in the lightbox's view, and the pointer that draws on it.

import { type KeyboardEvent, type MouseEvent, type PointerEvent, type ReactNode, useMemo, useState } from 'react';
import { wholeFraming } from '../../../../shared/framing.ts';
import type { MarkBox } from '../../../../shared/mark-primitives.ts';
import { MAX_MARKS, markBaseSizes } from '../../../../shared/marks.ts';
import { isOneOf } from '../../../../shared/plain.ts';
import type { ToolStage } from '../../../sheet/lightbox/tool.ts';
import {
  letterboxMap,
  letterboxRect,
  placeInFrame,
  type ViewSize,
  viewPointToPicture,
} from '../../../sheet/lightbox/view.ts';
import { MarkLabel, MarkShapes, useLayerSize } from '../../../sheet/MarkLayer.tsx';
import { useStore } from '../../../state/store.ts';
import { HANDLES } from '../marks/edit.ts';
import { FramingOutline, Selection } from './Guides.tsx';
import { draftMark, dragTo, editLabel, liveMarks, markAt, type Pressed, press, release } from './gesture.ts';
import { PICTURE_KEYS_HINT, pressKey } from './keyboard.ts';
import { LabelInput } from './LabelInput.tsx';
import type { PictureEdit } from './picture-edit.ts';
import type { PictureSession } from './picture-session.ts';

interface MarkSurfaceProps {
  session: PictureSession;
  stage: ToolStage;
  size: ViewSize;
  src: string;
  alt: string;
  /** Between the picture and its marks. In the Blur tool it has the pointer. */
  covers: ReactNode;
}

/**
 * Draws the edit together with the gesture in hand. While a drag goes on only the gesture changes,
 * and the edit takes over its result on release.
 */
export function MarkSurface({ session, stage, size, src, alt, covers }: MarkSurfaceProps) {
  const { edit, gesture } = useStore(session);
  const { isOverMark, handlers } = useSurfacePointer(session, stage, size);
  const { layer, w, h } = useLayerSize();
  const rect = letterboxRect(size);
  // Without a framing the whole picture counts as framed. Dividing by rect.w below undoes the
  // letterboxing: a layer 640 pixels wide that fills 0.8 of the view gives back a view of 800.
  const framed = (edit.framing ?? wholeFraming(size.w, size.h)).width;
  // The sizes that the sheet would give, so that a mark looks here as it will there.
  const box = useMemo((): MarkBox => ({ w, h, base: markBaseSizes(w / rect.w, framed, w) }), [w, h, rect.w, framed]);
  const [marks, draft, zoom] = [liveMarks(edit, gesture), draftMark(edit, gesture), stage.view.scale];
  // A selection of -1 finds nothing in the array, so no outline or handles are drawn.
  const selected = marks[edit.selection];

  // In the Blur tool the surface takes neither pointer nor keys. The label that is being typed is
  // left out of the labels below, because the input stands in its place.
  return (
    <div
      className="picture-surface"
      style={{ left: percent(rect.x), top: percent(rect.y), width: percent(rect.w), height: percent(rect.h) }}
      data-tool={edit.tool}
      data-cursor={cursorOf(edit, isOverMark, zoom)}
      {...(edit.tool !== 'blur' && { ...handlers, ...keyboardOf(session) })}
    >
      <img src={src} alt={alt} decoding="sync" draggable={false} />
      {covers}
      <span className="mark-layer" ref={layer}>
        <svg aria-hidden="true" fill="none" strokeLinecap="round" strokeLinejoin="round">
          {edit.framing && <FramingOutline framing={edit.framing} size={size} box={box} zoom={zoom} />}
          {marks.map((mark, index) => (
            <MarkShapes key={index} mark={mark} box={box} />
          ))}
          <g opacity={0.8}>{draft && <MarkShapes mark={draft} box={box} />}</g>
          {selected && <Selection mark={selected} box={box} zoom={zoom} />}
        </svg>
        {marks.map(
          (mark, index) =>
            mark.type === 'text' &&
            index !== edit.label?.index && (
              <MarkLabel key={index} mark={mark} box={box} data-label={index} data-selected={mark === selected} />
            ),
        )}
        {edit.label && <LabelInput draft={edit.label} box={box} change={session.change} />}
      </span>
    </div>
  );
}

/** While the picture has the focus, the arrows are for its mark in hand and not for the next step. */
const keyboardOf = (session: PictureSession) => ({
  tabIndex: 0,
  role: 'application',
  'aria-label': PICTURE_KEYS_HINT,
  onKeyDown(event: KeyboardEvent) {
    // Keys that bubble up from the label input have another target and are left alone. Without a
    // result from pressKey the key goes on to whoever listens further up.
    const pressed = event.target === event.currentTarget ? pressKey(session.get().edit, event) : null;
    if (!pressed) return;
    event.preventDefault();
    event.stopPropagation();
    // pressKey has already worked on the current edit, so its result simply replaces it.
    session.change(() => pressed);
  },
});

/**
 * For CSS: a fraction of 0.25 becomes 25%.
 */
const percent = (fraction: number) => `${fraction * 100}%`;

/**
 * The limit on marks is asked about only after the Select tool, which moves marks and adds none.
 */
function cursorOf({ tool, history }: PictureEdit, isOverMark: boolean, zoom: number): string {
  if (tool === 'select') return isOverMark ? 'move' : zoom > 1 ? 'grab' : 'default';
  if (history.present.length >= MAX_MARKS) return 'not-allowed';
  return tool === 'text' ? 'text' : 'crosshair';
}

/**
 * Handles and labels carry their identity in data attributes. The index is tested as a string, so
 * "0", the first mark, counts as a label too.
 */
function pressedAt({ target }: MouseEvent): Pressed {
  const { handle, label } = target instanceof HTMLElement || target instanceof SVGElement ? target.dataset : {};
  return { handle: isOneOf(HANDLES, handle) ? handle : undefined, labelIndex: label ? Number(label) : undefined };
}

/**
 * Presses in the label input must stay with it, to place the caret and select text.
 */
const isInInput = ({ target }: MouseEvent) => target instanceof HTMLInputElement;

function useSurfacePointer(session: PictureSession, { frameEl, view, startPan }: ToolStage, size: ViewSize) {
  const [isOverMark, setOverMark] = useState(false);
  // Points are in percent of each side, so in a wide picture one percent across is longer than one
  // percent down. The hit tests and drags get the aspect and the zoom along with each point.
  const lens = { aspect: size.w / size.h, zoom: view.scale };

  // Goes from the page to a fraction of the frame, then back through zoom, pan and letterbox to
  // the picture, and ends in percent: its centre is 50, 50.
  function pointOf(event: PointerEvent) {
    const { fx, fy } = placeInFrame(frameEl, event);
    const { x, y } = viewPointToPicture(view, letterboxMap(letterboxRect(size)), fx, fy);
    return { x: x * 100, y: y * 100 };
  }

  function onPointerDown(event: PointerEvent) {
    // A second finger and the other mouse buttons start nothing.
    if (event.button !== 0 || !event.isPrimary || isInInput(event)) return;
    const pressed = pressedAt(event);
    const { edit, gesture, pans } = press(session.get().edit, pointOf(event), pressed, lens);
    // Comes before the change: a label input that the change opens takes the focus by itself, and
    // focusing the frame afterwards would take it away again.
    frameEl.focus();
    session.change(() => edit);
    session.setGesture(gesture ?? null);
    // A label holds the pointer itself: were the surface to, a double-click would never reach the label.
    const holder =
      pressed.labelIndex !== undefined && event.target instanceof Element ? event.target : event.currentTarget;
    // With the pointer captured, the moves and the release still arrive when a drag goes beyond
    // the picture.
    if (gesture) holder.setPointerCapture(event.pointerId);
    if (pans) startPan(event);
  }

  // A drag replaces the gesture and leaves the edit alone, so its steps do not pile up there.
  // Without a gesture only the Select tool looks for a mark under the pointer, and -1 means none.
  function onPointerMove(event: PointerEvent) {
    const { edit, gesture } = session.get();
    if (gesture) session.setGesture(dragTo(gesture, pointOf(event), lens));
    else if (edit.tool === 'select') setOverMark(markAt(edit.history.present, pointOf(event), lens) !== -1);
  }

  // Reads the gesture before clearing it. A cancelled pointer ends here as well, so what was
  // dragged so far is kept and not thrown away.
  function endGesture() {
    const { gesture } = session.get();
    session.setGesture(null);
    if (gesture) session.change((edit) => release(edit, gesture));
  }

  const handlers = {
    onPointerDown,
    onPointerMove,
    onPointerUp: endGesture,
    onPointerCancel: endGesture,
    onPointerLeave: () => setOverMark(false),
    // The press would take the focus from a label input that it has just opened.
    onMouseDown: (event: MouseEvent) => isInInput(event) || event.preventDefault(),
    // A double-click beside the labels passes -1, which is no mark's index.
    onDoubleClick: (event: MouseEvent) => session.change((edit) => editLabel(edit, pressedAt(event).labelIndex ?? -1)),
  };
  return { isOverMark, handlers };
}
