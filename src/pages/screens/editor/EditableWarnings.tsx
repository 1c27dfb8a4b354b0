// The warnings of an SOP while it is edited.

import { X } from 'lucide-react';
import type { MouseEvent } from 'react';
import { flushSync } from 'react-dom';
import { WarningRow, Warnings } from '../../sheet/Sheet.tsx';
import type { EditorApi } from '../../state/open-sop/edit-session.ts';
import { Button, IconButton } from '../../ui/Button.tsx';
import { InlineTextField } from './InlineTextField.tsx';
import { useOpenDoc } from './use-open-doc.ts';

/**
 * Edits the warnings as a plain list of strings. They carry no ids, so rows are keyed, read and
 * changed by position. Adding, removing and typing all go through change, which hands a new array
 * to the edit session.
 */
export function EditableWarnings({ edit }: { edit: EditorApi }) {
  // Only the count is followed here; each field takes its own text from the record.
  const count = useOpenDoc((doc) => doc.warnings.length) ?? 0;
  // Works on the warnings as they are at the time of the call, so callbacks need not hold the
  // list. The function passed in must return a new array.
  const change = (to: (warnings: string[]) => string[], phrase?: object) =>
    edit.patchDoc((doc) => ({ warnings: to(doc.warnings) }), phrase);

  // The new row must be in the DOM before its field can be found and focused, hence the
  // synchronous flush.
  function add({ currentTarget }: MouseEvent) {
    flushSync(() => change((now) => [...now, '']));
    currentTarget.parentElement?.querySelector<HTMLElement>('li:last-child textarea')?.focus();
  }

  const adder = (
    <Button size="small" className="edit-warning-adder" onClick={add}>
      + Add warning
    </Button>
  );
  // A click by keyboard has detail 0 and a first mouse click 1, so both remove.
  const remover = (index: number) => (
    <div className="edit-rail">
      <IconButton
        size="small"
        icon={X}
        label={`Remove warning ${index + 1}`}
        title="Remove warning"
        // The next warning moves into this very row, and a double click must not take that one too.
        onClick={({ detail }) => detail < 2 && change((now) => now.toSpliced(index, 1))}
      />
    </div>
  );
  return (
    <Warnings after={adder}>
      {Array.from({ length: count }, (_, index) => (
        <WarningRow key={index} tools={remover(index)}>
          <InlineTextField
            label={`Warning ${index + 1}`}
            placeholder="Warning text"
            path="warnings"
            read={(doc) => doc.warnings[index]}
            onChange={(text, phrase) => change((now) => now.with(index, text), phrase)}
          />
        </WarningRow>
      ))}
    </Warnings>
  );
}
