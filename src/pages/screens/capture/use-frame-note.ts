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
  /** As it was last seen in the session, or sent there; null after a failure. */
  const [known, setKnown] = useState<string | null>(frame.annotation);
  const [saving, setSaving] = useState(0);
  // A note that was changed from outside, as by a blur, is taken over unless newer typing stands in the field. While a
  // save is under way, what changes is only the echo of what was typed before.
  if (saving === 0 && known !== frame.annotation) {
    setKnown(frame.annotation);
    if (text === known) setText(frame.annotation);
  }

  async function save() {
    if (text === known) return;
    setKnown(text);
    setSaving((count) => count + 1);
    const saved = await annotateCaptureFrame(app, frameKey(frame), text);
    if (!saved) setKnown(null);
    setSaving((count) => count - 1);
  }
  const saveLater = useEffectEvent(save);

  // Every key begins the pause anew.
  useEffect(() => app.clock.after(NOTE_PAUSE_MS, saveLater), [app, text]);

  return { text, setText, save };
}
