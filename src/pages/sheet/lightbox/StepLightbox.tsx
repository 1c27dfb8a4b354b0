// One step's picture at full size, to zoom into and to step on from. It may host a tool that edits the picture.
// The desk is dark in both themes, so that the picture's colours are judged fairly.

import { ChevronLeft, ChevronRight } from 'lucide-react';
import { type MouseEvent, type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import type { StepView } from '../../../shared/sop-view.ts';
import { IconButton } from '../../ui/Button.tsx';
import { isField } from '../../ui/keys.ts';
import type { LayerKey } from '../../ui/layer-keys.ts';
import { Modal } from '../../ui/Modal.tsx';
import { LightboxFoot, LightboxHead, LightboxPicture, titleOf, ViewLayer } from './LightboxParts.tsx';
import {
  type HeldStep,
  type LightboxAction,
  lightboxKeyAction,
  lightboxView,
  type PictureResolver,
  pictureStepIndexes,
  type ShownStep,
} from './stepping.ts';
import type { ToolHandle, ToolProps } from './tool.ts';
import { useStage } from './use-stage.ts';
import { HOME_VIEW, zoomViewAt } from './view.ts';
import './StepLightbox.css';

interface StepLightboxProps {
  steps: StepView[];
  /**
   * Keep the same function between renders where possible: a new one makes the list of picture
   * steps be worked out again.
   */
  resolveSrc: PictureResolver;
  /** The id of the step to show first. */
  startAt: string;
  /** The host then stops drawing the lightbox. */
  onClose(): void;
  /** Drawn in place of the picture. */
  renderTool?(props: ToolProps): ReactNode;
  /** Takes neither presses nor keys. */
  inert?: boolean;
}

/**
 * Holds just which step is wanted; what is shown is derived from the current `steps` on each
 * render, so a change to the list takes effect without any syncing.
 */
export function StepLightbox({ steps, resolveSrc, startAt, ...rest }: StepLightboxProps) {
  // Read at mount only. A later change of `startAt` does not move an open lightbox.
  const [held, setHeld] = useState<HeldStep>({ id: startAt });
  const pictureIndexes = useMemo(() => pictureStepIndexes(steps, resolveSrc), [steps, resolveSrc]);
  const shown = lightboxView(steps, pictureIndexes, held);
  const src = shown && resolveSrc(shown.step);
  // Runs after every render, as it has no dependency list. Closing changes the host, which must
  // not happen during rendering, so this component draws nothing and then asks to be closed.
  useEffect(() => {
    if (!src) rest.onClose();
  });
  return shown && src ? <OpenLightbox {...rest} shown={shown} src={src} onStep={setHeld} /> : null;
}

interface OpenLightboxProps extends Pick<StepLightboxProps, 'onClose' | 'renderTool' | 'inert'> {
  shown: ShownStep;
  src: string;
  onStep(to: HeldStep): void;
}

function OpenLightbox({ shown, src, onStep, onClose, renderTool, inert }: OpenLightboxProps) {
  // Filled by the tool through the `ref` given to `renderTool`. It is null without a tool and
  // before the tool has mounted, hence the checks in `act` and `onKey`.
  const tool = useRef<ToolHandle>(null);
  const hasTool = renderTool !== undefined;
  const { frameProps, frameEl, view, drag, setView, setDrag, startPan, endPan, onSpace } = useStage(
    hasTool ? tool : null,
  );
  // State and not a ref, because the tool can be drawn only after this element exists, and setting
  // state brings the render that does so.
  const [barsEl, setBarsEl] = useState<HTMLElement | null>(null);
  const { step, index, number } = shown;

  // Zoom and reset touch only the view and happen at once. Close, prev and next leave the picture,
  // so they must pass the tool first.
  function act(action: LightboxAction) {
    if (action.type === 'zoom') return setView((now) => zoomViewAt(now, action.factor));
    if (action.type === 'reset') return setView(HOME_VIEW);
    // Null stands for closing from here on. A missing neighbour returns before the tool is asked
    // to leave, so the right arrow on the last picture disturbs nothing.
    const neighbour = action.type === 'close' ? null : shown[action.type];
    if (action.type !== 'close' && !neighbour) return;
    // The pan ends and the view goes home before the step changes; otherwise the next picture
    // would open at the zoom and offset of the last one.
    const go = () => {
      if (!neighbour) return onClose();
      endPan();
      setView(HOME_VIEW);
      onStep(neighbour);
    };
    // A tool receives `go` and the step changes only when it calls it. Without one the move is
    // immediate.
    if (tool.current) tool.current.leave(go);
    else go();
  }

  function onKey(event: LayerKey) {
    // A held Escape counts once, so the repeats of a press that closed something else do not close
    // the lightbox as well.
    if (inert || (event.key === 'Escape' && event.repeat)) return;
    if (event.key === ' ') return onSpace(event);
    // In a field the lightbox's own keys are off, so an arrow moves the caret and not the step.
    // The tool is still offered the key, but only when the lightbox has not used it.
    const action = isField(event.target) ? null : lightboxKeyAction(event.key, hasTool);
    if (action) act(action);
    if (action || tool.current?.onKey(event)) event.preventDefault();
  }

  /** A button that is pressed with the mouse leaves the focus on the picture, so that Space goes on panning. */
  function onMouseDown(event: MouseEvent) {
    // Lets through only left presses that are not on a button. Other mouse buttons are stopped
    // wherever they land, which also keeps a middle press from starting the browser's autoscroll.
    if (event.button === 0 && !(event.target instanceof Element && event.target.closest('button'))) return;
    event.preventDefault();
    frameEl?.focus();
  }

  // Stays null until both elements are mounted, so the tool first appears one render after its
  // frame. Without a tool there are no bars and it is never set.
  const stage = frameEl && barsEl && { frameEl, barsEl, view, setView, setDrag, startPan };
  return (
    <Modal className="lightbox dark" aria-label={titleOf(shown)} inert={inert} onKey={onKey} onMouseDown={onMouseDown}>
      <LightboxHead shown={shown} act={act} />
      {hasTool && <div className="lightbox-bars" role="toolbar" aria-label="Tools" ref={setBarsEl} />}
      <Desk onBeside={hasTool ? undefined : onClose}>
        <StepButton to="prev" shown={shown} act={act} />
        <div {...frameProps} tabIndex={-1} data-autofocus>
          {hasTool ? (
            stage && renderTool({ step, index, src, stage, ref: tool })
          ) : (
            <ViewLayer view={view}>
              <LightboxPicture key={step.id} step={step} src={src} number={number} />
            </ViewLayer>
          )}
        </div>
        <StepButton to="next" shown={shown} act={act} />
      </Desk>
      <LightboxFoot shown={shown} act={act} view={view} drag={drag} hasTool={hasTool} />
    </Modal>
  );
}

/** `onBeside`: a press and its release, both on the bare desk. */
function Desk({ onBeside, children }: { onBeside: (() => void) | undefined; children: ReactNode }) {
  // A pan that starts on the picture and ends on the desk must not close the lightbox, so the
  // press is remembered until the release. Nothing drawn depends on it, so a ref is enough.
  const pressedBeside = useRef(false);
  // The two are equal only when the desk itself was hit, not the picture or a step button inside
  // it.
  const isBeside = ({ button, target, currentTarget }: MouseEvent) => button === 0 && target === currentTarget;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has Escape and the Close button
    <div
      className="lightbox-desk"
      onMouseDown={(event) => {
        pressedBeside.current = isBeside(event);
      }}
      onMouseUp={(event) => {
        if (pressedBeside.current && isBeside(event)) onBeside?.();
        pressedBeside.current = false;
      }}
    >
      {children}
    </div>
  );
}

/**
 * The keys are also the action types and the names of the neighbours in `ShownStep`, so `to`
 * serves for all three and they must be renamed together.
 */
const STEP_BUTTONS = {
  prev: { icon: ChevronLeft, label: 'Previous step', title: 'Previous step (←)' },
  next: { icon: ChevronRight, label: 'Next step', title: 'Next step (→)' },
};

function StepButton({ to, shown, act }: { to: 'prev' | 'next'; shown: ShownStep; act(action: LightboxAction): void }) {
  return <IconButton size="large" {...STEP_BUTTONS[to]} disabled={!shown[to]} onClick={() => act({ type: to })} />;
}
