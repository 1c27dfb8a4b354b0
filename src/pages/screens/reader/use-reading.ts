// Loads the SOP that the reader shows, and loads it again whenever the library may have changed.
// Only the answer to the newest load counts, so the text on screen always belongs to the entry on top.

import { useEffect, useRef, useState } from 'react';
import { failure } from '../../../shared/reply.ts';
import type { LoadReply } from '../../../shared/requests/documents.ts';
import { useApp } from '../../commands/context.ts';
import { readerBack, renameReaderTop } from '../../commands/leave.ts';
import { refreshLibrary } from '../../commands/library.ts';
import type { NavEntry } from '../../rules/nav-stack.ts';
import { openFailureMessage } from '../../rules/open-answers.ts';
import type { Handback } from '../../state/reader.ts';
import { useStore } from '../../state/store.ts';
import { LOADING, type Reading, readingAfter } from './reading.ts';

export function useReading({ id, mode }: NavEntry): { reading: Reading; retry(): void } {
  const app = useApp();
  const { handback, reloadTick } = useStore(app.stores.reader);
  const [known, setKnown] = useState({ id, reading: LOADING });
  const [takenHandback, setTakenHandback] = useState<Handback | null>(null);
  const loadingId = useRef<string | null>(null);

  // Taken while drawing, so that Done goes from the edited text to the same text with nothing older between.
  if (handback?.id === id && handback !== takenHandback) {
    setTakenHandback(handback);
    setKnown({ id, reading: readingAfter(LOADING, handback.doc) });
  }
  // Once only: when the SOP is opened again, the file is the newer one.
  useEffect(() => {
    if (takenHandback) app.stores.reader.setHandback(null);
  }, [app, takenHandback]);

  useEffect(() => {
    if (mode === 'edit') return;
    let isNewest = true;
    function take(answer: LoadReply) {
      if (!isNewest) return;
      loadingId.current = null;
      app.stores.library.setHydrating(null);
      if (!answer.ok && !answer.cancelled && answer.gone) {
        app.toast(openFailureMessage(answer));
        void readerBack(app).then(() => refreshLibrary(app));
        return;
      }
      const foundId = (answer.ok && answer.redirectedFrom === id && answer.id) || id;
      setKnown((was) => ({ id: foundId, reading: readingAfter(was.id === id ? was.reading : LOADING, answer) }));
      if (foundId !== id) renameReaderTop(app, id, foundId);
    }
    loadingId.current = id;
    app.bridge.documentLoad(id, { allowStale: true }).then(take, () => take(failure('Could not load this SOP.')));
    return () => {
      isNewest = false;
    };
  }, [app, id, mode, reloadTick]);

  // Whoever leaves an SOP that is still downloading no longer wants it.
  useEffect(
    () => () => {
      if (loadingId.current !== id) return;
      loadingId.current = null;
      app.stores.library.setHydrating(null);
      app.bridge.documentLoadCancel(id).catch(() => {});
    },
    [app, id],
  );

  const reading = known.id === id ? known.reading : LOADING;
  const shownId = reading.status === 'shown' ? id : null;
  useEffect(() => {
    app.stores.reader.setShown(shownId);
    return () => app.stores.reader.setShown(null);
  }, [app, shownId]);

  return {
    reading,
    retry() {
      setKnown({ id, reading: LOADING });
      app.stores.reader.reload();
    },
  };
}
