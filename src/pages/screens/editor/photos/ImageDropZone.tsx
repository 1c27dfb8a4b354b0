// Where a step's picture would stand: takes one that is dropped, pasted or chosen.

import { Upload } from 'lucide-react';
import { type DragEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { EditorApi } from '../../../state/open-sop/edit-session.ts';
import { classes } from '../../../ui/classes.ts';
import { Icon } from '../../../ui/Icon.tsx';
import { Spinner } from '../../../ui/Spinner.tsx';
import { hasDroppedFiles } from '../../../ui/use-file-drop.ts';
import { picturesOfPaste } from './picture-files.ts';
import { usePhoto } from './use-photo.ts';

/**
 * Draws a button that takes a picture in three ways, which meet in the one `usePhoto` of its step:
 * a click opens the choice, while a drop or a paste hands over a file. Pastes are heard on the
 * window, so several zones hear the same one and agree through `zoneForPaste` on who takes it.
 */
interface ImageDropZoneProps {
  edit: EditorApi;
  stepId: string;
  /** For a step that does not ask for a picture: one line high. */
  compact: boolean;
}

/** The zone under the pointer, else the one with the keyboard's focus. */
function zoneForPaste(): Element | null {
  return document.querySelector('.edit-drop:hover') ?? document.querySelector('.edit-drop:focus');
}

export function ImageDropZone({ edit, stepId, compact }: ImageDropZoneProps) {
  const zone = useRef<HTMLButtonElement>(null);
  const [isOver, setOver] = useState(false);
  const photo = usePhoto(edit, stepId);

  const onPaste = useEffectEvent((event: ClipboardEvent) => {
    // With one zone focused and another under the pointer, both pass the first test; the second
    // leaves it to the hovered one.
    if (!zone.current?.matches(':hover, :focus') || zoneForPaste() !== zone.current) return;
    const [picture] = picturesOfPaste(event);
    // A paste without a picture keeps its normal course.
    if (!picture) return;
    event.preventDefault();
    void photo.take(picture);
  });
  // Registered once per mount; the effect event still sees the current step and `photo`.
  useEffect(() => {
    const listener = (event: ClipboardEvent) => onPaste(event);
    window.addEventListener('paste', listener);
    return () => window.removeEventListener('paste', listener);
  }, []);

  function onDragOver(event: DragEvent) {
    if (!hasDroppedFiles(event.dataTransfer)) return;
    // The browser allows a drop only where dragover is cancelled. Dragged text is let through
    // untouched.
    event.preventDefault();
    setOver(true);
  }

  function onDrop(event: DragEvent) {
    event.preventDefault();
    setOver(false);
    // Of several files the first is taken, and there may be none.
    void photo.take(event.dataTransfer.files[0]);
  }

  // Both the visible text and the end of the spoken label.
  const words = photo.reading ? 'Adding the photo…' : 'Drop or paste a photo, or click to browse';
  return (
    <button
      type="button"
      ref={zone}
      className={classes('edit-drop', compact && 'edit-drop-compact', isOver && 'edit-drop-over')}
      aria-label={`Add a photo to this step. ${words}`}
      aria-busy={photo.reading}
      onClick={photo.choose}
      onDragOver={onDragOver}
      onDragLeave={() => setOver(false)}
      onDrop={onDrop}
    >
      {photo.reading ? <Spinner /> : <Icon of={Upload} />}
      {words}
    </button>
  );
}
