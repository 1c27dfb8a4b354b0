// A step's picture at full size. While editing it can be replaced or removed here.

import { ImageUp, Trash2 } from 'lucide-react';
import { PictureDialog } from '../../../sheet/PictureDialog.tsx';
import { stepPictureSource } from '../../../sheet/picture.ts';
import type { EditorApi } from '../../../state/open-sop/edit-session.ts';
import { Button } from '../../../ui/Button.tsx';
import { useOpenDoc } from '../use-open-doc.ts';
import { usePhoto } from './use-photo.ts';

/**
 * Finds the step in the open document by its id and shows its picture in a dialog, with tools to
 * replace or remove it if `edit` is given. The step is read from the store and not passed in, so
 * the dialog follows changes to it.
 */
interface StepPhotoDialogProps {
  stepId: string;
  pictureStamp: string;
  edit?: EditorApi;
  onClose(): void;
}

export function StepPhotoDialog({ stepId, pictureStamp, edit, onClose }: StepPhotoDialogProps) {
  const step = useOpenDoc((doc) => doc.steps.find(({ id }) => id === stepId));
  const src = step && stepPictureSource(step, pictureStamp);
  // Covers a step that is gone as well as one without a picture. Nothing is shown then, but
  // `onClose` is not called.
  if (!src) return null;
  const tools = edit && <PhotoTools edit={edit} stepId={step.id} onClose={onClose} />;
  return <PictureDialog src={src} step={step} number={step.step_number ?? 0} tools={tools} onClose={onClose} />;
}

function PhotoTools({ edit, stepId, onClose }: { edit: EditorApi; stepId: string; onClose(): void }) {
  const photo = usePhoto(edit, stepId);

  function remove() {
    // Closed before the picture goes, since its disappearance alone would not tell the owner that
    // the dialog has ended.
    onClose();
    edit.deletePhoto(stepId);
  }

  return (
    <>
      <Button icon={ImageUp} busy={photo.reading && 'Replacing…'} onClick={photo.choose}>
        Replace photo…
      </Button>
      <Button kind="danger" icon={Trash2} onClick={remove}>
        Remove photo
      </Button>
    </>
  );
}
