// The SOP on top of the reader's stack: a bar with what can be done, and below it the sheet, read or edited.

import { ArrowLeft, Cloud, Trash2, TriangleAlert } from 'lucide-react';
import { shownTitle } from '../../../shared/manifest.ts';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import { beginEdit } from '../../commands/edit.ts';
import { backFromReader } from '../../commands/process/open.ts';
import { useHasLasted } from '../../commands/use-has-lasted.ts';
import { type NavEntry, navTop } from '../../rules/nav-stack.ts';
import { UPDATING_NOTE } from '../../rules/open-answers.ts';
import { versionEditRight } from '../../rules/rights.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { Desk } from '../../sheet/Desk.tsx';
import { useStore } from '../../state/store.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Banner } from '../../ui/Banner.tsx';
import { Button } from '../../ui/Button.tsx';
import { useEscape } from '../../ui/use-escape.ts';
import { type Editing, useEditing } from '../editor/editing.tsx';
import { ReadPage } from './ReadPage.tsx';
import type { Reading } from './reading.ts';
import { useReading } from './use-reading.ts';
import './SopScreen.css';

const NOTICEABLE_WAIT_MS = 300;

export function SopScreen() {
  const nav = useStore(useApp().stores.reader, (reader) => reader.nav);
  const entry = navTop(nav);
  return entry && <SopViewer entry={entry} canGoBack={nav.entries.length > 1} />;
}

function SopViewer({ entry, canGoBack }: { entry: NavEntry; canGoBack: boolean }) {
  const app = useApp();
  const editing = useEditing();
  const { reading, retry } = useReading(entry);
  const hydrating = useStore(app.stores.library, (library) => library.hydratingId === entry.id);
  useEscape(entry.mode === 'read' ? () => backFromReader(app) : null);

  const shown = !editing && reading.status === 'shown' ? reading : null;
  const title = (editing ?? shown?.doc)?.title.trim();
  const name = title === undefined ? 'SOP' : `${title || 'SOP'}, ${editing ? 'editing' : 'read'}`;
  const backTip = canGoBack ? 'Back to the previous SOP' : `Back${editing ? '' : ' (Esc)'}`;
  return (
    <section className="sop-screen" aria-label={name}>
      <header className="sop-bar">
        <Button kind="quiet" icon={ArrowLeft} title={backTip} onClick={() => backFromReader(app)}>
          Back
        </Button>
        <h1 className="grow cut">{title !== undefined && <BlurredText text={shownTitle(title)} />}</h1>
        {editing ? <EditActions editing={editing} /> : <ReadActions reading={reading} />}
      </header>
      {shown?.outdated && <OutdatedBanner error={shown.error} />}
      <div className="sop-stage">
        <Desk editing={editing !== null}>
          {editing ? editing.page : <ReadPage key={entry.id} reading={reading} hydrating={hydrating} onRetry={retry} />}
          {editing?.onDelete && (
            <Button kind="danger" icon={Trash2} className="sop-delete" onClick={editing.onDelete}>
              Delete this SOP
            </Button>
          )}
        </Desk>
      </div>
    </section>
  );
}

/** Somebody who follows an SOP that has been withdrawn must not be told that it is merely updating. */
function OutdatedBanner({ error }: { error: string | undefined }) {
  if (!error) return <Banner icon={Cloud} title={UPDATING_NOTE} />;
  return (
    <Banner
      icon={TriangleAlert}
      tone="warn"
      title="This SOP can’t be read any more, so this is the last version you had."
    >
      {error}
    </Banner>
  );
}

function ReadActions({ reading }: { reading: Reading }) {
  const app = useApp();
  const rights = useLibraryRights();
  const isOpening = useStore(app.stores.reader, (reader) => reader.beginningEdit !== null);
  const isSlow = useHasLasted(isOpening, NOTICEABLE_WAIT_MS);
  if (reading.status !== 'shown') return null;
  return (
    <>
      {reading.doc.version_pending && <span className="sop-state faint">Draft version, not yet finalized</span>}
      {!reading.outdated && versionEditRight(rights, reading.doc) && (
        <Button kind="ink" busy={isSlow && 'Opening…'} onClick={() => beginEdit(app)}>
          Edit
        </Button>
      )}
    </>
  );
}

function EditActions({ editing: { viewOnly, onCancel, onDone } }: { editing: Editing }) {
  return (
    <>
      {!viewOnly && (
        <Chip tone="marker" className="sop-state">
          Editing
        </Chip>
      )}
      {onCancel && (
        <Button title="Undo the changes made since you pressed Edit" onClick={onCancel}>
          Cancel
        </Button>
      )}
      {onDone && (
        <Button kind="ink" title="Save and return to reading" onClick={onDone}>
          Done
        </Button>
      )}
    </>
  );
}
