// The panel in which material is gathered for a new SOP, or for the one in the editor. What is staged already looks
// like the SOP that it becomes.

import { Camera, StickyNote, Upload } from 'lucide-react';
import { cancelAiDraft } from '../../../commands/capture/ending.ts';
import { addDraftFiles, addDraftNote, draftScreenshot } from '../../../commands/capture/staging.ts';
import { useApp } from '../../../commands/context.ts';
import { useStore } from '../../../state/store.ts';
import { Button } from '../../../ui/Button.tsx';
import { classes } from '../../../ui/classes.ts';
import { Segmented } from '../../../ui/Segmented.tsx';
import { useEscape } from '../../../ui/use-escape.ts';
import { useFileDrop } from '../../../ui/use-file-drop.ts';
import { BlursRail } from '../../blur/BlursRail.tsx';
import { CAPTURE_MODES } from '../capture-modes.ts';
import { KeptText } from '../KeptText.tsx';
import { usePastedPictures } from '../use-pasted-pictures.ts';
import { pickDraftFiles } from './InsertBars.tsx';
import { PanelFooter } from './PanelFooter.tsx';
import { Stack } from './Stack.tsx';
import './AddToSopPanel.css';

/**
 * Puts together the bar of capture tools, the sheet with the draft's rows, the rail of blurs and
 * the footer. The draft comes from the places store and the processing flag from the capture
 * store, and both are passed down from the panel. Files arrive by the Upload button, by a drop or
 * by pasting, and end in addDraftFiles. While a draft is being processed, each of these routes is
 * shut.
 */
function CaptureBar({ disabled }: { disabled: boolean }) {
  const app = useApp();
  // Its setter is handed to Segmented as a bare function, so it has to work without being called
  // on the store.
  const { capture } = app.stores;
  const sessionActive = useStore(capture, (state) => state.sessionActive);
  const captureType = useStore(capture, (state) => state.captureType);
  return (
    <header className="draft-bar">
      <span className="grow">
        {sessionActive && (
          <b className="draft-cue" title="Capture mode is on">
            Capture mode
          </b>
        )}
      </span>
      <Segmented
        worded
        label="Capture area"
        value={captureType}
        options={CAPTURE_MODES}
        onChange={capture.setCaptureType}
      />
      <Button
        kind="ink"
        icon={Camera}
        title="Take a screenshot"
        disabled={disabled}
        onClick={() => draftScreenshot(app)}
      >
        Screenshot
      </Button>
      <Button
        icon={Upload}
        title="Upload images or a document — or drag files in / paste an image"
        disabled={disabled}
        onClick={() => pickDraftFiles(app)}
      >
        Upload
      </Button>
      <Button icon={StickyNote} title="Add a note for the AI" disabled={disabled} onClick={() => addDraftNote(app)}>
        Note
      </Button>
    </header>
  );
}

/**
 * KeptText is shown here for a new draft that has entries already; the empty view inside Stack
 * brings its own, so the two do not appear together.
 */
export default function AddToSopPanel() {
  const app = useApp();
  const draft = useStore(app.stores.places, (places) => places.aiProcess);
  // Has to reach each way of changing the draft: it disables the bar, makes the sheet inert, turns
  // addFiles into a no-op and takes the handler from Escape. A new way in needs the same guard.
  const processing = useStore(app.stores.capture, (capture) => capture.processing);
  // What came now would not be built, and would go with the draft.
  const addFiles = (files: File[]) => processing || addDraftFiles(app, files);
  // Dropping and pasting share addFiles, since neither passes through a button that could be
  // disabled.
  const drop = useFileDrop(addFiles);
  usePastedPictures(addFiles);
  useEscape(processing ? null : () => cancelAiDraft(app));
  // Must stay below the hooks: React needs the same hooks in the same order on each render,
  // whether or not there is a draft.
  if (!draft) return null;

  return (
    <section className="draft" aria-label={draft.mode === 'new' ? 'New SOP' : 'Add to this SOP'} {...drop.handlers}>
      <CaptureBar disabled={processing} />
      <div className="beside-blurs">
        <div className="draft-desk">
          <div className={classes('draft-sheet', drop.isOver && 'draft-sheet-over')} inert={processing}>
            {draft.mode === 'new' && draft.order.length > 0 && <KeptText />}
            <Stack draft={draft} />
          </div>
        </div>
        <BlursRail />
      </div>
      <PanelFooter draft={draft} processing={processing} />
    </section>
  );
}
