// The open SOP on the reader's own sheet, with fields in place of its texts.

import { Undo2 } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useApp } from '../../commands/context.ts';
import { SopPage } from '../../sheet/SopPage.tsx';
import type { EditorApi } from '../../state/open-sop/edit-session.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { EditableFacts, EditableOverview, EditableTitle } from './EditableHead.tsx';
import { EditableSteps } from './EditableSteps.tsx';
import { EditableWarnings } from './EditableWarnings.tsx';
import { FirstEditHint, ProposalBar, ViewOnlyBanner } from './EditorBanners.tsx';
import { StepPhotoDialog } from './photos/StepPhotoDialog.tsx';
import { useCaretReturn } from './use-caret-return.ts';
import { useOpenDoc } from './use-open-doc.ts';
import './SopEditor.css';

const UNDO_KEYS = /Mac/.test(navigator.platform) ? '⌘Z' : 'Ctrl+Z';

/** One editor serves one opening of one SOP. */
export function SopEditor({ openNo }: { openNo: number }) {
  const { stores, editor } = useApp();
  const edit = useMemo(() => editor.operations(openNo), [editor, openNo]);
  // The sheet itself draws only the change log from the record; each slot follows its own part.
  useOpenDoc((open) => open.changelog);
  const doc = stores.openSop.get().activeDoc;
  const pictureStamp = useStore(stores.openSop, (state) => state.pictureStamp);
  const settling = useStore(stores.openSop, (state) => state.settling > 0);
  const [openStepId, setOpenStepId] = useState<string | null>(null);
  const onFocus = useCaretReturn(settling);
  if (!doc) return null;

  const slots = {
    beforeHeader: (
      <>
        <ProposalBar />
        <FirstEditHint />
      </>
    ),
    title: <EditableTitle edit={edit} />,
    meta: <EditableFacts edit={edit} />,
    overview: <EditableOverview edit={edit} />,
    steps: <EditableSteps pictureStamp={pictureStamp} edit={edit} onOpenImage={setOpenStepId} />,
    warnings: <EditableWarnings edit={edit} />,
    overlay: openStepId && (
      <StepPhotoDialog
        stepId={openStepId}
        pictureStamp={pictureStamp}
        edit={edit}
        onClose={() => setOpenStepId(null)}
      />
    ),
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only notes which field has the focus
    <div className="edit-surface" inert={settling} onFocus={onFocus}>
      <SopPage doc={doc} slots={slots} />
      <Undo edit={edit} />
    </div>
  );
}

/** The open SOP when it may not be edited: a file from outside the library, or a right that was lost. */
export function ViewOnlySop() {
  const { activeDoc: doc, isViewOnly, pictureStamp } = useStore(useApp().stores.openSop);
  const [openStepId, setOpenStepId] = useState<string | null>(null);
  if (!doc) return null;

  const slots = {
    beforeHeader: isViewOnly ? <ViewOnlyBanner /> : <ProposalBar />,
    overlay: openStepId && (
      <StepPhotoDialog stepId={openStepId} pictureStamp={pictureStamp} onClose={() => setOpenStepId(null)} />
    ),
  };
  return <SopPage doc={doc} slots={slots} onOpenImage={setOpenStepId} />;
}

function Undo({ edit }: { edit: EditorApi }) {
  const canUndo = useStore(useApp().editor, (history) => history.snapshots.length > 0);

  // Dialogs keep their keys to themselves, and a text field has an undo of its own.
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const isUndo =
        (event.metaKey || event.ctrlKey) && !event.shiftKey && !event.altKey && event.key.toLowerCase() === 'z';
      if (!isUndo || isTypingInField(event.target)) return;
      event.preventDefault();
      edit.undo();
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [edit]);

  return (
    <div className="edit-undo" data-bottom-bar>
      <Button icon={Undo2} title={`Undo (${UNDO_KEYS})`} disabled={!canUndo} onClick={edit.undo}>
        Undo
      </Button>
    </div>
  );
}

function isTypingInField(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (target.matches('input, textarea') || target.isContentEditable);
}
