// The picture editor's second bar: colour and size of the selected mark or the next one, and what went wrong.

import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import {
  contrastText,
  DEFAULT_COLOR,
  DEFAULT_HIGHLIGHT_COLOR,
  isMarkColor,
  MARK_COLORS,
  MAX_MARKS,
  SIZE_DEFAULT,
  SIZE_MAX,
  SIZE_MIN,
} from '../../../../shared/marks.ts';
import { useStore } from '../../../state/store.ts';
import { Button } from '../../../ui/Button.tsx';
import { Icon } from '../../../ui/Icon.tsx';
import { BlurScopeToggle } from '../../blur/BlurBoxLayer.tsx';
import { COLOR_NAMES, SIZED_MARKS } from '../marks/tools.ts';
import {
  chooseColor,
  chooseSize,
  type PictureChange,
  type PictureEdit,
  removeSelected,
  selectedMark,
} from './picture-edit.ts';
import type { PictureSession } from './picture-session.ts';
import { Group } from './ToolBar.tsx';

/**
 * Object.keys gives plain strings; the filter narrows them to colours that may index MARK_COLORS
 * and COLOR_NAMES.
 */
const PALETTE = Object.keys(MARK_COLORS).filter(isMarkColor);

interface OptionProps {
  edit: PictureEdit;
  change(to: PictureChange): void;
}

/**
 * The tool decides which options stand here, while the children keep their place at the end
 * whatever the tool. Changes are passed as functions, so they work on the edit as it is at the
 * click and not as it was drawn.
 */
export function OptionsBar({ session, children }: { session: PictureSession; children: ReactNode }) {
  const edit = useStore(session, (state) => state.edit);
  const { change } = session;
  return (
    <div className="picture-bar picture-options">
      {edit.tool === 'blur' ? (
        <>
          <BlurScopeToggle />
          <Note>{edit.note}</Note>
        </>
      ) : edit.tool === 'frame' ? (
        <Button onClick={() => change((now) => ({ ...now, framing: null }))}>Reset framing</Button>
      ) : (
        <MarkOptions edit={edit} change={change} />
      )}
      {children}
    </div>
  );
}

/**
 * Stays in the page while it is empty, since screen readers announce a change within a status more
 * reliably than a status that has just appeared.
 */
const Note = ({ children }: { children: ReactNode }) => (
  <p className="picture-note grow cut" role="status">
    {children}
  </p>
);

function MarkOptions({ edit, change }: OptionProps) {
  // The count shows only while there is no note: what went wrong comes first.
  const isFull = edit.history.present.length >= MAX_MARKS;
  return (
    <>
      <Swatches edit={edit} change={change} />
      <SizeSlider edit={edit} change={change} />
      {edit.tool === 'select' && (
        <Button
          kind="quiet"
          title="Remove the selected mark (Delete key)"
          disabled={!selectedMark(edit)}
          onClick={() => change(removeSelected)}
        >
          Remove mark
        </Button>
      )}
      <Note>{edit.note || (isFull && <span className="muted">{`${MAX_MARKS} of ${MAX_MARKS} marks`}</span>)}</Note>
    </>
  );
}

function Swatches({ edit, change }: OptionProps) {
  const mark = selectedMark(edit);
  // A selected mark's type goes before the tool, so a highlight picked with the Select tool still
  // falls back to the highlight colour.
  const standard = (mark?.type ?? edit.tool) === 'highlight' ? DEFAULT_HIGHLIGHT_COLOR : DEFAULT_COLOR;
  // The owner is chosen before its colour is read. A selected mark without a colour therefore
  // shows the standard one, and not the colour set for the next mark.
  const current = (mark ?? edit).color ?? standard;
  return (
    <Group label="Colour" className="picture-swatches">
      {PALETTE.map((color) => (
        <button
          key={color}
          type="button"
          style={{ background: MARK_COLORS[color], color: contrastText(MARK_COLORS[color]) }}
          title={COLOR_NAMES[color]}
          aria-label={COLOR_NAMES[color]}
          aria-pressed={color === current}
          onClick={() => change((now) => chooseColor(now, color))}
        >
          {color === current && <Icon of={Check} size={14} stroke={2} />}
        </button>
      ))}
    </Group>
  );
}

function SizeSlider({ edit, change }: OptionProps) {
  // The slider shows the selected mark's size, or SIZE_DEFAULT when that mark has none. For marks
  // of a type without a size, and with no selection, it shows the size held in the edit.
  const mark = selectedMark(edit);
  return (
    <label className="picture-size">
      <span>{(mark?.type ?? edit.tool) === 'text' ? 'Text size' : 'Size'}</span>
      <input
        type="range"
        min={SIZE_MIN}
        max={SIZE_MAX}
        value={mark && SIZED_MARKS.includes(mark.type) ? (mark.size ?? SIZE_DEFAULT) : edit.size}
        onChange={({ target }) => change((now) => chooseSize(now, target.valueAsNumber))}
      />
    </label>
  );
}
