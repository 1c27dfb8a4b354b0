// The desk while reading: the SOP, or why it is not there.

import { CircleAlert, Cloud } from 'lucide-react';
import type { DocumentView } from '../../../shared/sop-view.ts';
import { useLightbox } from '../../sheet/lightbox/use-lightbox.tsx';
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

/**
 * What is left after 'shown' and 'loading' is drawn as an obstacle with a retry button. A status
 * other than 'failed' gets the cloud and the milder title, since the SOP may still arrive.
 */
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

/**
 * A component of its own because useLightbox is a hook and can't follow the early returns of
 * ReadPage. It also means that the lightbox exists only while there is a document. The hook's
 * overlay goes into the page's slot, and its opener is what the page calls for a picture.
 */
export function PageWithPictures({ doc }: { doc: DocumentView }) {
  const { overlay, onOpenImage } = useLightbox(doc.steps, doc.updated_at);
  return <SopPage doc={doc} slots={{ overlay }} onOpenImage={onOpenImage} />;
}
