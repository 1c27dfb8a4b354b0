// The covers on the picture in the editor, and the Blur tool. The session holds the picture as the step has it, so
// boxes are turned on their way to the screen and turned back on their way to the session.

import { useEffect } from 'react';
import { useApp } from '../../../commands/context.ts';
import { coversOn, removeHereOps, turnCoverBox } from '../../../rules/blur/view.ts';
import { useStore } from '../../../state/store.ts';
import { BlurBoxLayer, ComingCovers, Covers } from '../../blur/BlurBoxLayer.tsx';
import type { PictureSession } from './picture-session.ts';

export function PictureBlurs({
  stepId: key,
  session,
  zoom,
}: {
  stepId: string;
  session: PictureSession;
  zoom: number;
}) {
  const { blurs } = useApp().stores;
  const view = useStore(blurs.sop, (state) => state.view);
  const turns = useStore(session, ({ edit }) => edit.turns);
  const isBlurring = useStore(session, ({ edit }) => edit.tool === 'blur');
  useEffect(() => void (isBlurring && blurs.sop.apply({ op: 'need', key })), [blurs, isBlurring, key]);

  const covers = coversOn(view, key).map((cover) => ({ ...cover, box: turnCoverBox(cover.box, turns) }));
  return (
    <>
      <ComingCovers session={blurs.sop} of={key} turns={turns} />
      {isBlurring ? (
        <BlurBoxLayer
          covers={covers}
          zoom={zoom}
          onDraw={(box) => session.drawBlur(key, turnCoverBox(box, -turns))}
          onRemoveHere={({ id, box }) =>
            session.removeBlurHere(removeHereOps({ id, key, box: turnCoverBox(box, -turns) }))
          }
        />
      ) : (
        <Covers covers={covers} />
      )}
    </>
  );
}
