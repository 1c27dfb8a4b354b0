// The SOP on top of the reader's stack: a bar with what can be done, and below it the sheet, read or edited.

import { ArrowLeft, Camera, Cloud, History, Trash2, TriangleAlert } from 'lucide-react';
import { useMemo } from 'react';
import { allDocs } from '../../../shared/listing.ts';
import { shownTitle } from '../../../shared/manifest.ts';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import { beginEdit } from '../../commands/edit.ts';
import { backFromReader } from '../../commands/process/open.ts';
import { useHasLasted } from '../../commands/use-has-lasted.ts';
import { viewCurrent } from '../../commands/versions/history.ts';
import { type NavEntry, navTop } from '../../rules/nav-stack.ts';
import { UPDATING_NOTE } from '../../rules/open-answers.ts';
import { versionEditRight } from '../../rules/rights.ts';
import { isOpenCopy } from '../../rules/versions.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { Desk } from '../../sheet/Desk.tsx';
import { useStore } from '../../state/store.ts';
import type { VersionsState } from '../../state/versions.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Banner } from '../../ui/Banner.tsx';
import { Button } from '../../ui/Button.tsx';
import { useEscape } from '../../ui/use-escape.ts';
import { type Editing, useEditing } from '../editor/editing.tsx';
import { ReaderExportButtons } from '../export/ExportButtons.tsx';
import { HeldSopActions, ProposalActions } from '../review/Decisions.tsx';
import { NewVersionDialog } from '../versions/NewVersionDialog.tsx';
import { useVersions } from '../versions/use-versions.ts';
import { EditorVersionMenu, VersionMenu } from '../versions/VersionMenu.tsx';
import { DuplicateNotice } from './DuplicateNotice.tsx';
import { ReadPage } from './ReadPage.tsx';
import type { Reading } from './reading.ts';
import { SopRail } from './SopRail.tsx';
import { useReading } from './use-reading.ts';
import './SopScreen.css';

/**
 * An opening shorter than this never shows as busy, which spares the button a flicker.
 */
const NOTICEABLE_WAIT_MS = 300;
const STILL_A_DRAFT = 'This version is still a draft. It is finalized when someone edits it and leaves it.';

/**
 * Held comes first: an SOP with both flags counts as 'held'.
 */
function waitingKind({ held, pending_publish }: { held?: boolean; pending_publish?: boolean }) {
  if (held) return 'held';
  return pending_publish ? 'proposal' : null;
}

/**
 * The viewer is a separate component so that its hooks can rely on an entry. With an empty stack
 * nothing is drawn. Two or more entries mean that Back has an SOP to return to, which the tip then
 * says.
 */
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
  // In this state the screen leaves out both the rail and the duplicate notice.
  const detached = useStore(app.stores.openSop, (state) => state.isViewOnly);
  // The document open in the store is asked first, then the one that was read, and until either
  // exists the stack entry itself. That way a waiting SOP is known as such while it still loads.
  const waitsAs = useStore(app.stores.openSop, ({ activeDoc }) =>
    waitingKind(activeDoc ?? (reading.status === 'shown' ? reading.doc : entry)),
  );
  const versions = useVersions(entry, detached || waitsAs !== null);
  // Escape leaves the page in read mode only. During an edit the handler is null, and the tip on
  // Back drops its "(Esc)" to match.
  useEscape(entry.mode === 'read' ? () => backFromReader(app) : null);

  // Null during an edit even if a reading is ready. The outdated banner, the older version and its
  // banner all hang on it, so none of them can appear over the editor.
  const shown = !editing && reading.status === 'shown' ? reading : null;
  const older = shown && versions.viewed;
  // Undefined means that nothing has been read or edited yet, while an empty string is an SOP
  // without a title. The lines below compare with undefined to keep the two apart.
  const title = (editing ?? shown?.doc)?.title.trim();
  // The listing is searched only while the title is unknown; null skips the search.
  const listedTitle = useListedTitle(title === undefined ? entry.id : null);
  const barTitle = title ?? listedTitle;
  // "Boiler check" gives "Boiler check, read" or "Boiler check, editing", an empty title gives
  // "SOP, read", and an SOP that isn't there yet is just "SOP".
  const name = title === undefined ? 'SOP' : `${title || 'SOP'}, ${editing ? 'editing' : 'read'}`;
  const backTip = canGoBack ? 'Back to the previous SOP' : `Back${editing ? '' : ' (Esc)'}`;
  // An older version is drawn by putting its document into the current reading, so ReadPage needs
  // no case for it. The page's key is the id of the version or else of the entry, so going from
  // one to another mounts a new page and carries no state across.
  return (
    <section className="sop-screen" aria-label={name}>
      <header className="sop-bar">
        <Button kind="quiet" icon={ArrowLeft} title={backTip} onClick={() => backFromReader(app)}>
          Back
        </Button>
        <h1 className="grow cut">{barTitle !== undefined && <BlurredText text={shownTitle(barTitle)} />}</h1>
        {editing ? (
          <EditActions
            id={entry.id}
            editing={editing}
            hasVersions={!waitsAs && !isOpenCopy(versions.history?.versions)}
          />
        ) : (
          <ReadActions id={entry.id} reading={reading} versions={versions} />
        )}
      </header>
      <div className="sop-beside">
        <div className="sop-main">
          {shown?.outdated && <OutdatedBanner error={shown.error} />}
          {older && <OlderBanner id={entry.id} versions={versions} />}
          {(editing || shown) && !older && !detached && <DuplicateNotice id={entry.id} held={entry.held === true} />}
          <div className="sop-stage">
            <Desk editing={editing !== null}>
              {editing ? (
                editing.page
              ) : (
                <ReadPage
                  key={older?.id ?? entry.id}
                  reading={older ? { ...shown, doc: older.doc } : reading}
                  hydrating={hydrating}
                  onRetry={retry}
                />
              )}
              {editing?.onDelete && (
                <Button kind="danger" icon={Trash2} className="sop-delete" onClick={editing.onDelete}>
                  Delete this SOP
                </Button>
              )}
            </Desk>
          </div>
        </div>
        {!detached && <SopRail id={entry.id} shown={shown} editing={editing} versions={versions} waitsAs={waitsAs} />}
      </div>
      {versions.dialog && <NewVersionDialog dialog={versions.dialog} busy={versions.busy} />}
    </section>
  );
}

/** Until the SOP is read, and when it can't be, the bar still says which one was opened. */
function useListedTitle(id: string | null): string | undefined {
  // With a null id the selector gives undefined whatever the listing holds, so changes to the
  // library don't matter once the title is known.
  const tree = useStore(useApp().stores.library, ({ listing }) => (id === null ? undefined : listing?.tree));
  // Walks all documents of the tree, so it is done again only for a new tree or id. An id that
  // isn't listed gives undefined, and the heading stays empty.
  return useMemo(
    () =>
      tree &&
      allDocs(tree)
        .find((row) => row.id === id)
        ?.title.trim(),
    [tree, id],
  );
}

/** Somebody who follows an SOP that has been withdrawn must not be told that it is merely updating. */
function OutdatedBanner({ error }: { error: string | undefined }) {
  // No error means that a newer copy is on its way. An error means that the text on show is all
  // there is, and the banner gives the reason.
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

function OlderBanner({ id, versions: { history, viewed } }: { id: string; versions: VersionsState }) {
  const app = useApp();
  // The label in the version list goes before the one in the document itself. An empty label
  // counts as missing, and so does a version that the list doesn't hold.
  const label = history?.versions.find((row) => row.id === viewed?.id)?.version || viewed?.doc.version;
  const back = <Button onClick={() => viewCurrent(app, id)}>Back to current</Button>;
  return <Banner icon={History} title={`Viewing v${label} — older version`} actions={back} />;
}

/**
 * Nothing is offered until the SOP has been read, since each action needs its document.
 */
function ReadActions({ id, reading, versions }: { id: string; reading: Reading; versions: VersionsState }) {
  const app = useApp();
  const rights = useLibraryRights();
  const isOpening = useStore(app.stores.reader, (reader) => reader.beginningEdit !== null);
  // The busy look waits for the delay, but isOpening itself disables the version menu at once.
  const isSlow = useHasLasted(isOpening, NOTICEABLE_WAIT_MS);
  if (reading.status !== 'shown') return null;
  // Edit is left out for an outdated copy and while an older version is on show, because beginEdit
  // is told nothing about which version is meant.
  const edit = !reading.outdated && !versions.viewed && versionEditRight(rights, reading.doc) && (
    <Button kind="ink" disabled={versions.busy} busy={isSlow && 'Opening…'} onClick={() => beginEdit(app)}>
      Edit
    </Button>
  );
  const waiting = waitingKind(reading.doc);
  // A waiting SOP is not called a draft, as its own buttons already show its state. Nor is the
  // note shown over an older version, because the flag belongs to the current document.
  const isDraft = !waiting && reading.doc.version_pending && !versions.viewed;
  // Export follows what is on the page: the older version and its id while one is viewed, else the
  // current document with a null id. The decisions and the version menu stay with the current
  // document throughout.
  return (
    <>
      {isDraft && (
        <span className="sop-state faint" title={STILL_A_DRAFT}>
          Draft version, not yet finalized
        </span>
      )}
      <ReaderExportButtons
        id={id}
        doc={versions.viewed?.doc ?? reading.doc}
        versionId={versions.viewed?.id ?? null}
        busy={versions.busy}
      >
        {waiting === 'held' && <HeldSopActions id={id} doc={reading.doc} />}
        {waiting === 'proposal' && <ProposalActions doc={reading.doc} />}
        {!waiting && rights.newVersion && !isOpenCopy(versions.history?.versions) && (
          <VersionMenu
            token={id}
            label={reading.doc.version}
            disabled={reading.outdated || isOpening}
            reason={reading.doc.version_pending ? STILL_A_DRAFT : ''}
          />
        )}
        {edit}
      </ReaderExportButtons>
    </>
  );
}

/**
 * Capture, Cancel and Done each appear only if the edit supplies their callback, so the kind of
 * edit decides which buttons there are. The "Editing" chip and the version menu are held back from
 * a view-only edit, and the menu also needs versions and the right to make new ones.
 */
function EditActions({
  id,
  editing: { viewOnly, onAddWithAi, onCancel, onDone },
  hasVersions,
}: {
  id: string;
  editing: Editing;
  hasVersions: boolean;
}) {
  const rights = useLibraryRights();
  return (
    <>
      {onAddWithAi && (
        <Button
          kind="quiet"
          icon={Camera}
          title="Add steps from screenshots, files or notes, then finish them yourself or with AI"
          onClick={onAddWithAi}
        >
          Capture
        </Button>
      )}
      {!viewOnly && hasVersions && rights.newVersion && <EditorVersionMenu token={id} />}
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
