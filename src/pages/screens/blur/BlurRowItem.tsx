// One blur in "Your blurs": its eye, what it hides and where, and its words in the text.

import { Check, ChevronLeft, ChevronRight, Eye, EyeOff, X } from 'lucide-react';
import { counted } from '../../../shared/counted.ts';
import { removeBlur, stepThrough, switchBlur } from '../../commands/blur/panel.ts';
import { useApp } from '../../commands/context.ts';
import { type BlurPanelRow, placeCounterText, QUEUED_BLUR_WAITING } from '../../rules/blur/rows.ts';
import type { TextHits } from '../../rules/blur/text-blurs.ts';
import { useStore } from '../../state/store.ts';
import { Button, IconButton } from '../../ui/Button.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { Spinner } from '../../ui/Spinner.tsx';

/**
 * Shows one blur as a list item with its state, its places and its hits in the written text.
 * Everything shown is derived from the row on each render, apart from the current place, which
 * comes from the blurs store. Switching, removing and stepping go straight to the panel commands,
 * while replacing words and undoing that go through these callbacks, so the owner of the text
 * decides how it is done.
 */
export interface RowTexts {
  hitsOf(row: BlurPanelRow): TextHits;
  onReplace(row: BlurPanelRow): void;
  onUndo(row: BlurPanelRow): void;
}

interface RowProps {
  row: BlurPanelRow;
  /** What one picture is called. */
  word: string;
  texts: RowTexts;
}

/**
 * Such a row has been queued but belongs to no SOP yet. Its eye is disabled, while its remove
 * button still works.
 */
const isWaiting = (row: BlurPanelRow) => row.queued !== undefined && !row.sopId;

/**
 * Shows a spinner while a row is being read or matched, a tick once it has places, and no icon
 * when it has none. A waiting row gets the spinner only if it is also pending or matching.
 */
function Status({ row, word }: Omit<RowProps, 'texts'>) {
  const { length } = row.steps;
  // The plural is made by adding an s, so word must be one that takes it: 1 gives "1 step" and 3
  // gives "3 steps".
  const count = (
    <>
      <b>{length}</b> {length === 1 ? word : `${word}s`}
    </>
  );
  const isBusy = row.pending !== null || row.matching;
  // The first state that holds wins, so waiting hides pending and pending hides matching. A row
  // still matching with 3 places reads "Finding matches · 3 steps so far"; with none left to find
  // it reads "Not found on any step".
  function words() {
    if (isWaiting(row)) return QUEUED_BLUR_WAITING;
    if (row.pending !== null) return `Reading that ${word}`;
    if (row.matching) return length > 0 ? <>Finding matches · {count} so far</> : 'Finding matches';
    return length > 0 ? count : `Not found on any ${word}`;
  }
  return (
    <span className="blur-row-status">
      {isBusy ? <Spinner /> : length > 0 && <Icon of={Check} size={14} />}
      <span>
        {words()}
        {!row.on && ' · shown'}
      </span>
    </span>
  );
}

/** Of several words that were found nowhere together. */
function isBestTypedApart(row: BlurPanelRow): boolean {
  // Finding nothing means something only after the search has ended, so a row that is pending,
  // matching or waiting does not count.
  const isSearched = row.pending === null && !row.matching && !isWaiting(row);
  // The space is what shows that there are several words: "batch number" without a hit gets the
  // advice, "batch" does not.
  return row.kind === 'text' && isSearched && row.steps.length === 0 && row.label.includes(' ');
}

/**
 * The two counts are separate: heldN is what has been replaced and can be undone, n is what still
 * stands in the text. With heldN 2 and n 1 both lines appear, and the second says that its place
 * is not replaced.
 */
function BlurTextHits({ row, texts }: Omit<RowProps, 'word'>) {
  const { n, heldN } = texts.hitsOf(row);
  return (
    <>
      {heldN > 0 && (
        <p className="blur-row-hits">
          Replaced in the text{!row.on && ', but shown'} · {counted(heldN, 'place')}{' '}
          <Button kind="link" aria-label={`Undo replacing ${row.label} in the text`} onClick={() => texts.onUndo(row)}>
            Undo
          </Button>
        </p>
      )}
      {n > 0 && (
        <p className="blur-row-hits">
          Also in the text{heldN > 0 && ', not replaced'} · {counted(n, 'place')}{' '}
          <Button
            kind="link"
            aria-label={`Replace ${row.label} in the text, ${counted(n, 'place')}`}
            onClick={() => texts.onReplace(row)}
          >
            Replace in text
          </Button>
        </p>
      )}
    </>
  );
}

export function BlurRowItem({ row, word, texts }: RowProps) {
  const app = useApp();
  // Undefined as long as the store has no place for this row.
  const place = useStore(app.stores.blurs, ({ places }) => places.get(row.id));

  // Moves to the next or previous place and scrolls its picture into view. stepThrough picks the
  // place and returns its key; this function only finds the element on the page.
  function step(direction: 1 | -1) {
    // The key goes into a quoted attribute selector, where an unescaped quote or backslash would
    // make querySelectorAll throw or match something else.
    const key = CSS.escape(stepThrough(app, row, direction) ?? '');
    // Under Capture Mode the editor has rows with the same ids.
    const found = [...document.querySelectorAll(`[data-step-id="${key}"], [data-frame-key="${key}"]`)];
    // Takes the first match that is really visible, and does nothing when there is none.
    found.find((element) => element.checkVisibility())?.scrollIntoView({ block: 'center' });
  }
  // Both arrows come from here and differ just in icon, wording and direction. The label names the
  // blur for screen readers, while the tooltip can say "this blur".
  const stepper = (way: 'Previous' | 'Next') => (
    <IconButton
      size="small"
      icon={way === 'Next' ? ChevronRight : ChevronLeft}
      label={`${way} ${word} with ${row.label}`}
      title={`${way} ${word} with this blur`}
      onClick={() => step(way === 'Next' ? 1 : -1)}
    />
  );

  // The row's main button steps forward like the Next arrow, so a blur with a single place can
  // still be reached. The arrows and the counter need at least two places, since with one there is
  // nowhere else to go.
  return (
    <li className="blur-row" data-blur-row={row.id} data-on={row.on}>
      <IconButton
        size="small"
        icon={row.on ? EyeOff : Eye}
        label={`${row.on ? 'Show' : 'Blur'} on every ${word}`}
        disabled={isWaiting(row)}
        onClick={() => switchBlur(app, row)}
      />
      <button type="button" className="blur-row-main" onClick={() => step(1)}>
        <span className="cut" title={row.label}>
          {row.label}
        </span>
        <Status row={row} word={word} />
      </button>
      {row.steps.length > 1 && (
        // biome-ignore lint/a11y/useSemanticElements: two buttons, not fields of a form
        <div className="blur-row-places" role="group" aria-label={`${word}s with ${row.label}`}>
          {stepper('Previous')}
          <span aria-live="polite">{placeCounterText(row.steps, place)}</span>
          {stepper('Next')}
        </div>
      )}
      {/* The second click of a double click would meet the row that has taken this one's place. */}
      <IconButton
        size="small"
        icon={X}
        label={`Remove the blur ${row.label}`}
        title="Remove"
        onClick={({ detail }) => detail < 2 && removeBlur(app, row)}
      />
      {isBestTypedApart(row) && (
        <p className="blur-row-hits">If its words stand apart or in another order, type them one by one.</p>
      )}
      <BlurTextHits row={row} texts={texts} />
    </li>
  );
}
