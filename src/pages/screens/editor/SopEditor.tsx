// The open SOP on the reader's own sheet, with fields in place of its texts.

import { lazy, Suspense, useMemo } from 'react';
import { useApp } from '../../commands/context.ts';
import { showTagged } from '../../commands/show-tagged.ts';
import { useLightbox, useOpenedStep } from '../../sheet/lightbox/use-lightbox.tsx';
import { SopPage } from '../../sheet/SopPage.tsx';
import { useStore } from '../../state/store.ts';
import { EditableFacts, EditableOverview, EditableTitle } from './EditableHead.tsx';
import { EditableSteps } from './EditableSteps.tsx';
import { EditableWarnings } from './EditableWarnings.tsx';
import { FirstEditHint, ProposalBar, ViewOnlyBanner } from './EditorBanners.tsx';
import { UndoAndRedo } from './UndoAndRedo.tsx';
import { useCaretReturn } from './use-caret-return.ts';
import { useOpenDoc } from './use-open-doc.ts';
import './SopEditor.css';

const EditLightbox = lazy(async () => ({ default: (await import('./picture/EditLightbox.tsx')).EditLightbox }));

/** One editor serves one opening of one SOP. */
export function SopEditor({ openNo }: { openNo: number }) {
  const { stores, editor } = useApp();
  const edit = useMemo(() => editor.operations(openNo), [editor, openNo]);
  // The sheet itself draws only the change log from the record; each slot follows its own part.
  useOpenDoc((open) => open.changelog);
  const doc = stores.openSop.get().activeDoc;
  const pictureStamp = useStore(stores.openSop, (state) => state.pictureStamp);
  const settling = useStore(stores.openSop, (state) => state.settling > 0);
  const opened = useOpenedStep();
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
    steps: <EditableSteps pictureStamp={pictureStamp} edit={edit} onOpenImage={opened.open} />,
    warnings: <EditableWarnings edit={edit} />,
    overlay: (
      <Suspense>
        {opened.stepId !== null && <EditLightbox startAt={opened.stepId} api={edit} onClose={opened.close} />}
      </Suspense>
    ),
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only notes which field has the focus
    <div className="edit-surface" inert={settling} onFocus={onFocus}>
      <SopPage doc={doc} slots={slots} />
      <UndoAndRedo edit={edit} />
    </div>
  );
}

/** The open SOP when it may not be edited: a file from outside the library, or a right that was lost. */
export function ViewOnlySop() {
  const app = useApp();
  const { activeDoc: doc, isViewOnly, pictureStamp } = useStore(app.stores.openSop);
  const { overlay, onOpenImage } = useLightbox(doc?.steps ?? [], pictureStamp);
  if (!doc) return null;

  const slots = { beforeHeader: isViewOnly ? <ViewOnlyBanner /> : <ProposalBar />, overlay };
  return <SopPage doc={doc} slots={slots} onOpenImage={onOpenImage} onTagClick={(tag) => showTagged(app, tag)} />;
}
