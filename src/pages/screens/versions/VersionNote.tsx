// What changed in a version. While the SOP is being edited, a person may put it in their own words.

import { Pencil } from 'lucide-react';
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { HistoryRow } from '../../../shared/requests/versions.ts';
import { useApp } from '../../commands/context.ts';
import { saveVersionNote } from '../../commands/versions/history.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { Button, IconButton } from '../../ui/Button.tsx';
import './VersionNote.css';

/**
 * Shows the note of one version and, when `editable`, swaps it for a small editor. `VersionNote`
 * holds only whether the editor is open; `NoteEditor` holds the text and saves it by Ctrl or Cmd
 * with Enter, by its button, or through a flush registered with the `openSop` store when the user
 * leaves. The time here keeps the message about a failed save on screen for nine seconds.
 */
const LONG_TOAST_MS = 9000;

interface VersionNoteProps {
  token: string;
  row: HistoryRow;
  isFirst: boolean;
  editable: boolean;
}

export function VersionNote({ token, row, isFirst, editable }: VersionNoteProps) {
  const [isOpen, setOpen] = useState(false);
  if (isOpen) return <NoteEditor token={token} row={row} onClose={() => setOpen(false)} />;
  // The first version gets a stock text when it has no note. That text is for display only: the
  // editor starts from `row.change` and so opens empty.
  const note = row.change || (isFirst ? 'Initial version.' : '');
  return (
    <div className="version-note">
      {note && (
        <p className="grow">
          <BlurredText text={note} />
        </p>
      )}
      {!note && editable && (
        // biome-ignore lint/a11y/useKeyWithClickEvents: the button beside it has the keys
        <p className="grow faint" onClick={() => setOpen(true)}>
          No note yet — click to add one.
        </p>
      )}
      {editable && (
        <IconButton size="small" icon={Pencil} label="Edit this version’s note" onClick={() => setOpen(true)} />
      )}
    </div>
  );
}

function NoteEditor({ token, row, onClose }: Pick<VersionNoteProps, 'token' | 'row'> & { onClose(): void }) {
  const app = useApp();
  // Read from the row once, when the editor opens. A row that is loaded again later doesn't
  // overwrite what is being typed.
  const [text, setText] = useState(row.change ?? '');
  const [saving, setSaving] = useState(false);
  const box = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    box.current?.focus();
    box.current?.select();
  }, []);

  // Answers whether the note was saved, and leaves closing or reporting to the caller.
  async function save(): Promise<boolean> {
    setSaving(true);
    const saved = await saveVersionNote(app, token, row, text);
    setSaving(false);
    return saved;
  }

  // The editor stays open with its text when saving fails. The check of `saving` keeps a repeated
  // key press from starting a second save.
  async function saveAndClose() {
    if (!saving && (await save())) onClose();
  }

  // Whoever leaves the SOP with the note half written has not given it up.
  const { openSop } = app.stores;
  // A missing note counts as an empty one, so opening the editor and typing nothing leaves nothing
  // to flush.
  const isPending = text !== (row.change ?? '');
  // An effect event sees the latest text and `saving` without the flush being registered again at
  // each key. It does nothing when the user isn't leaving, or when a save is already on its way.
  // Failure is told by a toast, because the editor may be gone by then.
  const flush = useEffectEvent((leaving: boolean) => {
    if (!leaving || saving) return;
    void openSop.expect(save()).then((saved) => {
      if (!saved) app.toast(`Your note on version ${row.version} could not be saved.`, LONG_TOAST_MS);
    });
  });
  // Registered only while there is unsaved text. What `registerFlush` returns serves as the
  // effect's cleanup.
  useEffect(() => (isPending ? openSop.registerFlush((leaving) => flush(leaving)) : undefined), [isPending, openSop]);

  // Enter alone still makes a new line, and Escape closes without saving.
  function onKeyDown(event: KeyboardEvent) {
    const saves = event.key === 'Enter' && (event.metaKey || event.ctrlKey);
    if (!saves && event.key !== 'Escape') return;
    event.preventDefault();
    if (saves) void saveAndClose();
    else onClose();
  }

  // The box is read-only during a save, so the text can't drift from what was sent.
  return (
    <div className="version-note-editor">
      <textarea
        ref={box}
        rows={2}
        aria-label="Version note"
        placeholder="Describe what changed in this version…"
        value={text}
        readOnly={saving}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <Button size="small" disabled={saving} onClick={onClose}>
        Cancel
      </Button>
      <Button size="small" kind="ink" busy={saving && 'Saving…'} onClick={saveAndClose}>
        Save
      </Button>
    </div>
  );
}
