// The buttons and keys of the editor's one history. Its fields have no other, so that whatever was done last is undone
// first, wherever the caret stands.

import { Redo2, Undo2 } from 'lucide-react';
import { type MouseEvent, useEffect } from 'react';
import { flushSync } from 'react-dom';
import { useApp } from '../../commands/context.ts';
import type { EditorApi } from '../../state/open-sop/edit-session.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { historyKeyOf, isTypingInField, REDO_KEYS, UNDO_KEYS } from '../../ui/keys.ts';
import { endOfChange } from './end-of-change.ts';

type Way = 'undo' | 'redo';

/** What is typed in them is in the record at once. A tag is not, before it is done, and is left to the browser. */
const FIELDS_OF_THE_RECORD = '.edit-text, .edit-date > input';

/** When the browser's own menu asks for it. */
const WAY_OF_INPUT = new Map<string, Way>([
  ['historyUndo', 'undo'],
  ['historyRedo', 'redo'],
]);

const isOurs = (target: EventTarget | null) =>
  !isTypingInField(target) || (target instanceof Element && target.matches(FIELDS_OF_THE_RECORD));

/** The caret goes to where a text has changed. */
function travel(edit: EditorApi, way: Way, takesFocus = true) {
  const before = new Map(
    [...document.querySelectorAll<HTMLTextAreaElement>('.edit-text')].map((one) => [one, one.value]),
  );
  flushSync(() => edit[way]());
  const [field, text] = [...before].find(([one, value]) => one.isConnected && one.value !== value) ?? [];
  if (!field || text === undefined) return;
  const caret = endOfChange(text, field.value);
  if (takesFocus) field.focus({ preventScroll: true });
  field.setSelectionRange(caret, caret);
  field.scrollIntoView({ block: 'nearest' });
}

export function UndoAndRedo({ edit }: { edit: EditorApi }) {
  const { editor } = useApp();
  const canUndo = useStore(editor, (history) => history.undo.length > 0);
  const canRedo = useStore(editor, (history) => history.redo.length > 0);

  // Dialogs keep their keys to themselves.
  useEffect(() => {
    function take(event: Event, way: Way | null | undefined) {
      if (!way || !isOurs(event.target)) return;
      event.preventDefault();
      travel(edit, way);
    }
    const onKeyDown = (event: KeyboardEvent) => take(event, historyKeyOf(event));
    const onBeforeInput = (event: InputEvent) => take(event, WAY_OF_INPUT.get(event.inputType));
    window.addEventListener('keydown', onKeyDown);
    window.addEventListener('beforeinput', onBeforeInput);
    return () => {
      window.removeEventListener('keydown', onKeyDown);
      window.removeEventListener('beforeinput', onBeforeInput);
    };
  }, [edit]);

  const does = (way: Way) => ({
    // The caret stays in its field. Whoever presses the button by a key stays on the button.
    onMouseDown: (event: MouseEvent) => event.preventDefault(),
    onClick: ({ detail }: MouseEvent) => travel(edit, way, detail > 0),
  });
  return (
    <div className="edit-undo" data-bottom-bar>
      <Button icon={Undo2} title={`Undo (${UNDO_KEYS})`} disabled={!canUndo} {...does('undo')}>
        Undo
      </Button>
      {canRedo && (
        <Button icon={Redo2} className="edit-redo" title={`Redo (${REDO_KEYS})`} {...does('redo')}>
          Redo
        </Button>
      )}
    </div>
  );
}
