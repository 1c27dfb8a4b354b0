// The lines between the rows, with which the user says where the next material goes.

import { Camera } from 'lucide-react';
import { memo } from 'react';
import type { App } from '../../../commands/app.ts';
import {
  addDraftFiles,
  addDraftNote,
  setDraftInsertIdx,
  setDraftNewInsert,
} from '../../../commands/capture/staging.ts';
import { useApp } from '../../../commands/context.ts';
import { UPLOAD_ENDINGS } from '../../../rules/capture/draft.ts';
import type { Slot } from '../../../rules/capture/panel-rows.ts';
import { Button } from '../../../ui/Button.tsx';
import { chooseFiles } from '../../../ui/choose-files.ts';
import { classes } from '../../../ui/classes.ts';
import './InsertBars.css';

/**
 * Lets the user aim the next material at a place in the draft, and add it there directly. The aim
 * is not kept in the bars: they write it through a command and learn from the active prop whether
 * it is theirs. A click on the bar that is active clears the aim. New drafts aim at the key of an
 * entry, existing SOPs at a slot.
 */
export const pickDraftFiles = (app: App) =>
  chooseFiles({ accept: UPLOAD_ENDINGS.join(), multiple: true }, (files) => addDraftFiles(app, files));

function aimHint(before: string | null, active: boolean): string {
  if (!active) return 'Put the next screenshot here';
  return before === null
    ? 'New screenshots go at the end'
    : 'New screenshots go here. Click to go back to adding at the end';
}

/** In a new SOP. `before` is the key of the entry below it; null at the end. */
export const InsertHereBar = memo(function InsertHereBar({
  before,
  active,
}: {
  /**
   * Null serves as both the end of the list and the absence of an aim, so a click on the bar at
   * the end sets null whether or not it is active.
   */
  before: string | null;
  active: boolean;
}) {
  const app = useApp();
  // The aim has to be set first, because the add commands receive the app alone and are not told
  // the place. With the bar before entry "k", "+ Text" sets the aim to "k" and then adds the note.
  function addHere(add: (app: App) => void) {
    setDraftNewInsert(app, before);
    add(app);
  }
  return (
    <fieldset
      className={classes('draft-here', active && 'draft-here-on')}
      aria-label={before === null ? 'Add at the end' : 'Insert here'}
    >
      <Button
        size="small"
        icon={Camera}
        aria-pressed={active}
        title={aimHint(before, active)}
        onClick={() => setDraftNewInsert(app, active ? null : before)}
      >
        {active ? 'Next capture goes here' : 'Capture here'}
      </Button>
      <hr />
      <Button size="small" title="Upload images or a document here" onClick={() => addHere(pickDraftFiles)}>
        + Image
      </Button>
      <Button size="small" title="Add a note for the AI here" onClick={() => addHere(addDraftNote)}>
        + Text
      </Button>
    </fieldset>
  );
});

/** Among the steps of an existing SOP. */
export const SlotBar = memo(function SlotBar({ slot, active }: { slot: Slot; active: boolean }) {
  // Here null means that no slot is chosen. The bar offers the aim alone; the material itself
  // comes from the tools elsewhere in the panel.
  const app = useApp();
  return (
    <div className={classes('draft-here', active && 'draft-here-on')}>
      <Button size="small" aria-pressed={active} onClick={() => setDraftInsertIdx(app, active ? null : slot)}>
        {active ? 'New items go here' : '+ insert here'}
      </Button>
      <hr />
    </div>
  );
});
