// The wait for something that is still in the user's cloud storage. Mount it for as long as the wait lasts.

import { useId, useState } from 'react';
import { Button } from '../../ui/Button.tsx';
import { Modal } from '../../ui/Modal.tsx';
import { Spinner } from '../../ui/Spinner.tsx';
import '../../ui/Dialog.css';
import './DownloadOverlay.css';

interface DownloadOverlayProps {
  title?: string;
  desc?: string;
  /**
   * Missing, null or a total of 0 shows 'Downloading' in place of a step count.
   */
  progress?: { done: number; total: number } | null;
  /** Called once at most. */
  onCancel(): void;
}

/**
 * The pages run from right to left on the trail between cloud and folder: page 1 stands at 230, 24
 * and leans 11 degrees, page 2 at 188, 16 is upright, page 3 at 146, 26 leans 11 degrees the other
 * way. The 0 that opens the list of heights only fills the place before number 1.
 */
function Drawing() {
  return (
    <svg className="download-drawing" viewBox="0 0 372 132" aria-hidden>
      <path className="download-paper" d="M92 82H46a24 24 0 1 1 5-47.500A30 30 0 0 1 108 46a18 18 0 0 1-4 36z" />
      <path d="M74 44v24m-9-9 9 9 9-9" />
      <path className="download-trail" d="M130 62c40-34 96-34 140-6" />
      <path className="download-paper" d="M262 112V56a5 5 0 0 1 5-5h22l8 9h36a5 5 0 0 1 5 5v47z" />
      {[1, 2, 3].map((number) => (
        <g
          key={number}
          transform={`translate(${272 - number * 42} ${[0, 24, 16, 26][number]}) rotate(${22 - number * 11} 15 19)`}
        >
          <g className="download-page">
            <rect className="download-paper" width="30" height="38" rx="3" />
            <circle cx="12" cy="12" r="7" />
            <text x="12" y="15.500">
              {number}
            </text>
            <path className="download-lines" d="M6 26h18M6 31h11" />
          </g>
        </g>
      ))}
      <path className="download-flap" d="m262 112 11-34a5 5 0 0 1 5-4h66a4 4 0 0 1 4 5l-10 33z" />
    </svg>
  );
}

export function DownloadOverlay(props: DownloadOverlayProps) {
  const { title = 'Your SOPs are on their way.', desc = 'From your storage to this device.', progress } = props;
  // Title and description take their ids from this one, so the dialog's labels point at its own
  // texts.
  const id = useId();
  // It is never set back, so the overlay keeps saying 'Cancel requested' until it is unmounted; a
  // new wait needs a new mount.
  const [requested, setRequested] = useState(false);
  // The count is capped at the total: 5 done of 3 reads 'Step 3 of 3'.
  const step = progress?.total ? `Step ${Math.min(progress.done, progress.total)} of ${progress.total}` : 'Downloading';

  // The button and the modal's own cancel both come here. Once the request is drawn, a further
  // cancel is not passed on.
  function cancel() {
    setRequested(true);
    if (!requested) props.onCancel();
  }

  return (
    // A click beside it is no wish to give up the download.
    <Modal
      className="dialog download"
      aria-labelledby={id}
      aria-describedby={`${id}-desc`}
      onCancel={cancel}
      onMouseDown={undefined}
    >
      <Drawing />
      <h2 className="dialog-title" id={id}>
        {title}
      </h2>
      <p className="dialog-description" id={`${id}-desc`}>
        {desc}
      </p>
      <footer className="dialog-buttons">
        <p className="grow muted" role="status">
          <Spinner />
          {requested ? 'Cancel requested' : step}
        </p>
        <Button busy={requested && 'Canceling…'} onClick={cancel}>
          Cancel
        </Button>
      </footer>
    </Modal>
  );
}
