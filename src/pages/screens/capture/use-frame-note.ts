import { useEffect, useEffectEvent, useState } from 'react';
import type { FrameView } from '../../../shared/capture.ts';
import { annotateCaptureFrame } from '../../commands/capture/frames.ts';
import { useApp } from '../../commands/context.ts';
import { frameKey } from '../../rules/capture/staged-order.ts';

const NOTE_PAUSE_MS = 600;

/** A screenshot's note while it is typed. It is also saved after a pause: the window may be closed with the cursor in it. */
export function useFrameNote(frame: FrameView) {
  const app = useApp();
  const [text, setText] = useState(frame.annotation);
  // A note that was changed from outside, as by a blur, is taken over unless newer typing stands in the field.
  const [known, setKnown] = useState(frame.annotation);
  if (known !== frame.annotation) {
    setKnown(frame.annotation);
    if (text === known) setText(frame.annotation);
  }
  const save = () => void (text !== frame.annotation && annotateCaptureFrame(app, frameKey(frame), text));
  const saveLater = useEffectEvent(save);

  // Every key begins the pause anew.
  useEffect(() => app.clock.after(NOTE_PAUSE_MS, saveLater), [app, text]);

  return { text, setText, save };
}
