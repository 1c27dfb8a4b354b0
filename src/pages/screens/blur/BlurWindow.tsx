// One picture at full size, on which the user drags boxes.

import { useEffect } from 'react';
import { applyAndTell } from '../../commands/blur/panel.ts';
import { useApp } from '../../commands/context.ts';
import { coversOn, removeHereOps } from '../../rules/blur/view.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import { BlurBoxLayer, BlurScopeToggle, ComingCovers } from './BlurBoxLayer.tsx';
import './BlurWindow.css';

/**
 * Shows one picture in a dialog where boxes are drawn and blurs are taken off. `what` selects the
 * blur session: the SOP's for a step, the capture's for a screenshot. The covers come from that
 * session's view, and drawing or removing sends an op back to the same session. The scope of a box
 * is read from the blurs store at the moment it is drawn, so a change of the toggle counts from
 * the next box on.
 */
interface BlurWindowProps {
  what: 'screenshot' | 'step';
  number: number;
  pictureKey: string;
  src: string;
  onClose(): void;
}

const hintFor = (what: string) =>
  `Drag a box to blur. Everywhere: the words under it are blurred on every ${what} they appear on. Here: this ${what} only. ` +
  `Click a blur to remove it here; its × in Your blurs removes it ${what === 'step' ? 'everywhere' : 'on every screenshot'}.`;

export function BlurWindow({ what, number, pictureKey: key, src, onClose }: BlurWindowProps) {
  const app = useApp();
  const { blurs } = app.stores;
  const session = what === 'step' ? blurs.sop : blurs.capture;
  const view = useStore(session, (state) => state.view);
  // Names this picture to the session on opening, and again if the session or key changes. `void`
  // drops the result, because React would take a returned value for a cleanup function.
  useEffect(() => void session.apply({ op: 'need', key }), [session, key]);

  return (
    <Dialog
      className="blur-window"
      title={`Blur ${what} ${number}`}
      description={hintFor(what)}
      onCancel={onClose}
      buttons={
        <>
          <BlurScopeToggle />
          <Button kind="ink" data-autofocus onClick={onClose}>
            Done
          </Button>
        </>
      }
    >
      <div className="blur-window-picture">
        <img src={src} alt={`${what === 'step' ? 'Step' : 'Screenshot'} ${number}`} draggable={false} />
        <ComingCovers session={session} of={key} />
        <BlurBoxLayer
          covers={coversOn(view, key)}
          stepWord={what}
          onDraw={(box) => applyAndTell(app, session, { op: 'box', key, box, mode: blurs.get().where })}
          onRemoveHere={(cover) => applyAndTell(app, session, removeHereOps({ ...cover, key }).do)}
        />
      </div>
    </Dialog>
  );
}
