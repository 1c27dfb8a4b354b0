// One piece of new material: a screenshot, an upload or a note.

import { ChevronDown, ChevronUp, GripVertical } from 'lucide-react';
import { useState } from 'react';
import type { FrameView } from '../../../../shared/capture.ts';
import { deleteCaptureFrame } from '../../../commands/capture/frames.ts';
import { moveDraftEntry, removeDraftItem, setDraftNoteText } from '../../../commands/capture/staging.ts';
import { useApp } from '../../../commands/context.ts';
import type { AiProcessItem } from '../../../rules/capture/draft.ts';
import type { EntryRow } from '../../../rules/capture/panel-rows.ts';
import { frameKey } from '../../../rules/capture/staged-order.ts';
import { Chip, Disc } from '../../../ui/Badges.tsx';
import { Button, IconButton } from '../../../ui/Button.tsx';
import { Icon } from '../../../ui/Icon.tsx';
import { CaptureCard } from '../CaptureCard.tsx';
import { useFrameNote } from '../use-frame-note.ts';
import type { RowDrag } from './use-row-drag.ts';

/**
 * Draws one entry of the draft with its number, its text, its tools and its picture. The material
 * is either a frame from the capture store or an item of the draft, and the presence of a kind
 * property tells them apart throughout. That choice decides which editor is shown and which
 * command deletes the entry. Order is changed by the Move buttons or by dragging, whose handlers
 * come from the parent.
 */
type Material = FrameView | AiProcessItem;
type Upload = Extract<AiProcessItem, { kind: 'upload' }>;

const PILL_HINT =
  'Added on this screen. Its number is where it lands now; final numbers are set when the SOP is built.';
const FIELD = { className: 'draft-text', rows: 1 } as const;

/**
 * The hook holds the text while it is typed, and it is saved when the field loses focus. Notes
 * differ: they go to the draft with each change.
 */
function FrameText({ frame, label }: { frame: FrameView; label: string }) {
  const { text, setText, save } = useFrameNote(frame);
  return (
    <textarea
      {...FIELD}
      aria-label={label}
      placeholder="Type this step, or leave it for the AI…"
      value={text}
      onChange={({ target }) => setText(target.value)}
      onBlur={save}
    />
  );
}

/**
 * The test for kind has to come first, as a frame has none and the lines below read it. An upload
 * has no text to edit, so its name is shown.
 */
function EntryText({ material, label }: { material: Material; label: string }) {
  const app = useApp();
  if (!('kind' in material)) return <FrameText frame={material} label={label} />;
  if (material.kind === 'upload') return <p title={material.name}>{material.name}</p>;
  return (
    <textarea
      {...FIELD}
      // biome-ignore lint/a11y/noAutofocus: an empty note has just been asked for, to be typed in
      autoFocus={material.text === ''}
      aria-label={label}
      placeholder="Type this step, or a note for the AI…"
      value={material.text}
      onChange={({ target }) => setDraftNoteText(app, material.id, target.value)}
    />
  );
}

function UploadPicture({ name, previewUrl }: Upload) {
  // Once the preview has failed to load, the file's ending is shown in its place for as long as
  // this row stays mounted.
  const [hasFailed, setFailed] = useState(false);
  // Takes what follows the last dot: "plan.v2.pdf" gives "PDF". Without a dot lastIndexOf returns
  // -1, the slice starts at 0 and the whole name is shown.
  const ending = name.slice(name.lastIndexOf('.') + 1).toUpperCase();
  return (
    <div className="draft-file">
      {previewUrl && !hasFailed ? (
        <img src={previewUrl} alt="" draggable={false} onError={() => setFailed(true)} />
      ) : (
        <span className="cut">{ending}</span>
      )}
    </div>
  );
}

function Tools({ row: { position, above, below }, material }: { row: EntryRow; material: Material }) {
  const app = useApp();
  // Builds the props that both Move buttons share. The target is undefined where there is no place
  // to move to, and the button is then disabled.
  const mover = (to: number | undefined) => ({
    size: 'small' as const,
    disabled: to === undefined,
    // The fallback to the entry's own position gives the command a number in each case; the button
    // is disabled whenever it would apply.
    onClick: () => moveDraftEntry(app, position, to ?? position),
  });
  // Frames are deleted by their frameKey through the capture commands, draft items by id through
  // the staging commands. A press from the keyboard arrives as a click with detail 0, so it passes
  // the test for double clicks below.
  const remove = () =>
    'kind' in material ? removeDraftItem(app, material.id) : deleteCaptureFrame(app, frameKey(material));
  return (
    <div className="draft-tools">
      <IconButton icon={ChevronUp} label="Move up" {...mover(above)} />
      <IconButton icon={ChevronDown} label="Move down" {...mover(below)} />
      {/* The second click of a double click would meet the row that has taken this one's place. */}
      <Button
        kind="quiet"
        size="small"
        title={'kind' in material ? 'Remove this item' : 'Remove this screenshot'}
        onClick={({ detail }) => detail < 2 && remove()}
      >
        Delete
      </Button>
    </div>
  );
}

/**
 * The whole article is the drop target, but dragging starts from the grip, which keeps the
 * handlers off the text field. data-entry carries the key by which Stack finds a new row to scroll
 * to.
 */
export function StagedEntryRow({ row, material, drag }: { row: EntryRow; material: Material; drag: RowDrag }) {
  // Counts from 1 while position counts from 0, so position 4 is "New #5". The disc shows
  // row.number, a separate value.
  const newNumber = row.position + 1;
  // Narrows the material once, for both the longer hint and the file's picture; null for frames
  // and notes.
  const upload = 'kind' in material && material.kind === 'upload' ? material : null;
  return (
    <article
      className="draft-row"
      aria-label={`New ${newNumber}`}
      data-entry={row.key}
      data-drop={drag.dropSide}
      {...drag.target}
    >
      <Disc>{row.number}</Disc>
      <div>
        <header>
          <span className="draft-grip" title="Drag to reorder" aria-hidden {...drag.grip}>
            <Icon of={GripVertical} size={14} />
          </span>
          <Chip title={upload ? `${PILL_HINT} A file can become several steps.` : PILL_HINT}>New #{newNumber}</Chip>
          <Tools row={row} material={material} />
        </header>
        <EntryText material={material} label={`New ${newNumber} text`} />
      </div>
      {upload && <UploadPicture {...upload} />}
      {!('kind' in material) && <CaptureCard bare frame={material} number={newNumber} />}
    </article>
  );
}
