// A step's picture as it stands on the sheet: in a 16:9 frame, cropped as its author chose, with its marks.

import { type ReactNode, useState } from 'react';
import type { StepView } from '../../shared/sop-view.ts';
import { PicturePlane } from './PicturePlane.tsx';
import './StepImage.css';

interface StepImageProps {
  src: string;
  step: Pick<StepView, 'crop_hint' | 'annotations'>;
  number: number;
  onOpen?: (() => void) | undefined;
  /** Stands in for a picture that cannot be loaded. */
  fallback?: ReactNode;
  /** Lies on the picture, under its marks. */
  children?: ReactNode;
}

export function StepImage({ src, step, number, onOpen, fallback, children }: StepImageProps) {
  // The file may only have been away while its SOP was unpacked anew, so each loading of the step gets a try of its own.
  const [attempt, setAttempt] = useState({ step, no: 0, failedSrc: '' });
  if (attempt.failedSrc && attempt.step !== step) setAttempt({ step, no: attempt.no + 1, failedSrc: '' });
  if (attempt.failedSrc === src) return fallback;

  const picture = (
    <PicturePlane
      key={attempt.no}
      src={src}
      alt={`Step ${number}`}
      cropHint={step.crop_hint}
      marks={step.annotations}
      onError={() => setAttempt({ ...attempt, failedSrc: src })}
    >
      {children}
    </PicturePlane>
  );
  if (!onOpen) return <div className="step-image">{picture}</div>;
  return (
    <button type="button" className="step-image" aria-label={`View step ${number} full size`} onClick={onOpen}>
      {picture}
    </button>
  );
}
