// The right pane: the selected step, under a bar that says where in the process it stands.

import { ChevronLeft, ChevronRight, History } from 'lucide-react';
import type { VersionDrift } from '../../../shared/requests/processes.ts';
import { useApp } from '../../commands/context.ts';
import { pressProcessStep, selectProcessStep } from '../../commands/process/edit.ts';
import { openProcessStep } from '../../commands/process/open.ts';
import { finishNote } from '../../rules/process/process-edit.ts';
import type { ProcessStepRow } from '../../rules/process/step-rows.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { Banner } from '../../ui/Banner.tsx';
import { Button, IconButton } from '../../ui/Button.tsx';
import { NotePage } from './NotePage.tsx';
import { ReaderPane } from './ReaderPane.tsx';
import { selectionOf, stepCountOf, useProcess, useStepRow } from './use-process.ts';

/**
 * Shows the selected step of the process, with a bar above for its position, its title and what
 * can be done with it. The selection in the process store drives everything: it gives the index,
 * the index gives the row, and the row's kind and state decide which buttons and which body
 * appear. Previous and Next only change that selection, and the pane follows. SAYS holds the texts
 * for when there is nothing to read; its `syncing` and `missing` keys are also values of an SOP
 * row's state.
 */
const SAYS = Object.freeze({
  empty: 'Add a step with “+ SOP” (from your library) or “+ Note” (written here).',
  unsupported: 'This step needs a newer version of Ostrel. Update Ostrel to see it. It stays in the process as it is.',
  syncing: 'This SOP is still downloading from your cloud storage. It shows here once it has arrived.',
  missing: 'This SOP is no longer in this library. It may have been deleted or moved to another library.',
});

interface StepPaneProps {
  historyOpen: boolean;
  /** Absent for a process that has no history yet. */
  onHistory: (() => void) | undefined;
}

export function StepPane({ historyOpen, onHistory }: StepPaneProps) {
  const index = useProcess(selectionOf);
  const row = useStepRow(index);
  const editing = useProcess(({ edit }) => edit !== null);
  // True only while the note being written is the very one shown. The first check matters when
  // there is neither a note edit nor a row: both keys would then be undefined, and so equal.
  const writing = useProcess(({ edit }) => Boolean(edit?.noteEdit) && edit?.noteEdit?.key === row?.key);
  return (
    <>
      <div className="process-pane-bar">
        {row && <Position index={index} isNote={row.kind === 'note'} />}
        <b className="grow cut">{row && row.kind !== 'note' && <BlurredText text={row.title} />}</b>
        {row && <StepActions row={row} index={index} editing={editing} writing={writing} />}
        {onHistory && (
          <Button kind="quiet" icon={History} aria-expanded={historyOpen} onClick={onHistory}>
            History
          </Button>
        )}
      </div>
      {row ? <StepBody row={row} writing={writing} /> : editing && <p className="process-hint">{SAYS.empty}</p>}
    </>
  );
}

function Position({ index, isNote }: { index: number; isNote: boolean }) {
  const app = useApp();
  const count = useProcess(stepCountOf);
  // Makes the props for one turn button. On the first of 3 steps, Previous aims at -1 and is
  // disabled, while Next aims at 1.
  const to = (target: number) => ({
    disabled: target < 0 || target >= count,
    onClick: () => selectProcessStep(app, target),
  });
  return (
    <>
      {count > 1 && (
        <span className="process-turn">
          <IconButton icon={ChevronLeft} label="Previous step" {...to(index - 1)} />
          <IconButton icon={ChevronRight} label="Next step" {...to(index + 1)} />
        </span>
      )}
      <span className="muted">{`Step ${index + 1} of ${count}${isNote ? ' · Note' : ''}`}</span>
    </>
  );
}

/**
 * The order of the cases counts. Writing comes first, as it happens within an edit and needs
 * Cancel and Done in place of 'Edit note'.
 */
function StepActions(props: { row: ProcessStepRow; index: number; editing: boolean; writing: boolean }) {
  const { row, index, editing, writing } = props;
  const app = useApp();
  // Returns a handler for the given ending, so both buttons share one way through finishNote.
  const finish = (how: 'done' | 'cancel') => () => app.stores.process.change((edit) => finishNote(edit, how));
  if (writing) {
    return (
      <>
        <Button onClick={finish('cancel')}>Cancel</Button>
        <Button kind="ink" onClick={finish('done')}>
          Done
        </Button>
      </>
    );
  }
  // For any other kind of step this yields false, which React draws as nothing: an SOP has no
  // action here during an edit.
  if (editing) return row.kind === 'note' && <Button onClick={() => pressProcessStep(app, index)}>Edit note</Button>;
  // Only an SOP that can be read now has a page to open; one that is syncing or missing gets no
  // button.
  if (row.kind !== 'sop' || row.state !== 'ok') return null;
  return (
    <Button kind="quiet" title="Open this SOP on its own page" onClick={() => openProcessStep(app, index)}>
      Open
    </Button>
  );
}

/**
 * Once unsupported steps and notes are dealt with, the row has a state, and any but 'ok' is looked
 * up in SAYS. A new state therefore needs a text there. The keys on NotePage and ReaderPane make
 * React start afresh for another step, so nothing held for the last one carries over.
 */
function StepBody({ row, writing }: { row: ProcessStepRow; writing: boolean }) {
  if (row.kind === 'unsupported') return <p className="process-hint">{SAYS.unsupported}</p>;
  if (row.kind === 'note') return <NotePage key={row.key} title={row.title} body={row.body} editable={writing} />;
  if (row.state !== 'ok') return <p className="process-hint">{SAYS[row.state]}</p>;
  return (
    <>
      {row.drift && <DriftNote {...row.drift} />}
      <ReaderPane key={row.docId} docId={row.docId} />
    </>
  );
}

/**
 * With `from` 2 and `to` 4 the title says v4 and 'was v2'. The entries of the changelog become one
 * text with a line for each, and an empty changelog leaves the banner with its title alone.
 */
function DriftNote({ from, to, changelog }: VersionDrift) {
  return (
    <div className="process-drift">
      <Banner icon={History} tone="warn" title={`Updated to v${to} since this process was last saved (was v${from})`}>
        {changelog.length > 0 && <BlurredText text={changelog.join('\n')} />}
      </Banner>
    </div>
  );
}
