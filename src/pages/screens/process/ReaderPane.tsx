// One SOP, loaded for the right pane. Give it a key for each SOP: then no earlier one can ever show in its place.

import { useEffect, useState } from 'react';
import { failure } from '../../../shared/reply.ts';
import type { LoadReply } from '../../../shared/requests/documents.ts';
import { useApp } from '../../commands/context.ts';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Loading } from '../../ui/Spinner.tsx';
import { PageWithPictures } from '../reader/ReadPage.tsx';

const NOT_OPENED = 'Could not open this SOP.';

export function ReaderPane({ docId }: { docId: string }) {
  const { bridge, stores } = useApp();
  const [reply, setReply] = useState<LoadReply | null>(null);

  useEffect(() => {
    let waiting = true;
    function settle() {
      waiting = false;
      if (stores.library.get().hydratingId === docId) stores.library.setHydrating(null);
    }
    function take(answer: LoadReply) {
      if (!waiting) return;
      settle();
      setReply(answer);
    }
    bridge.documentLoad(docId).then(take, () => take(failure(NOT_OPENED)));
    return () => {
      // Whoever leaves an SOP that is still downloading no longer wants it.
      if (waiting) bridge.documentLoadCancel(docId).catch(() => {});
      settle();
    };
  }, [bridge, stores, docId]);

  if (!reply) return <Loading />;
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by the keys
    <section className="process-desk" aria-label="SOP" tabIndex={0}>
      {reply.ok ? <PageWithPictures doc={reply} /> : <ErrorLine error={reply.error || NOT_OPENED} />}
    </section>
  );
}
