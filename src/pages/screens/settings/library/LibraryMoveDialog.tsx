// The wait while the library is copied to another folder, or until it can be left.

import { useState } from 'react';
import { counted } from '../../../../shared/counted.ts';
import type { LibraryMoveProgress } from '../../../../shared/requests/storage.ts';
import { useApp } from '../../../commands/context.ts';
import { Button } from '../../../ui/Button.tsx';
import { Dialog } from '../../../ui/Dialog.tsx';
import { Progress } from '../../../ui/Progress.tsx';

export default function LibraryMoveDialog({ phase, done, total, share }: LibraryMoveProgress) {
  const { bridge } = useApp();
  const [requested, setRequested] = useState(false);
  const finishing = phase === 'finishing';

  function cancel() {
    setRequested(true);
    if (!requested) void bridge.libraryMoveCancel().catch(() => setRequested(false));
  }

  const waiting = phase === 'waiting';
  const line = finishing
    ? 'Opening it in its new folder.'
    : `${phase === 'copying' ? 'Copied' : 'Checked'} ${done} of ${counted(total, 'file')}.`;
  return (
    <Dialog
      title={waiting ? 'Your library is still in use' : 'Moving your library'}
      description={
        waiting
          ? 'Ostrel is still writing to it. The change follows as soon as that is done.'
          : `${line} You can go on working when it has arrived.`
      }
      // Neither Escape nor a click beside it is a wish to give up the move.
      busy
      onCancel={cancel}
      buttons={
        <Button busy={requested && !finishing && 'Canceling…'} disabled={finishing} onClick={cancel}>
          Cancel
        </Button>
      }
    >
      <Progress label="Move progress" value={waiting ? null : share} />
    </Dialog>
  );
}
