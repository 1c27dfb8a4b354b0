// The report of all pairs, kept fresh for as long as the screen shows.

import { useEffect, useState } from 'react';
import { type Audit, DUP_THRESHOLD_FLOOR } from '../../../shared/requests/duplicates.ts';
import { useApp } from '../../commands/context.ts';
import { scanScope } from '../../commands/duplicates.ts';
import { useReply } from '../../commands/use-reply.ts';
import { useStore } from '../../state/store.ts';

/** No event tells of the model's download. */
const LOOK_AGAIN_MS = Object.freeze({ downloading: 2000, unavailable: 10_000 });

export interface Report {
  /** The last one that succeeded. */
  audit: Audit | null;
  /** Only for a scope's first report: later ones take its place without a word. */
  scanning: boolean;
  failed: boolean;
}

export function useReport(folderRel: string): Report {
  const { bridge, clock, stores } = useApp();
  const tick = useStore(stores.duplicates, ({ recomputeTick }) => recomputeTick);
  const listing = useStore(stores.library, (library) => library.listing);
  const [looks, setLooks] = useState(0);
  const ask = () => bridge.dupAudit({ ...scanScope(folderRel), floor: DUP_THRESHOLD_FLOOR });
  const { reply } = useReply(folderRel, ask, [tick, listing, looks]);

  const [audit, setAudit] = useState<Audit | null>(null);
  if (reply?.ok && reply !== audit) setAudit(reply);
  useEffect(() => {
    if (!audit || audit.model.state === 'ready') return;
    return clock.after(LOOK_AGAIN_MS[audit.model.state], () => setLooks((count) => count + 1));
  }, [audit, clock]);

  return { audit, scanning: reply === undefined, failed: reply !== undefined && !reply?.ok };
}
