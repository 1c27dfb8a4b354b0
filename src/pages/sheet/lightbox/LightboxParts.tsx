// The pieces of the lightbox that only draw.

import { ImageOff, Minus, Plus, X } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import type { StepView } from '../../../shared/sop-view.ts';
import { Button, IconButton } from '../../ui/Button.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { BlurredText } from '../BlurredText.tsx';
import { StepImage } from '../StepImage.tsx';
import { type LightboxAction, type ShownStep, ZOOM_IN, ZOOM_OUT } from './stepping.ts';
import { type DragKind, PAN_HINTS } from './tool.ts';
import { type View, viewTransform } from './view.ts';

interface BarProps {
  shown: ShownStep;
  act(action: LightboxAction): void;
}

/**
 * Also names the dialog for screen readers. It uses `number` and `stepCount`, while the foot shows
 * `position` and `count`, so the two lines can differ.
 */
export const titleOf = ({ number, stepCount }: ShownStep) => `Step ${number} of ${stepCount}`;

export function LightboxHead({ shown, act }: BarProps) {
  const { instruction } = shown.step;
  return (
    <header className="lightbox-head">
      <h2>{titleOf(shown)}</h2>
      <p className="grow cut muted" title={instruction}>
        <BlurredText text={instruction} />
      </p>
      <IconButton icon={X} label="Close" title="Close (Esc)" onClick={() => act({ type: 'close' })} />
    </header>
  );
}

/**
 * Draws from `view` and `drag` and changes neither: each button sends an action to `act`, which
 * the lightbox carries out.
 */
export function LightboxFoot({
  shown,
  act,
  view,
  drag,
  hasTool,
}: BarProps & { view: View; drag: DragKind; hasTool: boolean }) {
  // While a drag moves the framing, the zoom buttons are off and a dash replaces the percentage.
  const canZoom = drag !== 'frame';
  // Scale 1 is the floor for these buttons: there Fit and minus are disabled and the figure reads
  // 100%. At 1.5 it reads 150% and both work. This governs the buttons alone, as keys reach `act`
  // by another way.
  const canShrink = canZoom && view.scale > 1;
  return (
    <footer className="lightbox-foot">
      <span className="muted">
        {shown.position} of {shown.count} images
      </span>
      <span className="faint cut">{PAN_HINTS[drag]}</span>
      {/* biome-ignore lint/a11y/useSemanticElements: buttons, not fields of a form */}
      <div role="group" aria-label="Zoom">
        <Button
          kind="quiet"
          title={hasTool ? 'The whole image' : "Back to the step's framing (0)"}
          disabled={!canShrink}
          onClick={() => act({ type: 'reset' })}
        >
          Fit
        </Button>
        <IconButton
          icon={Minus}
          label="Zoom out"
          title="Zoom out (−)"
          disabled={!canShrink}
          onClick={() => act(ZOOM_OUT)}
        />
        <span className="figure" aria-live="polite">
          {canZoom ? `${Math.round(view.scale * 100)}%` : '—'}
        </span>
        <IconButton icon={Plus} label="Zoom in" title="Zoom in (+)" disabled={!canZoom} onClick={() => act(ZOOM_IN)} />
      </div>
    </footer>
  );
}

/** Zooming and panning change this one transform, and nothing inside it. */
export function ViewLayer({ view, children }: { view: View; children: ReactNode }) {
  // The transform sits on a wrapper so that a new view leaves the props of the memoized picture
  // inside as they were, and the picture is not rendered again for each move.
  return (
    <div className="lightbox-view" style={{ transform: viewTransform(view) }}>
      {children}
    </div>
  );
}

/**
 * Takes the picture's place once loading has failed. The status role lets a screen reader announce
 * it without a move of focus.
 */
export function PictureMissing() {
  return (
    <p className="lightbox-missing" role="status">
      <Icon of={ImageOff} size={20} />
      This picture could not be loaded.
    </p>
  );
}

/** The picture without a tool: at scale 1 it shows the step's framing, as the sheet does. */
export const LightboxPicture = memo(function LightboxPicture(props: { step: StepView; src: string; number: number }) {
  // No `onOpen` is passed, so the picture is a plain frame and not a button. The memo holds only
  // while `step`, `src` and `number` are the same values, so a copied step object draws it anew.
  return <StepImage {...props} fallback={<PictureMissing />} />;
});
