// The numbered steps. Only those in view exist. The selected one is the list's stop for Tab; the arrows move it.

import { ArrowDown, ArrowUp, GripVertical, Plus, X } from 'lucide-react';
import {
  type DragEvent,
  type KeyboardEvent,
  memo,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useApp } from '../../commands/context.ts';
import { addNoteAfter, pressProcessStep, selectProcessStep } from '../../commands/process/edit.ts';
import { moveStep, openAddPane, removeStep } from '../../rules/process/process-edit.ts';
import type { ProcessStepRow } from '../../rules/process/step-rows.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { Chip, Disc } from '../../ui/Badges.tsx';
import { Button, IconButton } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { Icon } from '../../ui/Icon.tsx';
import { useVirtualRows } from '../../ui/use-virtual-rows.ts';
import { indexAfterKey } from '../library/grid-keys.ts';
import { selectionOf, stepCountOf, useProcess, useStepRow } from './use-process.ts';
import './StepList.css';

/**
 * Draws the steps as a virtual list and lets them be selected, moved, removed and added to. Clicks
 * and keys change the selection in the process store; the new selection comes back as the pinned
 * row, and useFollowSelection then scrolls to it and moves the focus. Arrow buttons and dragging
 * both end in moveStep, and a drag relies on the dragged step having been selected at its start.
 * Steps in the edit's `freshKeys` carry a 'New' chip until useFreshMarks empties that set.
 */
const HEIGHT = Object.freeze({ step: 55, insertPoint: 24 });
const FRESH_MS = 2600;
/**
 * A type of its own lets a row tell a dragged step from files or text dragged in from elsewhere.
 */
const DRAG_TYPE = 'application/x-ostrel-process-step';

export function StepList({ scroller }: { scroller: RefObject<HTMLElement | null> }) {
  const app = useApp();
  const count = useProcess(stepCountOf);
  const selection = useProcess(selectionOf);
  const editing = useProcess(({ edit }) => edit !== null);
  // All rows are equally high: 55 when reading, and 55 + 24 = 79 when editing, because the insert
  // point after a step lies within its row. The callback changes only with `editing`, which is
  // when the heights do.
  const heightOf = useCallback(() => HEIGHT.step + (editing ? HEIGHT.insertPoint : 0), [editing]);
  const { list, height, rows } = useVirtualRows<HTMLOListElement>({ scroller, count, heightOf, pinned: selection });
  useFollowSelection(list, selection, count, rows.length > 0);
  useFreshMarks();

  function onKeyDown(event: KeyboardEvent) {
    // Keys pressed on the buttons inside a step bubble up to here as well. They are left alone, so
    // that Enter on a remove button does not also press the step.
    if (!(event.target instanceof HTMLElement) || !event.target.matches('.process-step')) return;
    const next = indexAfterKey(event.key, selection, { count, columns: 1, rowsPerPage: 8 });
    if (next === null && event.key !== 'Enter') return;
    event.preventDefault();
    // Only Enter can get here without a next index, since any other such key has returned above.
    if (next === null) pressProcessStep(app, selection);
    else selectProcessStep(app, next);
  }

  return (
    <div className={classes('process-steps', editing && 'process-steps-editing')}>
      {editing && <InsertPoint afterIdx={-1} reachable last={count === 0} />}
      <ol ref={list} aria-label="Steps" style={{ height }} onKeyDown={onKeyDown}>
        {rows.map(({ index, top }) => (
          <Step key={index} index={index} top={top} count={count} editing={editing} selected={index === selection} />
        ))}
      </ol>
    </div>
  );
}

/** Keeps the selected step in view. The focus goes with it when it was in the list, or has just lost its place. */
function useFollowSelection(list: RefObject<HTMLElement | null>, selection: number, count: number, drawn: boolean) {
  // Of use only on the first render: the ref below keeps its starting value, whatever becomes of
  // the fresh keys later.
  const hasFresh = useProcess(({ edit }) => Boolean(edit?.freshKeys.size));
  const writing = useProcess(({ edit }) => Boolean(edit?.noteEdit));
  // The first step of a process that has just been opened leaves the head in view.
  const atRest = useRef(!hasFresh && selection <= 0);
  // A layout effect runs before the browser paints, so the list is not first seen in its old
  // position. `count` and `drawn` are among the dependencies because the selected row may be
  // replaced, or first appear, while the index stays the same.
  useLayoutEffect(() => {
    const step = list.current?.querySelector<HTMLElement>('[aria-current]');
    if (!step || !drawn) return;
    // For a list at rest on its first step nothing scrolls. The next line ends that state, so
    // coming back to step 1 later does scroll.
    if (!atRest.current || selection > 0) step.scrollIntoView({ block: 'nearest' });
    atRest.current = false;
    const focused = document.activeElement;
    // The focus is taken only from within the list, or from the body, where it falls when the
    // focused element is removed. A field elsewhere keeps it, and so does a note that is being
    // written.
    if (writing || (focused !== document.body && !list.current?.contains(focused))) return;
    // Set by the move buttons. After 'up' the matching button of the step's new place is looked
    // for; if the step is now first, that button is disabled and the step itself gets the focus.
    // Without a mark no button matches, with the same result.
    const tool = list.current?.dataset.follow;
    (step.querySelector<HTMLElement>(`[data-tool="${tool}"]:enabled`) ?? step).focus({ preventScroll: true });
    // The mark serves for one move. Left in place, it would send the focus to a button on the next
    // plain change of selection.
    delete list.current?.dataset.follow;
  }, [list, selection, count, drawn, writing]);
}

function useFreshMarks() {
  const { clock, stores } = useApp();
  const freshKeys = useProcess(({ edit }) => edit?.freshKeys);
  useEffect(() => {
    // This also ends the cycle: the timer puts in a new, empty set, which runs the effect once
    // more and stops here.
    if (!freshKeys?.size) return;
    return clock.after(FRESH_MS, () => stores.process.change((edit) => ({ ...edit, freshKeys: new Set() })));
  }, [clock, stores, freshKeys]);
}

interface StepProps {
  index: number;
  top: number;
  count: number;
  editing: boolean;
  selected: boolean;
}

/**
 * The props are plain numbers and booleans, so memo can skip rows whose place and selection are
 * unchanged when the list draws again. The content comes from the store through useStepRow, not
 * from the props.
 */
const Step = memo(function Step({ index, top, count, editing, selected }: StepProps) {
  const app = useApp();
  const row = useStepRow(index);
  const fresh = useProcess(({ edit }) => Boolean(row && edit?.freshKeys.has(row.key)));
  // An unsupported step gets no grip and no tools, but others can still be dropped on it, as the
  // target handlers do not depend on this.
  const movable = editing && row?.kind !== 'unsupported';
  const { isTarget, ...drag } = useStepDrag(index, movable);
  if (!row) return null;
  return (
    <li style={{ top }} aria-posinset={index + 1} aria-setsize={count} {...drag.target}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the list hears the keys */}
      <div
        className={classes('process-step', isTarget && 'process-step-target')}
        tabIndex={selected ? 0 : -1}
        aria-current={selected ? 'step' : undefined}
        data-state={row.kind === 'sop' ? row.state : row.kind}
        onClick={({ target }) => target instanceof Element && !target.closest('button') && pressProcessStep(app, index)}
        {...drag.source}
      >
        {movable && (
          <span className="process-grip" title="Drag to reorder">
            <Icon of={GripVertical} size={14} />
          </span>
        )}
        <Disc>{index + 1}</Disc>
        <StepTexts row={row} />
        {row.kind === 'note' && <Chip>Note</Chip>}
        {fresh && <Chip tone="marker">New</Chip>}
        {movable && <StepTools index={index} count={count} selected={selected} title={row.title} />}
      </div>
      {editing && <InsertPoint afterIdx={index} reachable={selected} last={index === count - 1} />}
    </li>
  );
});

/**
 * The non-breaking space holds the second line open when there is no text for it, so the step does
 * not become lower than the height the list reckons with.
 */
function StepTexts({ row: { title, line } }: { row: ProcessStepRow }) {
  return (
    <div className="grow">
      <b className={classes('cut', !title && 'faint')}>
        <BlurredText text={title || 'Step name'} />
      </b>
      <small className="cut">{line || '\u00a0'}</small>
    </div>
  );
}

function StepTools({ index, count, selected, title }: Omit<StepProps, 'top' | 'editing'> & { title: string }) {
  const { process } = useApp().stores;
  // The button is disabled where the move would leave the list: with 3 steps, 'up' on index 0 aims
  // at -1 and 'down' on index 2 aims at 3.
  const mover = (way: 'up' | 'down', to: number) => (
    <IconButton
      size="small"
      icon={way === 'up' ? ArrowUp : ArrowDown}
      label={`Move step ${way}`}
      data-tool={way}
      disabled={to < 0 || to >= count}
      onClick={({ currentTarget }) => {
        // The same button of the step's new place gets the focus, so that it can be pressed again.
        currentTarget.closest('ol')?.setAttribute('data-follow', way);
        // The mark above must be set before this change, since the effect that reads it runs once
        // the new order is drawn.
        process.change((edit) => moveStep(edit, index, to));
      }}
    />
  );
  return (
    <span className="process-step-tools">
      {selected && count > 1 && mover('up', index - 1)}
      {selected && count > 1 && mover('down', index + 1)}
      <IconButton
        size="small"
        icon={X}
        label={`Remove ${title || 'step'}`}
        title="Remove step"
        tabIndex={selected ? 0 : -1}
        onClick={() => process.change((edit) => removeStep(edit, index))}
      />
    </span>
  );
}

function useStepDrag(index: number, movable: boolean) {
  const app = useApp();
  const [isTarget, setIsTarget] = useState(false);
  function accept(event: DragEvent) {
    // During a drag the browser reveals only the types of the data, not the data itself, so the
    // type is all that can be checked here.
    if (!event.dataTransfer.types.includes(DRAG_TYPE)) return;
    // Without this the browser takes the row for a place where nothing can be dropped, and no drop
    // event comes.
    event.preventDefault();
    setIsTarget(true);
  }
  return {
    isTarget,
    source: {
      draggable: movable,
      onDragStart({ dataTransfer }: DragEvent) {
        // Selected, it stays in the page however far the list scrolls under the drag.
        selectProcessStep(app, index);
        // The value is never read. The type alone marks the drag, and the drop takes the step from
        // the selection.
        dataTransfer.setData(DRAG_TYPE, 'selected');
        dataTransfer.effectAllowed = 'move';
      },
    },
    target: {
      onDragEnter: accept,
      onDragOver: accept,
      // This also fires when the pointer passes onto something inside the row; the dragover that
      // follows sets the mark again.
      onDragLeave: () => setIsTarget(false),
      onDrop(event: DragEvent) {
        setIsTarget(false);
        if (!event.dataTransfer.types.includes(DRAG_TYPE)) return;
        event.preventDefault();
        // Dragging step 5 onto step 2 calls moveStep with 4 and 1, the selection being the index
        // set when the drag began.
        app.stores.process.change((edit) => moveStep(edit, edit.selection, index));
      },
    },
  };
}

/** `reachable`: Tab stops here. `last`: it shows without being pointed at. */
function InsertPoint({ afterIdx, reachable, last }: { afterIdx: number; reachable: boolean; last: boolean }) {
  const app = useApp();
  const look = { kind: 'quiet', size: 'small', icon: Plus, tabIndex: reachable ? 0 : -1 } as const;
  // An `afterIdx` of -1 stands for the place before the first step, as the insert point above the
  // list passes it.
  const addSops = () => app.stores.process.change((edit) => openAddPane(edit, afterIdx));
  return (
    <fieldset className={classes('process-insert', last && 'process-insert-last')} aria-label="Add a step here">
      <Button {...look} title="Add SOPs from your library here" onClick={addSops}>
        SOP
      </Button>
      <Button {...look} title="Write a note here" onClick={() => addNoteAfter(app, afterIdx)}>
        Note
      </Button>
    </fieldset>
  );
}
