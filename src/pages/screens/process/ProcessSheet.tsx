// The left pane: what the process is called and who made it, and below that its steps.

import { Folder } from 'lucide-react';
import { useRef } from 'react';
import { introText, PROCESS_DAYS, type Process } from '../../../shared/process.ts';
import { useApp } from '../../commands/context.ts';
import { loadProcess } from '../../commands/process/open.ts';
import { shortLocalDate } from '../../rules/dates.ts';
import { folderPathLabel } from '../../rules/folders.ts';
import { changeForm } from '../../rules/process/process-edit.ts';
import type { ProcessForm } from '../../rules/process/process-form.ts';
import { stepCountText } from '../../rules/process/step-rows.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Field } from '../../ui/Field.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { GrowingField } from './GrowingField.tsx';
import { StepList } from './StepList.tsx';
import { stepCountOf, useMayEditProcess, useProcess, useRootLabel } from './use-process.ts';
import './ProcessSheet.css';

/**
 * Draws the process's head and leaves the steps below it to StepList, which gets the ref of the
 * scrolling box they share. Whether the process store holds an `edit` decides what the head looks
 * like: EditHead's fields while there is one, otherwise ReadHead's plain text from the loaded
 * process. The fields keep no text of their own here. Each reads its value from the edit's form
 * and sends what is typed back to the store through useFormField, so the form there is the one
 * source for what is shown.
 */
const SUMMARY_HINT =
  'Add a short summary (optional). For example: work top to bottom, and initial each step as you finish it.';

export function ProcessSheet() {
  const app = useApp();
  const scroller = useRef<HTMLDivElement>(null);
  const editing = useProcess(({ edit }) => edit !== null);
  const process = useProcess(({ loaded }) => loaded?.process);
  // Only one of the two errors is shown at a time. A save error belongs to an edit, and the load
  // error counts only outside one, which is why the retry button below can simply load again
  // without touching an edit.
  const error = useProcess(({ edit, saveError, loadError }) => (edit ? saveError : loadError));
  return (
    <>
      {/* Outside the part that scrolls: a failed save must be seen from anywhere in the list. */}
      <ErrorLine error={error} />
      {!editing && error && (
        <div className="process-retry">
          <Button onClick={() => loadProcess(app)}>Try again</Button>
        </div>
      )}
      <div className="process-sheet" ref={scroller}>
        <div className="process-head">
          <p className="process-small">Process</p>
          {editing ? <EditHead /> : process && <ReadHead process={process} />}
          {process?._readOnly && <p className="process-notice">This process is too large to edit here.</p>}
          {process?._newerFormat && (
            <p className="process-notice">Made with a newer version of Ostrel. Some steps can’t be shown here.</p>
          )}
          {(editing || process) && <StepsHeading />}
        </div>
        <StepList scroller={scroller} />
      </div>
    </>
  );
}

function ReadHead({ process: { title, author, department, created_at, intro } }: { process: Process }) {
  // Blank parts drop out before the join, so no separator is left dangling: an author 'Ana ' with
  // a department of only spaces gives 'Ana · ' and then the date.
  const meta = [author.trim(), department.trim(), shortLocalDate(created_at)].filter(Boolean).join(' · ');
  return (
    <>
      <h2 className="process-title">{title || 'Untitled process'}</h2>
      {meta && <p className="muted">{meta}</p>}
      {introText(intro) && <p className="process-summary">{introText(intro)}</p>}
    </>
  );
}

/**
 * Gives the pair of `value` and `onChange` that a field takes by spreading. Steps are left out of
 * the names because every field here deals in plain text. As a hook it has to be called on each
 * render in the same order, also where the call sits inside the markup.
 */
function useFormField(name: Exclude<keyof ProcessForm, 'steps'>) {
  const { process } = useApp().stores;
  return {
    value: useProcess(({ edit }) => edit?.form[name] ?? ''),
    // The change is worked out from the edit that the store hands in, not from the one last drawn,
    // and names just this field.
    onChange: (text: string) => process.change((edit) => changeForm(edit, { [name]: text })),
  };
}

function EditHead() {
  const { library } = useApp().stores;
  // Undefined as long as the process has no `ref`. That tells a process still to be stored from
  // one that has its place, and picks between 'Saves to' and 'In' below.
  const storedIn = useProcess(({ ref }) => ref?.folderRel);
  const activeFolder = useStore(library, ({ libraryRel }) => libraryRel);
  // Falls back to the library's current folder only for null or undefined. An empty string counts
  // as a stored folder and is passed on as it is.
  const folder = folderPathLabel(useRootLabel(), storedIn ?? activeFolder);
  const title = useFormField('title');
  // The title takes the focus only when there is no `ref`, no title and no step. One added step is
  // enough to leave the focus where it was.
  const isUnbegun = useProcess((state) => !state.ref && !state.edit?.form.title && stepCountOf(state) === 0);
  return (
    <>
      <GrowingField
        className="process-title"
        label="Title"
        placeholder="New employee onboarding"
        maxLength={160}
        oneLine
        autoFocus={isUnbegun}
        {...title}
      />
      <div className="process-facts">
        <Field label="Created by" placeholder="Author name" maxLength={120} {...useFormField('createdBy')} />
        <Field
          label="Dept"
          aria-label="Department"
          placeholder="e.g. IT"
          maxLength={120}
          {...useFormField('department')}
        />
        <Field
          label="Created"
          aria-label="Date created"
          type="date"
          min={PROCESS_DAYS.first}
          max={PROCESS_DAYS.last}
          {...useFormField('createdAt')}
        />
      </div>
      <GrowingField
        className="process-summary"
        label="Summary (optional)"
        placeholder={SUMMARY_HINT}
        maxLength={600}
        {...useFormField('summary')}
      />
      <p className="process-small process-folder">
        <Icon of={Folder} size={12} />
        <span className="cut">{`${storedIn === undefined ? 'Saves to' : 'In'} ${folder}`}</span>
      </p>
    </>
  );
}

function StepsHeading() {
  const mayEdit = useMayEditProcess();
  const count = useProcess(stepCountOf);
  // Null outside an edit, so the text on the kinds of steps shows only while editing. The line for
  // an empty process depends on it too: it needs both no such text and a count of 0.
  const kinds = useProcess(({ edit }) => edit && stepCountText(edit.form.steps));
  return (
    <>
      <div className="process-steps-heading">
        <h2>Steps{count > 0 && <span className="faint"> · {count}</span>}</h2>
        {kinds && <span className="process-small">{kinds}</span>}
      </div>
      {!kinds && count === 0 && (
        <p className="muted">This process has no steps yet.{mayEdit && ' Use Edit to add SOPs and notes.'}</p>
      )}
    </>
  );
}
