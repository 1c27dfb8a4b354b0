// What can be done to the photo as a whole: replacing it, and deleting it after a question.

import { ImageUp, Trash2 } from 'lucide-react';
import type { EditorApi } from '../../../state/open-sop/edit-session.ts';
import { Button } from '../../../ui/Button.tsx';
import { usePhoto } from '../photos/use-photo.ts';
import { Group } from './ToolBar.tsx';

interface PhotoActionsProps {
  api: EditorApi;
  stepId: string;
  confirming: boolean;
  setConfirming(confirming: boolean): void;
  /** Another photo was chosen and is about to be read. */
  onReplacing(): void;
  onDelete(): void;
}

export function PhotoActions({ api, stepId, confirming, setConfirming, onReplacing, onDelete }: PhotoActionsProps) {
  const photo = usePhoto(api, stepId, onReplacing);
  if (confirming) {
    return (
      <Group label="Confirm deleting this photo" className="picture-bar-end">
        Delete this photo? Undo brings it back.
        <Button kind="destroy" onClick={onDelete}>
          Delete
        </Button>
        <Button autoFocus onClick={() => setConfirming(false)}>
          Keep
        </Button>
      </Group>
    );
  }
  return (
    <div className="picture-bar-end">
      <Button icon={ImageUp} busy={photo.reading && 'Replacing…'} onClick={photo.choose}>
        Replace photo…
      </Button>
      <Button kind="danger" icon={Trash2} title="Delete this photo" onClick={() => setConfirming(true)}>
        Delete
      </Button>
    </div>
  );
}
