// The dialog in which the user chooses the part of a screenshot that its step will show.

import { useState } from 'react';
import { framingOf, userCrop } from '../../../shared/framing.ts';
import type { CropHint } from '../../../shared/manifest.ts';
import { cropsDiffer } from '../../sheet/reframing.ts';
import { StepScreenshotView } from '../../sheet/StepScreenshotView.tsx';
import { Button } from '../../ui/Button.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import './FrameLightbox.css';

/**
 * Keeps two framings, the one found on opening and the live one that zooming, panning and Reset
 * change. Nothing leaves the dialog until Done, which compares the two; Cancel merely closes.
 */
interface FrameLightboxProps {
  src: string;
  alt: string;
  title: string;
  cropHint: CropHint | null;
  /** Only for a framing that has changed. */
  onCommit(hint: CropHint): void;
  onClose(): void;
}

export function FrameLightbox({ src, alt, title, cropHint, onCommit, onClose }: FrameLightboxProps) {
  // The initialiser runs on the first render alone, so a cropHint that changes while the dialog is
  // open does not move the baseline for the comparison.
  const [snapshot] = useState(() => framingOf(cropHint));
  const [live, setLive] = useState(snapshot);

  // Closes in either case, and before the caller hears of the new framing. After Reset the live
  // framing is null, which is compared and passed through userCrop like any other value.
  function commit() {
    onClose();
    if (cropsDiffer(live, snapshot)) onCommit(userCrop(live));
  }

  return (
    <Dialog
      className="frame-lightbox"
      title={title}
      description="Scroll to zoom · drag to pan · double-click to reset"
      onCancel={onClose}
      buttons={
        <>
          <Button kind="quiet" className="frame-lightbox-reset" onClick={() => setLive(null)}>
            Reset
          </Button>
          <Button onClick={onClose}>Cancel</Button>
          <Button kind="ink" data-autofocus onClick={commit}>
            Done
          </Button>
        </>
      }
    >
      <StepScreenshotView src={src} alt={alt} interactive cropHint={userCrop(live)} onLiveChange={setLive} />
    </Dialog>
  );
}
