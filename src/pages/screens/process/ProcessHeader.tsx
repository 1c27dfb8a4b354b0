// The bar above the two panes: the way back, the title, and what can be done with the process.

import { ArrowLeft } from 'lucide-react';
import { useState } from 'react';
import { useApp } from '../../commands/context.ts';
import { backFromProcess, editProcess, saveProcess } from '../../commands/process/edit.ts';
import type { ProcessState } from '../../state/process.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import { Icon, ProcessIcon } from '../../ui/Icon.tsx';
import { HeldProcessActions } from '../review/Decisions.tsx';
import { SignoffExportDialog } from './SignoffExportDialog.tsx';
import { useMayEditProcess, useProcess } from './use-process.ts';

/**
 * Draws the bar from small slices of the process state, and swaps its buttons when an edit begins
 * or ends. The tip of Back is chosen from the innermost state outwards: the adding pane, then an
 * edit of an existing process, then the place the reader came from. A new process has an edit but
 * no `ref`, so its tip already names the library.
 */
function backTipOf({ edit, ref }: ProcessState): string {
  if (edit?.addPane) return 'Back to the steps';
  if (edit && ref) return 'Stop editing';
  return ref?.held ? 'Back to Review' : 'Back to the library';
}

export function ProcessHeader({ title }: { title: string }) {
  const app = useApp();
  const editing = useProcess(({ edit }) => edit !== null);
  return (
    <header className="sop-bar">
      <Button kind="quiet" icon={ArrowLeft} title={useProcess(backTipOf)} onClick={() => backFromProcess(app)}>
        Back
      </Button>
      <Icon of={ProcessIcon} className="process-sign" />
      <h1 className="grow cut">{title}</h1>
      {editing ? <EditActions /> : <ReadActions title={title} />}
    </header>
  );
}

function EditActions() {
  const app = useApp();
  const isNew = useProcess(({ ref }) => ref === null);
  const saving = useProcess((state) => state.saving);
  // A title of spaces trims to nothing and counts as missing, which keeps Done disabled and
  // changes its tip.
  const titled = useProcess(({ edit }) => Boolean(edit?.form.title.trim()));
  // A note and the adding pane have a Done of their own.
  const occupied = useProcess(({ edit }) => Boolean(edit?.noteEdit ?? edit?.addPane));
  return (
    <>
      <Chip tone="marker" className="sop-state">
        {isNew ? 'New Process' : 'Editing'}
      </Chip>
      {!occupied && (
        <Button
          kind="ink"
          disabled={!titled}
          busy={saving && 'Saving…'}
          title={titled ? 'Save this process' : 'Give the process a title first'}
          onClick={() => saveProcess(app)}
        >
          Done
        </Button>
      )}
    </>
  );
}

/**
 * Without loaded content the process counts as having no steps, so the button stays disabled until
 * the load is through. The dialog is mounted only while it is open and so begins afresh each time.
 */
function SignoffExport() {
  const hasSteps = useProcess(({ loaded }) => Boolean(loaded?.steps.length));
  const [exporting, setExporting] = useState(false);
  return (
    <>
      <Button
        disabled={!hasSteps}
        title={hasSteps ? 'Export a fillable signoff sheet' : 'Add at least one step before exporting a signoff sheet'}
        onClick={() => setExporting(true)}
      >
        Export signoff sheet
      </Button>
      {exporting && <SignoffExportDialog onClose={() => setExporting(false)} />}
    </>
  );
}

function ReadActions({ title }: { title: string }) {
  const app = useApp();
  const mayEdit = useMayEditProcess();
  const loaded = useProcess((state) => state.loaded);
  // Read from `ref` and not from `loaded`, so the export of a held process stays hidden even
  // before its content is there. The decisions need the content itself and wait for `loaded`.
  const isHeld = useProcess(({ ref }) => ref?.held === true);
  return (
    <>
      {loaded?.held && <HeldProcessActions held={loaded.held} title={title} updatedAt={loaded.process.updated_at} />}
      {!isHeld && <SignoffExport />}
      {mayEdit && (
        <Button kind="ink" disabled={!loaded} onClick={() => editProcess(app)}>
          Edit
        </Button>
      )}
    </>
  );
}
