// The procedure while it is edited: its rows, and between them the lines that add new ones.

import { memo, useLayoutEffect, useRef } from 'react';
import { SheetNote, StepList } from '../reader/Sheet.tsx';
import { Button } from '../ui/Button.tsx';
import { classes } from '../ui/classes.ts';
import { EditableStep, type EditableStepProps } from './EditableStep.tsx';
import type { EditorApi } from './edit-session.ts';
import type { EditorStep, StepKind } from './steps.ts';

const INSERTS: { kind: StepKind; label: string; title: string }[] = [
  { kind: 'text', label: '+ Text', title: 'Add a blank text step (manual, no AI)' },
  { kind: 'image', label: '+ Image', title: 'Add a step with an image you choose (manual, no AI)' },
  { kind: 'section', label: '+ Section', title: 'Add a section header / break' },
];

type EditableStepsProps = Pick<EditableStepProps, 'pictureStamp' | 'edit' | 'onOpenImage'> & { steps: EditorStep[] };

export const EditableSteps = memo(function EditableSteps({ steps, ...shared }: EditableStepsProps) {
  useFocusOnNewStep(steps);
  return (
    <StepList>
      <InsertLine edit={shared.edit} afterIndex={-1} isLast={steps.length === 0} />
      {steps.length === 0 && <SheetNote>No steps yet. Use the line above to add one.</SheetNote>}
      {steps.map((step, index) => (
        <Row key={step.id} {...shared} step={step} index={index} isLast={index === steps.length - 1} />
      ))}
    </StepList>
  );
});

/** A key redraws only the row in which it was typed. */
const Row = memo(function Row(props: EditableStepProps) {
  return (
    <div className="edit-row">
      <EditableStep {...props} />
      <InsertLine edit={props.edit} afterIndex={props.index} isLast={props.isLast} />
    </div>
  );
});

/** The last line stands open: that is where a procedure grows. */
function InsertLine({ edit, afterIndex, isLast }: { edit: EditorApi; afterIndex: number; isLast: boolean }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: three buttons, not fields of a form
    <div className={classes('edit-insert', isLast && 'edit-insert-open')} role="group" aria-label="Insert content here">
      <div>
        {INSERTS.map(({ kind, label, title }) => (
          <Button key={kind} size="small" title={title} onClick={() => edit.insertHere(afterIndex, kind)}>
            {label}
          </Button>
        ))}
      </div>
    </div>
  );
}

/** One step that was inserted, or brought back by Undo, is where the user goes on. */
function useFocusOnNewStep(steps: EditorStep[]) {
  const before = useRef(steps);
  useLayoutEffect(() => {
    const earlier = before.current;
    before.current = steps;
    if (steps.length !== earlier.length + 1) return;
    const known = new Set(earlier.map(({ id }) => id));
    const [added, another] = steps.filter(({ id }) => !known.has(id));
    const row = added && !another ? document.querySelector(`[data-step-id="${CSS.escape(added.id)}"]`) : null;
    row?.querySelector('textarea')?.focus({ preventScroll: true });
    row?.closest('.edit-row')?.scrollIntoView({ block: 'nearest' });
  }, [steps]);
}
