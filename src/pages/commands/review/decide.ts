// Approving and discarding, from a card, from the reader or from the process page. Each ends in one toast.

import { failure } from '../../../shared/reply.ts';
import type { AdmitReply, ArrivalItem, ProcessAdmitReply } from '../../../shared/requests/review.ts';
import { type ArrivalCaps, type ArrivalGroup, mayApprove } from '../../rules/review/cards.ts';
import {
  admitOutcomeText,
  approveAllQuestion,
  arrivalsOutcomeText,
  discardProcessQuestion,
  discardSopQuestion,
  type Outcome,
  outcomesOfProcess,
  processAdmitOutcomeText,
} from '../../rules/review/wording.ts';
import { answerOf } from '../answer-of.ts';
import type { App } from '../app.ts';
import { leavePlace } from '../leave.ts';
import { refreshLibrary, sameLibrary } from '../library.ts';
import { loadProcess } from '../process/open.ts';
import { openArrivalsFor, reloadReview } from './hall.ts';

/**
 * What identifies the text on the screen: `updatedAt` goes along with an approval, so that a text
 * changed since then can be refused.
 */
type Seen = Pick<ArrivalItem, 'id' | 'updatedAt'>;

const ANOTHER_LIBRARY = 'Another library is open now.';
/**
 * Counted in characters. A text of exactly 60 keeps the toast's usual time; from 61 on it stays
 * for nine seconds.
 */
const LONG_TEXT = 60;
const LONG_TOAST_MS = 9000;

/** A sentence that takes a while to read stays for a while. */
export const tell = (app: App, text: string): void =>
  app.toast(text, text.length > LONG_TEXT ? LONG_TOAST_MS : undefined);

const reloadBoth = (app: App) => Promise.all([reloadReview(app), refreshLibrary(app)]);

const admit = (app: App, { id, updatedAt }: Seen): Promise<AdmitReply> =>
  app.stores.review.whileBusy(id, () =>
    answerOf(app.bridge.arrivalsAdmit(id, updatedAt), 'The SOP could not be added.'),
  );

type SeenGroup = Seen & { members: Seen[] };

/**
 * The stamps of the process and of its members go into one map by id: process p seen at 5 with
 * member a seen at 7 gives { p: 5, a: 7 }. The process is marked busy under its own id; its
 * members are not.
 */
function admitProcess(app: App, { members, ...process }: SeenGroup): Promise<ProcessAdmitReply> {
  const seen = Object.fromEntries([process, ...members].map(({ id, updatedAt }) => [id, updatedAt]));
  const request = () => app.bridge.arrivalsProcessAdmit(process.id, seen);
  return app.stores.review.whileBusy(process.id, () => answerOf(request(), 'The process could not be added.'));
}

const discard = (app: App, id: string, fallback: string) =>
  app.stores.review.whileBusy(id, () => answerOf(app.bridge.arrivalsDiscard(id), fallback));

/**
 * The reader may have moved on while the request ran, and then the page that is now open must
 * stay.
 */
async function closeInReader(app: App, id: string): Promise<void> {
  if (app.stillOpen(id)) await leavePlace(app);
}

/** Only the text that the reviewer saw is approved: when it has changed, they are shown the new one. */
export async function approveArrival(app: App, seen: Seen): Promise<void> {
  const reply = await admit(app, seen);
  tell(app, reply.ok ? admitOutcomeText(reply) : reply.error);
  // An SOP reported as already dealt with is closed like an approved one, since nothing is left to
  // decide. A changed one stays open and is read again. Both lists are reloaded in every case,
  // also after a refusal.
  if (reply.ok || reply.already !== undefined) await closeInReader(app, seen.id);
  else if (reply.changed) app.stores.reader.reload();
  await reloadBoth(app);
}

export async function discardArrival(app: App, id: string): Promise<void> {
  const item = app.stores.review.get().items.find((one) => one.id === id);
  // The question gets the item's details when it has a kind or is not the one open. For an open
  // item without a kind, or one no longer in the list, it is asked without them.
  const named = item && (item.kind || !app.stillOpen(id)) ? item : {};
  if ((await app.ask(discardSopQuestion(named))) !== 'confirm') return;
  const reply = await discard(app, id, 'The SOP could not be discarded.');
  tell(app, reply.ok ? 'Discarded' : reply.error);
  if (reply.ok) await closeInReader(app, id);
  await reloadReview(app);
}

/**
 * Tells whether the process page is on this process. Approval works from a card as well, and then
 * the user must not be moved elsewhere.
 */
const isOnItsPage = (app: App, id: string) => app.stores.process.get().ref?.id === id;

/** As with a single SOP, only what the reviewer saw of it and of its SOPs is approved. */
export async function approveHeldProcess(app: App, seen: SeenGroup): Promise<void> {
  const { id } = seen;
  const reply = await admitProcess(app, seen);
  // From the process page the user is pointed to Review; from a card they are there already, so it
  // says “here”.
  const sent = `Sent the process for approval. It waits ${isOnItsPage(app, id) ? 'in Review' : 'here'} until an editor approves it.`;
  if (reply.ok) tell(app, reply.waiting ? sent : processAdmitOutcomeText(reply));
  else tell(app, reply.error);
  // After approval the process page gives way to Review, with this process pointed out. If the
  // process has changed instead, the page stays and loads the new text, so that the next approval
  // rests on what is then shown.
  if (reply.ok && isOnItsPage(app, id)) await openArrivalsFor(app, id);
  else if (!reply.ok && reply.changed && isOnItsPage(app, id)) await loadProcess(app);
  await reloadBoth(app);
}

/** The main process drops each discarded member from the process, and the process once too few are left. */
async function discardMembers(app: App, members: ArrivalItem[]): Promise<string> {
  const errors: string[] = [];
  // Remembers which library is open now. It is checked before each member, so that ids from this
  // library are never sent to another one; members not reached count as errors.
  const isSame = sameLibrary(app);
  for (const { id } of members) {
    // One at a time, and a failure does not stop the rest.
    const reply = isSame() ? await discard(app, id, 'An SOP could not be discarded.') : failure(ANOTHER_LIBRARY);
    if (!reply.ok) errors.push(reply.error);
  }
  // With 5 members and 2 errors the toast gives the first error and “3 of 5 discarded.” When none
  // could be discarded, the error stands alone.
  const gone = members.length - errors.length;
  if (errors.length === 0) return 'Discarded';
  return gone > 0 ? `${errors[0]} ${gone} of ${members.length} discarded.` : `${errors[0]}`;
}

export async function discardHeldProcess(
  app: App,
  { id, title, members }: Pick<ArrivalGroup, 'id' | 'title' | 'members'>,
): Promise<void> {
  if ((await app.ask(discardProcessQuestion(title, members.length))) !== 'confirm') return;
  await app.stores.review.whileBusy(id, async () => {
    // With members known here, discarding them is enough. Without any there is nothing to discard
    // one by one, so the process itself is taken apart below.
    if (members.length > 0) return tell(app, await discardMembers(app, members));
    const reply = await answerOf(app.bridge.arrivalsProcessUngroup(id), 'The process could not be discarded.');
    tell(app, reply.ok ? 'Discarded' : reply.error);
    if (reply.ok && isOnItsPage(app, id)) await openArrivalsFor(app);
  });
  await reloadReview(app);
}

export async function approveAll(
  app: App,
  shown: { groups: ArrivalGroup[]; standalone: ArrivalItem[] },
  caps: ArrivalCaps,
): Promise<void> {
  // The rights decide what is counted in the question and sent afterwards. Items that may not be
  // approved stay where they are and are not mentioned as failures.
  const items = shown.standalone.filter((item) => mayApprove(item, caps));
  const groups = shown.groups.filter((group) => mayApprove(group, caps));
  if (items.length + groups.length === 0) return app.toast('Nothing to add yet.');
  if ((await app.ask(approveAllQuestion(caps.land, items, groups))) !== 'confirm') return;

  const outcomes: Outcome[] = [];
  // Taken after the user has confirmed. If another library is opened during the run, the remaining
  // requests are skipped and the toast tells only of those that were made.
  const isSame = sameLibrary(app);
  await app.stores.review.whileBusy('all', async () => {
    // Processes go before single SOPs, and each request waits for the one before it. A refusal
    // becomes an outcome and the run goes on.
    for (const group of groups) if (isSame()) outcomes.push(...outcomesOfProcess(await admitProcess(app, group)));
    // Originals first: once a copy is in the library, the original's id is taken.
    for (const item of items.toSorted((a, b) => Number(a.copy ?? 0) - Number(b.copy ?? 0)))
      if (isSame()) outcomes.push(await admit(app, item));
  });
  tell(app, arrivalsOutcomeText(outcomes));
  await reloadBoth(app);
}
