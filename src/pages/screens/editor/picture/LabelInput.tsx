// The field in which a label is typed, standing where the label will.

import type { KeyboardEvent } from 'react';
import type { MarkBox } from '../../../../shared/mark-primitives.ts';
import { MAX_TEXT, sizeFactor } from '../../../../shared/marks.ts';
import { dropLabel, finishLabel, type LabelDraft, type PictureChange } from './picture-edit.ts';

interface LabelInputProps {
  draft: LabelDraft;
  box: MarkBox;
  change(to: PictureChange): void;
}

/**
 * Keeps no state of its own: the text lives in the session's edit, and every keystroke goes there
 * through `change`.
 */
export function LabelInput({ draft: { anchor, text, size, byKeys }, box, change }: LabelInputProps) {
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    // Looked up before the change, which may take the input out of the page.
    const picture = event.currentTarget.closest<HTMLElement>('.picture-surface');
    change(event.key === 'Enter' ? finishLabel : dropLabel);
    // The picture's key handler ignores keys pressed in this input, so a label begun by keys gives
    // the focus back. That blurs the input, and onBlur can then call finishLabel again on an edit
    // already finished or dropped.
    if (byKeys) picture?.focus();
  }

  return (
    <input
      className="mark-label picture-label-input"
      style={{
        left: `${anchor.x}%`,
        top: `${anchor.y}%`,
        fontSize: box.base.font * sizeFactor({ type: 'text', size }),
      }}
      aria-label="Label"
      placeholder="Type a label…"
      maxLength={MAX_TEXT}
      value={text}
      // biome-ignore lint/a11y/noAutofocus: the press that opened it asked to type
      autoFocus
      onChange={({ target }) =>
        change((edit) => ({ ...edit, label: edit.label && { ...edit.label, text: target.value } }))
      }
      onKeyDown={onKeyDown}
      onBlur={() => change(finishLabel)}
    />
  );
}
