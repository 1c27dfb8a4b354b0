// "Your blurs": a field for a text to hide, and one row for each blur.

import { type FormEvent, type ReactNode, useEffect, useState } from 'react';
import { type BlurOpReply, MAX_TEXT } from '../../../shared/requests/step-blur.ts';
import { useApp } from '../../commands/context.ts';
import type { BlurPanelRow } from '../../rules/blur/rows.ts';
import { type NumberOf, readerNote } from '../../rules/blur/sentences.ts';
import { photoLoadProgress } from '../../rules/blur/view.ts';
import type { BlurSession } from '../../state/blur-session.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Field } from '../../ui/Field.tsx';
import { Progress } from '../../ui/Progress.tsx';
import { BlurRowItem, type RowTexts } from './BlurRowItem.tsx';
import './BlursPanel.css';

/**
 * Lays out a text field, the list of blurs, and a warning and loading bar for each source session.
 * The panel itself holds only the typed text and one error; rows, counts and the handling of a
 * submitted text come from the caller. Submitting and rereading write to the same error line, so
 * the later result replaces the earlier one, and typing clears it.
 */
const PHOTOS_LOADED_MS = 1400;

/** A session whose pictures the panel speaks of, and what it calls one of them. */
export interface PanelSource {
  session: BlurSession;
  /**
   * Also the React key of the source's warning and bar, so two sources in one panel need different
   * words.
   */
  word: string;
  numberOf?: NumberOf;
}

interface BlursPanelProps {
  sources: PanelSource[];
  rows: BlurPanelRow[];
  /**
   * Used in the field's placeholder and in the rows. It may differ from the words of the sources,
   * as when one list covers both screenshots and steps.
   */
  word: string;
  texts: RowTexts;
  onText(text: string): Promise<BlurOpReply>;
  /** Beside the heading. */
  tools?: ReactNode;
  /**
   * An entry of false is skipped. The text serves as React key, so the same note must not appear
   * twice.
   */
  notes: (string | false)[];
}

function PhotosLoadingBar({ session }: { session: BlurSession }) {
  const { clock } = useApp();
  const progress = useStore(session, ({ view }) => photoLoadProgress(view));
  const [lingers, setLingers] = useState(false);
  const isLoading = progress !== null;
  // Loading sets `lingers` at once; its end clears it 1400 ms later, so "Photos loaded" can be
  // seen. A session that was not loading since the bar was mounted shows nothing, because
  // `lingers` starts as false.
  useEffect(
    () => (isLoading ? setLingers(true) : clock.after(PHOTOS_LOADED_MS, () => setLingers(false))),
    [clock, isLoading],
  );
  if (!isLoading && !lingers) return null;
  // During the lingering time `progress` is null, and the bar is drawn full with 1.
  return (
    <div className="blurs-loading" role="status">
      {isLoading ? 'Loading photos…' : 'Photos loaded'}
      <Progress value={progress ?? 1} label="Loading photos" />
    </div>
  );
}

function ReaderNote({ session, word, numberOf, onError }: PanelSource & { onError(error: string | null): void }) {
  const note = useStore(session, ({ view }) => readerNote(view, word, numberOf));
  // The result goes to the panel's shared error line, so a successful reread also wipes an error
  // left by a submitted text.
  async function reread() {
    const reply = await session.apply({ op: 'reread' });
    onError(reply.ok ? null : 'Could not read them again.');
  }
  if (!note) return null;
  return (
    <p className="blurs-warning" role="status">
      {note}{' '}
      <Button kind="link" onClick={reread}>
        Try again
      </Button>
    </p>
  );
}

export function BlursPanel({ sources, rows, word, texts, onText, tools, notes }: BlursPanelProps) {
  const [typed, setTyped] = useState('');
  const [error, setError] = useState<string | null>(null);

  function type(text: string) {
    setTyped(text);
    setError(null);
  }

  async function submit(event: FormEvent) {
    event.preventDefault();
    const text = typed.trim();
    // Blanks alone send nothing, and they stay in the field.
    if (!text) return;
    // The next text may be typed before the answer is there.
    setTyped('');
    const reply = await onText(text);
    setError(reply.ok ? null : reply.error || 'Could not add that.');
    // A refused text returns only if the field is still empty. If "alpha" fails after "beta" has
    // been typed, "beta" stays and only the error appears.
    if (!reply.ok) setTyped((now) => now || text);
  }

  return (
    <div className="blurs-panel">
      <header>
        <h2 className="grow">Your blurs {rows.length > 0 && <span className="figure">{rows.length}</span>}</h2>
        {tools}
      </header>
      <form onSubmit={submit}>
        <Field
          className="grow"
          label="Text to blur"
          hideLabel
          placeholder={`Type text to blur on every ${word}`}
          maxLength={MAX_TEXT}
          autoComplete="off"
          spellCheck={false}
          value={typed}
          onChange={type}
        />
        <Button type="submit">Blur</Button>
      </form>
      <ErrorLine error={error} />
      {sources.map((source) => (
        <ReaderNote key={source.word} {...source} onError={setError} />
      ))}
      <ul>
        {rows.map((row) => (
          <BlurRowItem key={row.id} row={row} word={word} texts={texts} />
        ))}
      </ul>
      {notes.map(
        (note) =>
          note && (
            <p key={note} className="blurs-note">
              {note}
            </p>
          ),
      )}
      {sources.map((source) => (
        <PhotosLoadingBar key={source.word} session={source.session} />
      ))}
    </div>
  );
}
