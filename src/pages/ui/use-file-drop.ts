/*
 * Lets an element accept dragged files: the hook returns handlers for the element and a flag that
 * tells whether files are over it. Drag-over and drop share one test for files.
 */
import { type DragEvent, useState } from 'react';

export function hasDroppedFiles(transfer: { types: readonly string[] } | null): boolean {
  return transfer?.types.includes('Files') ?? false;
}

/** Makes an element take dropped files. Anything else that is dragged over it is left alone. */
export function useFileDrop(onFiles: (files: File[]) => void) {
  const [isOver, setOver] = useState(false);
  const handlers = {
    onDragOver(event: DragEvent) {
      if (!hasDroppedFiles(event.dataTransfer)) return;
      event.preventDefault();
      setOver(true);
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      // Moving onto a child also fires this event, so only a move out of the element clears the
      // flag.
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setOver(false);
    },
    onDrop(event: DragEvent) {
      setOver(false);
      if (!hasDroppedFiles(event.dataTransfer)) return;
      event.preventDefault();
      onFiles([...event.dataTransfer.files]);
    },
  };
  return { isOver, handlers };
}
