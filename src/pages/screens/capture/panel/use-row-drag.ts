// Moving a new entry by dragging its grip onto another of the same slot.

import { type DragEvent, useState } from 'react';
import { moveDraftEntry } from '../../../commands/capture/staging.ts';
import { useApp } from '../../../commands/context.ts';
import type { EntryRow } from '../../../rules/capture/panel-rows.ts';

export type RowDrag = ReturnType<ReturnType<typeof useRowDrag>>;

export function useRowDrag() {
  const app = useApp();
  const [dragged, setDragged] = useState<EntryRow | null>(null);
  const [overKey, setOverKey] = useState<string | null>(null);

  function end() {
    setDragged(null);
    setOverKey(null);
  }

  return function dragOf(row: EntryRow) {
    const from = dragged?.slot === row.slot && dragged.key !== row.key ? dragged.position : null;
    const side = from !== null && from < row.position ? 'below' : 'above';
    return {
      /** Where the dragged row would land. */
      dropSide: from !== null && overKey === row.key ? side : undefined,
      grip: {
        draggable: true,
        onDragStart({ dataTransfer }: DragEvent) {
          dataTransfer.effectAllowed = 'move';
          // Not as text, which a note's field would take in.
          dataTransfer.setData('application/x-ostrel-row', String(row.position));
          setDragged(row);
        },
        onDragEnd: end,
      },
      target: {
        onDragOver(event: DragEvent) {
          if (from !== null) event.preventDefault();
          setOverKey(row.key);
        },
        onDrop() {
          if (from !== null) moveDraftEntry(app, from, row.position);
          end();
        },
      },
    };
  };
}
