/*
 * Plays through Review in a started app whose main process gives scripted answers. Most tests
 * begin in the hall with a list of waiting SOPs, act through the commands, and compare place,
 * cards, error, toast or the calls that were made. Where order matters, replies are held back and
 * released by hand, so that an older answer comes after a newer one or a save is still running
 * when a discard is confirmed.
 */
import { expect, test } from 'vitest';
import { startedApp } from '../../../../test/support/pages/started-app.ts';
import { waitingSop } from '../../../../test/support/pages/waiting.ts';
import { allDocs } from '../../../shared/listing.ts';
import { failure } from '../../../shared/reply.ts';
import { groupArrivals } from '../../rules/review/cards.ts';
import { openSop } from '../open.ts';
import { approveAll, approveArrival } from './decide.ts';
import { openArrivalsFor, reloadReview } from './hall.ts';
import { discardProposedVersion } from './proposals.ts';
import { needPicture, picturesOfSop } from './thumbs.ts';

/**
 * The scripted list hands out this very array. A test that pushes to it or pops from it therefore
 * changes what the next reload finds.
 */
async function inHall(items = [waitingSop('a'), waitingSop('b')]) {
  const started = await startedApp();
  const { app, main, settle } = started;
  main.answer('arrivals-list', () => ({ ok: true, items, processes: [] }));
  await openArrivalsFor(app);
  await settle();
  const { review, places, dialogs } = app.stores;
  return {
    ...started,
    items,
    // In this order: the place shown, the number of cards, and the listing error.
    hall: () => [places.get().place, review.get().items.length, review.get().error],
    told: () => dialogs.get().toast.message,
    // Settles first, so that the question has been put up before it is answered, and again so that
    // what follows the answer has run.
    async confirm() {
      await settle();
      dialogs.get().questions[0]?.answer('confirm');
      await settle();
    },
  };
}

test('a listing that fails leaves the cards and says why, and an older answer never replaces a newer one', async () => {
  const { app, main, hall, settle } = await inHall();
  const lists = main.hold('arrivals-list');
  void reloadReview(app);
  void reloadReview(app);
  const [older, newer] = [await lists.next(), await lists.next()];
  // The newer reload fails, so the two cards stay and the error appears. The older one then brings
  // an empty list, which would clear the cards and close the hall if it were still accepted.
  newer.release(failure('The drive is gone.'));
  await settle();
  older.release({ ok: true, items: [], processes: [] });
  await settle();
  expect(hall()).toEqual(['review', 2, 'The drive is gone.']);
});

test('a card loses its picture when its SOP is written to, also one that was still on its way', async () => {
  const { app, main, settle } = await inHall();
  const { review } = app.stores;
  main.answer('arrivals-thumb', () => failure('None.'));
  const pictures = main.hold('arrivals-thumb');
  const [picture] = picturesOfSop(waitingSop('a', { thumbs: ['s1'] }));
  if (!picture) throw new Error('the card has no picture');
  const shown = () => [...review.get().thumbs.values()];
  void needPicture(app, picture);
  const late = await pictures.next();
  // Dropping the picture while its first request is out makes the same picture be asked for again.
  // The late reply then belongs to a request that no longer counts, and must not put the old
  // picture back.
  review.dropThumbs('a');
  void needPicture(app, picture);
  (await pictures.next()).release({ ok: true, path: '/covered.jpg' });
  await settle();
  expect(shown()).toEqual([expect.stringContaining('covered')]);
  late.release({ ok: true, path: '/clear.jpg' });
  await settle();
  expect(shown()).toEqual([expect.stringContaining('covered')]);
});

test('the hall closes when its last card goes, but not when it was opened empty', async () => {
  const { app, main, items, hall, settle } = await inHall([waitingSop('a')]);
  // Approval takes the only item out of the array, so the reload at the end of approveArrival
  // finds none.
  main.answer('arrivals-admit', () => ({ ok: true, id: `${items.pop()?.id}` }));
  await approveArrival(app, waitingSop('a'));
  // The hall went from one card to none, so its place is given up. Further down it is opened with
  // none, and no card has gone, so it stays.
  expect(hall()).toEqual([null, 0, null]);
  await openArrivalsFor(app);
  await settle();
  expect(hall()).toEqual(['review', 0, null]);
});

test('"Approve all" goes on after a refusal, and tells of an edit that left the current version', async () => {
  const { app, main, items, told, confirm } = await inHall([waitingSop('a'), waitingSop('b', { kind: 'version' })]);
  // The refusal falls on the first of the two items, so the count of approved changes shows that
  // the run went on to the second.
  const edited = { parentWasEdited: true, editedVersion: { id: 'c', version: '1.0' } } as const;
  main.answer('arrivals-admit', ({ id }) =>
    id === 'a' ? failure('No.') : { ok: true, id, kind: 'version', ...edited },
  );
  void approveAll(app, groupArrivals(items, []), { createSop: true, land: true });
  await confirm();
  expect(told()).toMatch(/^1 change approved, 1 could not be added\. .* that edit is kept as version 1\.0\./);
  // Both items were asked for, in the order of the list, each with the stamp it had when it was
  // shown.
  expect(main.calls('arrivals-admit')).toEqual(items.map(({ id, updatedAt }) => [{ id, expectUpdatedAt: updatedAt }]));
});

test('what a colleague hands in counts at once, also while an SOP is open in the editor', async () => {
  const { app, main, items, hall, settle } = await inHall([]);
  const [row] = allDocs((await main.bridge.libraryList()).tree);
  // The open SOP comes from the library and is not a waiting draft, so the event must lead to a
  // new listing of Review at once.
  await openSop(app, `${row?.id}`);
  items.push(waitingSop('a'));
  main.emit('arrivals-changed');
  await settle();
  expect(hall()[1]).toBe(1);
});

test('a proposal is discarded only after the save under way, and is not saved again', async () => {
  const { app, main, clock, confirm } = await inHall();
  const [row] = allDocs((await main.bridge.libraryList()).tree);
  const id = `${row?.id}`;
  await openSop(app, id);
  main.answer('document-discard-proposal', () => ({ ok: true }));
  const saves = main.hold('document-save');
  const { patchDoc } = app.editor.operations(app.stores.openSop.get().openNo);
  patchDoc({ title: 'one' });
  // One second is enough for the first edit to be sent. That save is held, so the second edit is
  // made while it is still running.
  await clock.advance(1000);
  patchDoc({ title: 'two' });

  void discardProposedVersion(app, { id, version: '1.1' });
  await confirm();
  // The user has confirmed, but the first save has not ended, so no discard may have gone out yet.
  expect(main.calls('document-discard-proposal')).toEqual([]);
  saves.end();
  // A minute gives any save that was still planned the time to run. The count of one save shows
  // that the title 'two' was never sent.
  await clock.advance(60_000);
  expect([main.calls('document-discard-proposal').length, main.calls('document-save').length]).toEqual([1, 1]);
  expect(app.stores.reader.get().nav.entries).toEqual([]);
});
