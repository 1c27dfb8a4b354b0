// The lightbox of the SOP that is being edited: each picture opens in the picture editor.

import { useCallback, useState } from 'react';
import type { StepView } from '../../../../shared/sop-view.ts';
import { useApp } from '../../../commands/context.ts';
import { StepLightbox } from '../../../sheet/lightbox/StepLightbox.tsx';
import { stepPictureSource } from '../../../sheet/picture.ts';
import type { EditorApi } from '../../../state/open-sop/edit-session.ts';
import { useStore } from '../../../state/store.ts';
import { useOpenDoc } from '../use-open-doc.ts';
import { PictureEditor, type PictureEditorProps } from './PictureEditor.tsx';
import { isSamePicture } from './patch.ts';

interface EditLightboxProps {
  startAt: string;
  api: EditorApi;
  onClose(): void;
}

export function EditLightbox({ startAt, api, onClose }: EditLightboxProps) {
  const { openSop } = useApp().stores;
  const steps = useOpenDoc((doc) => doc.steps) ?? [];
  const stamp = useStore(openSop, (state) => state.pictureStamp);
  // A dialog stands outside the editing surface, and so has to be made inert by itself.
  const settling = useStore(openSop, (state) => state.settling > 0);
  const resolveSrc = useCallback((step: StepView) => stepPictureSource(step, stamp), [stamp]);
  return (
    <StepLightbox
      steps={steps}
      resolveSrc={resolveSrc}
      startAt={startAt}
      onClose={onClose}
      inert={settling}
      renderTool={(tool) => <EditorOfPicture key={tool.step.id} {...tool} api={api} onClose={onClose} />}
    />
  );
}

/** The editor starts afresh whenever its step gets another picture: a committed turn or a new photo. */
function EditorOfPicture(props: PictureEditorProps) {
  const { step } = props;
  const [known, setKnown] = useState({ step, pictureNo: 0 });
  const pictureNo = known.pictureNo + (isSamePicture(known.step, step) ? 0 : 1);
  if (known.step !== step) setKnown({ step, pictureNo });
  return <PictureEditor key={pictureNo} {...props} />;
}
