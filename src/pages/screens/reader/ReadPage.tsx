// The desk while reading: the SOP, or why it is not there.

import { CircleAlert, Cloud } from 'lucide-react';
import { useState } from 'react';
import type { DocumentView } from '../../../shared/sop-view.ts';
import { PictureDialog } from '../../sheet/PictureDialog.tsx';
import { stepPictureSource } from '../../sheet/picture.ts';
import { SopPage } from '../../sheet/SopPage.tsx';
import { Button } from '../../ui/Button.tsx';
import { Obstacle } from '../../ui/Obstacle.tsx';
import { Loading } from '../../ui/Spinner.tsx';
import type { Reading } from './reading.ts';

interface ReadPageProps {
  reading: Reading;
  /** The SOP is on its way from cloud storage. */
  hydrating: boolean;
  onRetry(): void;
}

export function ReadPage({ reading, hydrating, onRetry }: ReadPageProps) {
  if (reading.status === 'shown') return <PageWithPictures doc={reading.doc} />;
  if (reading.status === 'loading') {
    return <Loading>{hydrating ? 'Downloading from your cloud storage…' : 'Loading…'}</Loading>;
  }
  const failed = reading.status === 'failed';
  return (
    <Obstacle
      icon={failed ? CircleAlert : Cloud}
      failed={failed}
      title={failed ? 'This SOP didn’t open' : 'Still downloading'}
      message={reading.message}
    >
      <Button onClick={onRetry}>Try again</Button>
    </Obstacle>
  );
}

function PageWithPictures({ doc }: { doc: DocumentView }) {
  // By id: a reload may bring the steps in another order.
  const [openStepId, setOpenStepId] = useState<string | null>(null);
  const step = doc.steps.find(({ id }) => id === openStepId);
  const src = step && stepPictureSource(step, doc.updated_at);
  const overlay = src && (
    <PictureDialog src={src} step={step} number={step.step_number ?? 0} onClose={() => setOpenStepId(null)} />
  );
  return <SopPage doc={doc} slots={{ overlay }} onOpenImage={setOpenStepId} />;
}
