// Eight step cards to drag, throw and recolour: they fill the wait for a build, or are opened just for fun.
// As a modal layer the toy keeps every key from the app, and yields them to a dialog that opens above it.

import { Check, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { BuildPhase } from '../../state/overlays.ts';
import { Button, IconButton } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { Icon } from '../../ui/Icon.tsx';
import { Modal } from '../../ui/Modal.tsx';
import { CARD_PALETTE_SIZE, CARD_SIZE } from './card-physics.ts';
import { animateCards } from './card-stage.ts';
import '../../ui/FullWindow.css';
import './CardsToy.css';

const CARD_TITLES = [
  'Hover the action',
  'Capture the screen',
  'Click through',
  'Write it down',
  'Keep a version',
  'Tidy the steps',
  'Share the guide',
  'Hand it off',
];

function Stage() {
  const stage = useRef<HTMLDivElement>(null);
  // After the dialog has opened: until then the stage has no size.
  useEffect(() => (stage.current ? animateCards(stage.current) : undefined), []);
  return (
    <div ref={stage} className="toy-stage" aria-hidden>
      {CARD_TITLES.map((title, at) => (
        <div
          key={title}
          className="toy-card"
          data-color={at % CARD_PALETTE_SIZE}
          style={{ width: CARD_SIZE.w, height: CARD_SIZE.h }}
        >
          <span className="figure">Step 0{at + 1}</span>
          <b>{title}</b>
          <i />
          <i />
        </div>
      ))}
    </div>
  );
}

function BuildStatus({ ready, opens }: { ready: boolean; opens: boolean }) {
  return (
    <>
      <p className="toy-eyebrow">
        {ready ? (
          <Icon of={Check} size={14} stroke={2} />
        ) : (
          <span className="toy-dots">
            <i />
            <i />
            <i />
          </span>
        )}
        {ready ? 'All done' : 'Working on it'}
      </p>
      <h1>{ready ? 'Your SOP is ready' : 'Building your SOP'}</h1>
      {ready && opens && <p className="muted">Opening it now.</p>}
    </>
  );
}

interface CardsToyProps {
  build?: BuildPhase;
  buildOpens?: boolean;
  onCancelBuild?(): void;
  onClose?(): void;
}

/** With `onClose` it is a game that the user ends; with `build` it stays until the build does. */
export default function CardsToy({ build, buildOpens = false, onCancelBuild, onClose }: CardsToyProps) {
  const [isCanceling, setCanceling] = useState(false);

  function cancelBuild() {
    setCanceling(true);
    onCancelBuild?.();
  }

  return (
    <Modal
      className={classes('gate toy', build === 'closing' && 'toy-closing')}
      aria-label={build ? 'Building your SOP' : 'Play with the cards'}
      onCancel={onClose}
    >
      <header>
        <span className="toy-wordmark">
          Ostrel<span>.</span>
        </span>
        {/* Not on Cancel: the key that submitted may still be held. */}
        <div className="toy-status" role="status" tabIndex={-1} data-autofocus={build && true}>
          {build ? (
            <BuildStatus ready={build !== 'building'} opens={buildOpens} />
          ) : (
            <p className="toy-eyebrow">Just for fun</p>
          )}
        </div>
        {build === 'building' && (
          <Button busy={isCanceling && 'Canceling…'} onClick={cancelBuild}>
            Cancel
          </Button>
        )}
        {onClose && <IconButton icon={X} label="Close" onClick={onClose} />}
      </header>
      <Stage />
      <footer aria-hidden>Drag · Throw · Click</footer>
    </Modal>
  );
}
