// A note of the process as a sheet of paper, read or written.

import type { NoteText } from '../../../shared/process.ts';
import { useApp } from '../../commands/context.ts';
import { writeNote } from '../../rules/process/process-edit.ts';
import { GrowingField } from './GrowingField.tsx';

/**
 * Shows one note of a process, as two fields when it is editable and as a heading with paragraphs
 * when it isn't. The fields keep no copy of the text: they show the props, and each change goes
 * through writeNote into the process store.
 */
interface NotePageProps {
  title: string;
  body: string;
  editable: boolean;
}

export function NotePage({ title, body, editable }: NotePageProps) {
  return (
    <div className="process-desk">
      <article className="sheet process-note">
        {editable ? <NoteFields title={title} body={body} /> : <NoteTexts title={title} body={body} />}
      </article>
    </div>
  );
}

function NoteFields({ title, body }: Omit<NotePageProps, 'editable'>) {
  const { process } = useApp().stores;
  // Each field sends only its own key, so typing a title never carries an older body along.
  const write = (text: Partial<NoteText>) => process.change((edit) => writeNote(edit, text));
  return (
    <>
      <GrowingField
        className="sheet-title"
        label="Step name"
        placeholder="Step name"
        oneLine
        autoFocus={!title && !body}
        value={title}
        onChange={(text_title) => write({ text_title })}
      />
      <GrowingField
        className="process-note-body"
        label="The step, written out"
        placeholder="Write the step out…"
        value={body}
        onChange={(text_body) => write({ text_body })}
      />
    </>
  );
}

function NoteTexts({ title, body }: Omit<NotePageProps, 'editable'>) {
  // Blank lines part the paragraphs, even if they hold spaces: "a\n\nb\nc" gives "a" and "b\nc".
  // An empty body splits into one empty piece, which the filter drops, so “Nothing written yet.”
  // appears.
  const paragraphs = body.split(/\n\s*\n/).filter((paragraph) => paragraph.trim());
  return (
    <>
      <h2 className="sheet-title">{title || 'Untitled note'}</h2>
      {paragraphs.map((paragraph, index) => (
        <p key={index}>{paragraph}</p>
      ))}
      {paragraphs.length === 0 && <p className="faint">Nothing written yet.</p>}
    </>
  );
}
