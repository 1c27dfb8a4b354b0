// One SOP, loaded for the right pane. Give it a key for each SOP: then no earlier one can ever show in its place.

import { useEffect, useState } from 'react';
import { failure } from '../../../shared/reply.ts';
import type { LoadReply } from '../../../shared/requests/documents.ts';
import type { App } from '../../commands/app.ts';
import { useApp } from '../../commands/context.ts';
import { useStore } from '../../state/store.ts';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Loading } from '../../ui/Spinner.tsx';
import { PageWithPictures } from '../reader/ReadPage.tsx';

const NOT_OPENED = 'Could not open this SOP.';

/** Returns what calls it off: whoever leaves an SOP that is still downloading no longer wants it. */
function loadSop({ bridge, stores }: App, docId: string, take: (reply: LoadReply) => void): () => void {
  let waiting = true;
  function settle() {
    waiting = false;
    if (stores.library.get().hydratingId === docId) stores.library.setHydrating(null);
  }
  function answer(reply: LoadReply) {
    if (!waiting) return;
    settle();
    take(reply);
  }
  bridge.documentLoad(docId).then(answer, () => answer(failure(NOT_OPENED)));
  return () => {
    if (waiting) bridge.documentLoadCancel(docId).catch(() => {});
    settle();
  };
}

function useSop(docId: string): LoadReply | null {
  const app = useApp();
  const tick = useStore(app.stores.reader, ({ reloadTick }) => reloadTick);
  const [loaded, setLoaded] = useState<{ reply: LoadReply; tick: number } | null>(null);

  useEffect(() => {
    const { reloadTick } = app.stores.reader.get();
    return loadSop(app, docId, (reply) => setLoaded({ reply, tick: reloadTick }));
  }, [app, docId]);

  // A colleague may have changed the text that is being followed. One that cannot be read again stays.
  const isOutdated = loaded !== null && loaded.tick !== tick;
  useEffect(() => {
    if (!isOutdated) return;
    return loadSop(app, docId, (reply) =>
      setLoaded((before) => before && { reply: reply.ok ? reply : before.reply, tick }),
    );
  }, [app, docId, isOutdated, tick]);

  return loaded?.reply ?? null;
}

export function ReaderPane({ docId }: { docId: string }) {
  const reply = useSop(docId);
  if (!reply) return <Loading />;
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by the keys
    <section className="process-desk" aria-label="SOP" tabIndex={0}>
      {reply.ok ? <PageWithPictures doc={reply} /> : <ErrorLine error={reply.error || NOT_OPENED} />}
    </section>
  );
}
