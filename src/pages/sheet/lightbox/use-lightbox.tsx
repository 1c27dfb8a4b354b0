// The lightbox for a sheet that is only read. Its code loads when the first picture is opened.

import { lazy, Suspense, startTransition, useCallback, useState } from 'react';
import type { StepView } from '../../../shared/sop-view.ts';
import { stepPictureSource } from '../picture.ts';

const StepLightbox = lazy(async () => ({ default: (await import('./StepLightbox.tsx')).StepLightbox }));

export function useOpenedStep() {
  const [stepId, setStepId] = useState<string | null>(null);
  return {
    stepId,
    // As a transition it shows the moment its code is there. After a fallback React would hold it back a while.
    open: useCallback((id: string) => startTransition(() => setStepId(id)), []),
    close: useCallback(() => setStepId(null), []),
  };
}

/** Both go to `SopPage`: `overlay` as its slot. */
export function useLightbox(steps: StepView[], pictureStamp: string) {
  const { stepId, open, close } = useOpenedStep();
  const resolveSrc = useCallback((step: StepView) => stepPictureSource(step, pictureStamp), [pictureStamp]);
  const overlay = (
    <Suspense>
      {stepId !== null && <StepLightbox steps={steps} resolveSrc={resolveSrc} startAt={stepId} onClose={close} />}
    </Suspense>
  );
  return { onOpenImage: open, overlay };
}
