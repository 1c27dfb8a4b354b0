// The ways into Review and from there into a draft, and keeping its list, and so the badge, up to date.

import { navOpen, navTop } from '../../rules/nav-stack.ts';
import { watchStore } from '../../state/store.ts';
import { answerOf } from '../answer-of.ts';
import type { App } from '../app.ts';
import { goToPlace, navigateWithLeave } from '../leave.ts';

const NOT_LISTED = 'Ostrel could not read what waits for review.';

/** A hall that empties while the user works in it makes way for the library. */
export async function reloadReview(app: App): Promise<void> {
  const { review, places } = app.stores;
  const isLatest = app.latest('review');
  const [status, list] = await Promise.all([
    answerOf(app.bridge.arrivalsStatus(), NOT_LISTED),
    answerOf(app.bridge.arrivalsList(), NOT_LISTED),
  ]);
  if (!isLatest()) return;
  if (!status.ok) return review.listingFailed(status.error);
  if (!list.ok) return review.listingFailed(list.error);
  const hasEmptied = review.show(status.review, list);
  if ((hasEmptied || list.hidden) && places.get().place === 'review') places.showPlace(null);
}

/** Puts the hall under whatever is on screen; `id` is pointed out once it is seen. */
export function showArrivalsFor(app: App, id: string | null): void {
  const { review, places } = app.stores;
  review.enterHall();
  review.setFresh(id);
  if (id) review.setSearch('');
  places.showPlace('review');
  void reloadReview(app);
}

export async function openArrivalsFor(app: App, id: string | null = null): Promise<boolean> {
  if (!(await goToPlace(app, 'review'))) return false;
  showArrivalsFor(app, id);
  return true;
}

export const openHeldInReader = (app: App, id: string): Promise<boolean> =>
  navigateWithLeave(app, (nav, closing) => navOpen(nav, id, { ...closing, held: true }));

function arrivalsChanged(app: App) {
  const { session, openSop, library, reader } = app.stores;
  if (session.get().authState !== 'authenticated-verified') return;
  const { activeId, activeDoc } = openSop.get();
  if (activeId !== null) library.markStale();
  // Every autosave of a draft comes back as this event. The listing that follows the edit reads Review too.
  if (activeDoc?.held) return;
  void reloadReview(app);
  if (navTop(reader.get().nav)?.held) reader.reload();
}

export function followReview(app: App): void {
  const { library, openSop, review } = app.stores;
  const reloadIfListed = () => library.get().listing && void reloadReview(app);
  app.bridge.onArrivalsChanged(() => arrivalsChanged(app));
  // What somebody has written here himself, he has read.
  watchStore(
    openSop,
    ({ activeDoc }) => activeDoc?.held && activeDoc.updated_at,
    (updatedAt) => {
      if (!updatedAt) return;
      const id = `${openSop.get().activeId}`;
      review.markReviewed(id, updatedAt);
      review.dropThumbs(id);
    },
  );
  watchStore(library, ({ listing }) => listing, reloadIfListed);
  watchStore(library, ({ listingError }) => listingError, reloadIfListed);
  watchStore(library, ({ capabilities }) => capabilities, reloadIfListed);
}
