// Putting waiting SOPs together as a process, and taking one apart. The SOPs themselves stay as they are.

import type { Reply } from '../../../shared/reply.ts';
import { answerOf } from '../answer-of.ts';
import type { App } from '../app.ts';
import { tell } from './decide.ts';
import { reloadReview } from './hall.ts';

const NOT_PULLED_OUT = 'The SOP could not be pulled out.';

/**
 * The request is already under way when it is handed in; the busy key only marks the time until
 * its reply. The toast comes first, then the list is read again, also after a failure. The result
 * says whether the reply was ok.
 */
async function regroup<Done>(
  app: App,
  busyKey: string,
  request: Promise<Reply<Done>>,
  fallback: string,
  told: (done: Done) => string,
): Promise<boolean> {
  const reply = await app.stores.review.whileBusy(busyKey, () => answerOf(request, fallback));
  tell(app, reply.ok ? told(reply) : reply.error);
  await reloadReview(app);
  return reply.ok;
}

export async function groupSelected(app: App): Promise<void> {
  const { review } = app.stores;
  const { selection, processName, busy } = review.get();
  // A process needs at least two SOPs, and a second click while the first request runs must not
  // send another.
  if (selection.length < 2 || busy.has('group')) return;
  const request = app.bridge.arrivalsProcessGroup([...selection], processName.trim(), app.profile());
  // This runs only after an ok reply, so a failure leaves the selection in place for another try.
  await regroup<{ title: string }>(app, 'group', request, 'The SOPs could not be grouped.', ({ title }) => {
    review.clearSelection();
    return `Grouped ${selection.length} SOPs into “${title}”`;
  });
}

export function ungroup(app: App, id: string): Promise<boolean> {
  const told = () => 'Ungrouped — the SOPs are still here, each on its own';
  return regroup(app, id, app.bridge.arrivalsProcessUngroup(id), 'The process could not be ungrouped.', told);
}

export function pullOut(app: App, processId: string, id: string): Promise<boolean> {
  function told({ dissolved, failed }: { dissolved: number; failed?: number }): string {
    // An ok reply can still report that the SOP was not moved, so this is looked at before
    // `dissolved`.
    if (failed) return NOT_PULLED_OUT;
    return dissolved > 0
      ? 'Pulled out — the process had one SOP left, so it was ungrouped'
      : 'Pulled out of the process';
  }
  return regroup(app, id, app.bridge.arrivalsProcessRemoveMember(processId, id), NOT_PULLED_OUT, told);
}
