// A step's whole picture with its marks, as large as the window allows. The desk is dark in both themes,
// so that the picture's colours are judged fairly.

import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import type { StepView } from '../../shared/sop-view.ts';
import { Disc } from '../ui/Badges.tsx';
import { IconButton } from '../ui/Button.tsx';
import { Modal } from '../ui/Modal.tsx';
import { BlurredText } from './BlurredText.tsx';
import { MarkLayer } from './MarkLayer.tsx';
import './PictureDialog.css';

interface PictureDialogProps {
  src: string;
  step: Pick<StepView, 'instruction' | 'annotations'>;
  number: number;
  /** Buttons that stand before Close. */
  tools?: ReactNode;
  onClose(): void;
}

export function PictureDialog({ src, step, number, tools, onClose }: PictureDialogProps) {
  return (
    <Modal className="picture-dialog dark" aria-label={`Step ${number} picture`} onCancel={onClose}>
      <header>
        <Disc aria-hidden>{number}</Disc>
        <p className="grow cut">
          <BlurredText text={step.instruction} />
        </p>
        {tools}
        <IconButton icon={X} label="Close" data-autofocus onClick={onClose} />
      </header>
      <div className="picture-dialog-stage">
        <div>
          <img src={src} alt={`Step ${number}`} draggable={false} />
          <MarkLayer marks={step.annotations} />
        </div>
      </div>
    </Modal>
  );
}
