// The strip across the top of the window: where you are at the left, the places and the save status at the right.

import { Check, Eye, Library, Pencil } from 'lucide-react';
import type { ReactNode } from 'react';
import { useApp } from '../../commands/context.ts';
import { goToPlace } from '../../commands/leave.ts';
import { type SaveStatus, useSaveStatus } from '../../screens/editor/save-status.ts';
import { OpenSopExportButton } from '../../screens/export/ExportButtons.tsx';
import { ReviewTab } from '../../screens/review/ReviewTab.tsx';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Crumbs } from '../../ui/Crumbs.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { Spinner } from '../../ui/Spinner.tsx';
import { DuplicatesButton } from './DuplicatesButton.tsx';
import { ExportSign } from './ExportSign.tsx';
import { PanelButtons, UpdateButton } from './PanelButtons.tsx';
import './TopBar.css';

/**
 * Draws the window's header from the app's stores. TopBar reads the places and overlays stores to
 * decide which place is marked as current, and shows the folder crumbs only in the library with no
 * place open. SaveSign turns the save status into a word, an icon and sometimes a hint by looking
 * it up in one table. The Library button and the crumbs both leave through goToPlace, so leaving
 * is handled by the same command wherever the click lands.
 */
const SAVE_ERROR_HINT =
  'Your last change could not be saved — the file may be read-only or in a sync folder. ' +
  'Your edit is kept; fix access and try again.';

const BLURS_HINT = 'Your text is saved. The blurs go into the SOP when you leave the editor.';

/**
 * Typed as a Record over SaveStatus, so a status added there does not type-check until it has an
 * entry here. 'blurs-wait' looks the same as 'edited' and differs only by its hint.
 */
const STATUS_LOOKS: Record<SaveStatus, { word: string; sign: ReactNode; hint?: string }> = {
  saved: { word: 'Saved', sign: <Icon of={Check} size={14} stroke={2} /> },
  edited: { word: 'Edited', sign: <Icon of={Pencil} size={12} /> },
  'blurs-wait': { word: 'Edited', sign: <Icon of={Pencil} size={12} />, hint: BLURS_HINT },
  saving: { word: 'Saving…', sign: <Spinner /> },
  'save-error': { word: 'Couldn’t save', sign: <Icon of={Pencil} size={12} />, hint: SAVE_ERROR_HINT },
  'view-only': { word: 'View only', sign: <Icon of={Eye} size={14} /> },
};

function SaveSign() {
  const status = useSaveStatus();
  if (!status) return null;
  const { word, sign, hint } = STATUS_LOOKS[status];
  // Only a failure is read out: "Edited" and "Saved" take turns with every sentence typed.
  return (
    <span className="top-bar-status" role={status === 'save-error' ? 'alert' : undefined} title={hint}>
      {sign}
      <span className="top-bar-word">{word}</span>
    </span>
  );
}

function FolderCrumbs() {
  const app = useApp();
  const { library } = app.stores;
  const rel = useStore(library, ({ libraryRel }) => libraryRel);
  // The `||` also replaces an empty name, not just a listing that has yet to arrive.
  const rootName = useStore(library, ({ listing }) => listing?.rootName || 'All SOPs');

  async function goTo(folder: string) {
    // The folder changes only once goToPlace has answered yes. On any other answer the library
    // keeps the folder it had.
    if (await goToPlace(app, null)) library.showFolder(folder);
  }

  return rel && <Crumbs label="Current folder" rootName={rootName} rel={rel} onNavigate={goTo} />;
}

export function TopBar() {
  const app = useApp();
  const inLibrary = useStore(app.stores.places, ({ screen, place }) => screen === 'library' && !place);
  const inReview = useStore(app.stores.places, ({ place }) => place === 'review');
  // While an overlay is open neither Library nor Review is marked as current, yet the crumbs stay,
  // since they depend on inLibrary alone. changingLibrary makes the whole header inert, so nothing
  // in it takes a click or the focus.
  const { overlay, changingLibrary } = useStore(app.stores.overlays);

  return (
    <header className="top-bar" inert={changingLibrary}>
      {inLibrary && <FolderCrumbs />}
      <div className="top-bar-end">
        <SaveSign />
        <OpenSopExportButton />
        <ExportSign />
        <UpdateButton />
        <Button
          kind="quiet"
          icon={Library}
          title="Library"
          aria-current={inLibrary && !overlay ? 'page' : undefined}
          onClick={() => goToPlace(app, null)}
        >
          <span className="top-bar-word">Library</span>
        </Button>
        <ReviewTab current={inReview && !overlay} />
        <DuplicatesButton />
        <PanelButtons />
      </div>
    </header>
  );
}
