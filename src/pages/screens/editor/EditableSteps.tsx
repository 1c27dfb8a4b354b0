// The procedure while it is edited: its rows, and between them the lines that add new ones.

import { memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { SheetNote, StepList } from '../../sheet/Sheet.tsx';
import type { EditorApi } from '../../state/open-sop/edit-session.ts';
import type { EditorStep, StepKind } from '../../state/open-sop/steps.ts';
import { Button } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { EditableStep, type EditableStepProps } from './EditableStep.tsx';
import { useKeptWhile, useOpenDoc, useOpenStep } from './use-open-doc.ts';

const INSERTS: { kind: StepKind; label: string; title: string }[] = [
  { kind: 'text', label: '+ Text', title: 'Add a blank text step (manual, no AI)' },
  { kind: 'image', label: '+ Image', title: 'Add a step with an image you choose (manual, no AI)' },
  { kind: 'section', label: '+ Section', title: 'Add a section header / break' },
];

/** From here on rows out of view are neither laid out nor painted, or every key would pay for all of them. */
const LONG_LIST = 30;

type EditableStepsProps = Pick<EditableStepProps, 'pictureStamp' | 'edit' | 'onOpenImage'>;

export function EditableSteps(shared: EditableStepsProps) {
  const keep = useKeptWhile(haveSameOrder);
  const steps = useOpenDoc((doc) => keep(doc.steps));
  const ids = useMemo(() => steps?.map(({ id }) => id) ?? [], [steps]);
  const areMeasured = useWasPainted();
  useFocusOnNewStep(ids);
  return (
    <StepList>
      <InsertLine edit={shared.edit} afterIndex={-1} isLast={ids.length === 0} />
      {ids.length === 0 && <SheetNote>No steps yet. Use the line above to add one.</SheetNote>}
      <div className={classes(ids.length >= LONG_LIST && areMeasured && 'edit-long-list')}>
        {ids.map((id, index) => (
          <Row key={id} {...shared} index={index} isLast={index === ids.length - 1} />
        ))}
      </div>
    </StepList>
  );
}

/** A skipped row keeps the height it last had. Skipped from the start, it would be guessed, and the sheet would jump. */
function useWasPainted(): boolean {
  const [wasPainted, setPainted] = useState(false);
  useEffect(() => {
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setPainted(true));
    });
    return () => cancelAnimationFrame(frame);
  }, []);
  return wasPainted;
}

function haveSameOrder(known: EditorStep[], now: EditorStep[]): boolean {
  return known.length === now.length && known.every(({ id }, index) => id === now[index]?.id);
}

function differOnlyInText(known: EditorStep, now: EditorStep): boolean {
  const isText = (field: string) => field === 'instruction' || field === 'notes';
  return Object.entries(now).every(([field, value]) => isText(field) || value === Reflect.get(known, field));
}

const Row = memo(function Row(props: Omit<EditableStepProps, 'step'>) {
  const step = useOpenStep(props.index, useKeptWhile(differOnlyInText));
  if (!step) return null;
  return (
    <div className="edit-row">
      <EditableStep {...props} step={step} />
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
function useFocusOnNewStep(ids: string[]) {
  const before = useRef(ids);
  useLayoutEffect(() => {
    const known = new Set(before.current);
    before.current = ids;
    const [added, another] = ids.filter((id) => !known.has(id));
    const row = added && !another ? document.querySelector(`[data-step-id="${CSS.escape(added)}"]`) : null;
    row?.querySelector('textarea')?.focus({ preventScroll: true });
    row?.closest('.edit-row')?.scrollIntoView({ block: 'nearest' });
  }, [ids]);
}
