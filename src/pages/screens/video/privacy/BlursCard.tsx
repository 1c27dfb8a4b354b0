// "Your blurs": a field for words to blur, the boxes that are on their way, and a row for each blur.

import { Check, ChevronLeft, ChevronRight, Eye, EyeOff, X } from 'lucide-react';
import { type FormEvent, useEffect, useRef, useState } from 'react';
import { MAX_TEXT } from '../../../../shared/privacy-review.ts';
import { rowCountsText, rowScreenPosition } from '../../../rules/privacy-review/texts.ts';
import type { ReviewRow, ReviewView } from '../../../rules/privacy-review/view.ts';
import { dotted } from '../../../rules/video/clocks.ts';
import type { ReviewDesk } from '../../../state/privacy-review/desk.ts';
import type { DrawnBox } from '../../../state/privacy-review/edits.ts';
import { useStore } from '../../../state/store.ts';
import { Button, IconButton } from '../../../ui/Button.tsx';
import { classes } from '../../../ui/classes.ts';
import { Field } from '../../../ui/Field.tsx';
import { Icon } from '../../../ui/Icon.tsx';
import { Spinner } from '../../../ui/Spinner.tsx';
import { useDrawnBefore } from './use-drawn-before.ts';
import './BlursCard.css';

/**
 * Screens are numbered from 1 by their place in frames: with frames [0, 4, 9], a `t` of 4 is
 * screen 2. A time that is not in the list gives 0.
 */
const numberOf = (view: ReviewView, t = -1) => view.frames.indexOf(t) + 1;

/**
 * Joins two stores: rows already in the review's view, and boxes in desk.edits that have not
 * become rows. The heading counts the rows alone, but the empty note needs both lists to be empty.
 * While view.down is set, the text field gives way to a note.
 */
export function BlursCard({ desk }: { desk: ReviewDesk }) {
  const view = useStore(desk, (state) => state.view);
  const drawn = useStore(desk.edits, (state) => state.drawn);
  const isLate = useDrawnBefore();
  // The boxes are gone through twice so that those on their way come first, then those held back
  // by an error, then the rows.
  return (
    <section className="privacy-card" aria-label="Your blurs">
      <header>
        <h2>Your blurs</h2>
        {view.rows.length > 0 && <span className="muted">{view.rows.length}</span>}
      </header>
      {view.down ? (
        <p className="privacy-note">Blurs apply only where you draw them, and to words you select in what’s said.</p>
      ) : (
        <TextForm onBlur={desk.addTextBlur} />
      )}
      {view.rows.length + drawn.length === 0 ? (
        <p className="privacy-note">Nothing yet. Drag on the screen, or select words below.</p>
      ) : (
        <ul className="privacy-rows">
          {drawn.map((box) => (box.error ? null : <PendingRow key={box.k} box={box} view={view} />))}
          {drawn.map((box) => box.error && <HeldRow key={box.k} box={box} view={view} desk={desk} />)}
          {view.rows.map((row) => (
            <BlurRow key={row.id} row={row} view={view} desk={desk} isLate={isLate} />
          ))}
        </ul>
      )}
    </section>
  );
}

/**
 * Holds the typed text until it is submitted, and hands over the trimmed form of it.
 */
function TextForm({ onBlur }: { onBlur(text: string): unknown }) {
  const [text, setText] = useState('');
  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    // Counts after trimming, so " a " has length 1 and is ignored. The field keeps its text in
    // that case.
    if (text.trim().length < 2) return;
    onBlur(text.trim());
    // Clears at once, without waiting for the result of onBlur, so the next text can be typed
    // straight away.
    setText('');
  }
  return (
    <form className="privacy-form" onSubmit={submit}>
      <Field
        className="grow"
        label="Text to blur wherever it appears"
        hideLabel
        placeholder="Type something to blur…"
        maxLength={MAX_TEXT}
        value={text}
        onChange={setText}
      />
      <Button type="submit">Blur</Button>
    </form>
  );
}

/**
 * Stands in for a box without an error until its blur is added. The small line tells a screen
 * whose turn has not come, which trustOf reports as waiting, from one being read.
 */
function PendingRow({ box: { t }, view }: { box: DrawnBox; view: ReviewView }) {
  return (
    <li className="privacy-row is-new">
      <div className="privacy-row-main">
        Adding a blur on screen {numberOf(view, t)}…
        <small>
          <Spinner />
          {view.trustOf(t) === 'waiting' ? `Screen ${numberOf(view, t)} is read next` : 'Reading what’s under it'}
        </small>
      </div>
    </li>
  );
}

function RemoveButton({ onClick }: { onClick(): void }) {
  return <IconButton size="small" icon={X} label="Remove this blur" title="Remove" onClick={onClick} />;
}

/**
 * A box that failed stays listed with its error until it is retried or dropped. Removal picks this
 * box by its `k`, whereas the retry is not told which row was pressed.
 */
function HeldRow({ box, view, desk: { edits } }: { box: DrawnBox; view: ReviewView; desk: ReviewDesk }) {
  return (
    <li className="privacy-row">
      <div className="privacy-row-main">
        Blur on screen {numberOf(view, box.t)}, not added yet
        <small className="privacy-warning">
          <span>
            {box.error} ·{' '}
            <Button kind="link" onClick={edits.retryHeldBoxes}>
              Try again
            </Button>
          </span>
        </small>
      </div>
      <RemoveButton onClick={() => edits.dropBoxes(({ k }) => k === box.k)} />
    </li>
  );
}

/**
 * The order of the tests decides the text, since several can hold at once. An unread screen comes
 * before everything, then a search still going on, which shows the counts so far.
 */
function standingOf(row: ReviewRow, view: ReviewView): { sign?: 'working' | 'found'; text: string } {
  const counts = rowCountsText(row);
  if (row.pending === 'screen') return { sign: 'working', text: `Screen ${numberOf(view, row.first)} is read next` };
  if (row.matching) return { sign: 'working', text: dotted('Finding matches', counts) };
  // Comes before the found case, so while view.down is set a row has no check mark even when it
  // has counts.
  if (view.down) return { text: counts || 'Not in what’s said' };
  // An empty counts text means no matches, and falls through to the two explanations below.
  if (counts) return { sign: 'found', text: counts };
  return { text: row.unclear ? 'Too unclear to match elsewhere' : 'Not found anywhere' };
}

interface RowProps {
  row: ReviewRow;
  view: ReviewView;
  desk: ReviewDesk;
}

/**
 * One blur with its switch, its text and, when it occurs on more than one screen, its stepper. A
 * row in the mixed state is not on, so its switch offers to blur, and its warning gives the number
 * shown; other rows with something shown say just that.
 */
function BlurRow({ row, view, desk, isLate }: RowProps & { isLate: boolean }) {
  // useState keeps the value from the first render. A row that was there from the start therefore
  // does not turn new when isLate changes later.
  const [isNew] = useState(isLate);
  const item = useRef<HTMLLIElement>(null);
  // Compares by identity, so rowOf has to return the very object that is in view.rows. The desk's
  // selection is turned into a row through the view this component was given.
  const isSelected = useStore(desk, ({ selected }) => view.rowOf(selected) === row);
  const isToShow = useStore(desk, ({ rowToShow }) => view.rowOf(rowToShow) === row);
  // Runs when this becomes the row to show. With nearest, the list does not move if the row is
  // already in view.
  useEffect(() => {
    if (isToShow) item.current?.scrollIntoView({ block: 'nearest' });
  }, [isToShow]);

  const { sign, text } = standingOf(row, view);
  const isOn = row.state === 'on';
  return (
    <li
      ref={item}
      className={classes('privacy-row', isNew && 'is-new', isToShow && 'is-flashing')}
      data-state={row.state}
      aria-current={isSelected || undefined}
    >
      <IconButton
        size="small"
        icon={isOn ? EyeOff : Eye}
        label={`${isOn ? 'Show' : 'Blur'}${view.down ? '' : ' everywhere'}`}
        onClick={() => desk.switchRow(row)}
      />
      <button type="button" className="privacy-row-main" onClick={() => desk.selectRow(row)}>
        {row.lines.map((line) => (
          <span key={line} className="cut">
            {line}
          </span>
        ))}
        <small>
          {sign === 'working' && <Spinner />}
          {sign === 'found' && <Icon of={Check} size={12} />}
          <span>
            {text}
            {row.shown > 0 && (
              <span className="privacy-warning"> · {row.state === 'mixed' && `${row.shown} `}shown</span>
            )}
          </span>
        </small>
      </button>
      {row.screens.length > 1 && <RowScreens row={row} desk={desk} />}
      <RemoveButton onClick={() => desk.removeRow(row)} />
    </li>
  );
}

/**
 * Steps through the screens that hold this blur. It follows the desk's current `t`, so the
 * position text changes however the user gets to another screen.
 */
function RowScreens({ row, desk }: Omit<RowProps, 'view'>) {
  const t = useStore(desk, (state) => state.t);
  // The first line stands for the whole blur in the accessible labels, which tells the steppers of
  // different rows apart.
  const [name] = row.lines;
  // The sign of direction picks the arrow, and the same value goes to goRowScreen: -1 for the
  // previous screen, 1 for the next.
  const step = (word: string, direction: 1 | -1) => (
    <IconButton
      size="small"
      icon={direction > 0 ? ChevronRight : ChevronLeft}
      label={`${word} screen with ${name}`}
      title={`${word} screen with this blur`}
      onClick={() => desk.goRowScreen(row, direction)}
    />
  );
  return (
    <fieldset className="privacy-group" aria-label={`Screens with ${name}`}>
      {step('Previous', -1)}
      <span className="figure muted" aria-live="polite">
        {rowScreenPosition(row.screens, t)}
      </span>
      {step('Next', 1)}
    </fieldset>
  );
}
