// A step's picture at full size. While editing it can be replaced or removed here.

import { ImageUp, Trash2 } from 'lucide-react';
import { PictureDialog } from '../reader/PictureDialog.tsx';
import { stepPictureSource } from '../reader/picture.ts';
import { Button } from '../ui/Button.tsx';
import type { EditorApi } from './edit-session.ts';
import type { EditorStep } from './steps.ts';
import { usePhoto } from './use-photo.ts';

interface StepPhotoDialogProps {
  step: EditorStep | undefined;
  pictureStamp: string;
  edit?: EditorApi;
  onClose(): void;
}

/**
 * Draws nothing when there is no step or the step has no picture, so a parent may keep it mounted
 * and pass undefined.
 */
export function StepPhotoDialog({ step, pictureStamp, edit, onClose }: StepPhotoDialogProps) {
  const src = step && stepPictureSource(step, pictureStamp);
  if (!src) return null;
  // Without `edit` there are no tools, and the dialog only shows the picture.
  const tools = edit && <PhotoTools edit={edit} stepId={step.id} onClose={onClose} />;
  // A step without a number is passed on as 0.
  return <PictureDialog src={src} step={step} number={step.step_number ?? 0} tools={tools} onClose={onClose} />;
}

function PhotoTools({ edit, stepId, onClose }: { edit: EditorApi; stepId: string; onClose(): void }) {
  const photo = usePhoto(edit, stepId);

  // Closes first. Once the photo is gone this dialog draws nothing, but it would not call
  // `onClose` by itself, and the parent would go on counting it as open.
  function remove() {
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
