// Moving by dragging: SOPs, processes and folders are the sources, the rows of the folder tree the targets.

import { type DragEvent, useRef, useState } from 'react';
import { isSameOrInsideFolder, type MoveSubject } from '../../rules/folders.ts';

const dragType = (subject: MoveSubject) => `application/x-ostrel-${subject.kind}`;

export type MoveDrag = ReturnType<typeof useMoveDrag>;

export function useMoveDrag(mayMove: boolean, onDrop: (subject: MoveSubject, destRel: string) => void) {
  const dragged = useRef<MoveSubject | null>(null);
  const [targetRel, setTargetRel] = useState<string | null>(null);

  function end() {
    dragged.current = null;
    setTargetRel(null);
  }

  // A source that leaves the page in mid-drag never reports the end. Its memo must not make a later
  // drag of files look like ours, so the drag itself is asked too.
  function subjectFor(event: DragEvent, rel: string): MoveSubject | null {
    const subject = dragged.current;
    if (!subject || !event.dataTransfer.types.includes(dragType(subject))) return null;
    return subject.kind === 'folder' && isSameOrInsideFolder(rel, subject.rel) ? null : subject;
  }

  return {
    targetRel,
    source: (subject: MoveSubject) => ({
      draggable: mayMove,
      onDragStart(event: DragEvent) {
        dragged.current = subject;
        event.dataTransfer.setData(dragType(subject), subject.kind === 'folder' ? subject.rel : (subject.id ?? ''));
        event.dataTransfer.effectAllowed = 'move';
        // The name alone: a whole card would cover the folders it is dragged over.
        const name = event.currentTarget.querySelector('[data-drag-image]');
        if (name) event.dataTransfer.setDragImage(name, -12, 0);
      },
      onDragEnd: end,
    }),
    target(rel: string) {
      function accept(event: DragEvent) {
        if (!subjectFor(event, rel)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'move';
        setTargetRel(rel);
      }
      return {
        onDragEnter: accept,
        onDragOver: accept,
        onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
          if (relatedTarget instanceof Node && currentTarget.contains(relatedTarget)) return;
          setTargetRel((marked) => (marked === rel ? null : marked));
        },
        onDrop(event: DragEvent) {
          const subject = subjectFor(event, rel);
          if (!subject) return;
          event.preventDefault();
          end();
          onDrop(subject, rel);
        },
      };
    },
  };
}
