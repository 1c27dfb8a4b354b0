/*
 * Drives the board from the program's own request handlers through the service client and a real
 * `fetch` to a running test service. Each test gets a service of its own with three programs on
 * it, two signed in and one without a token, so that what one user posts or votes can be seen in
 * another's list. Publishing and removing go through `administer`, as no board handler does that.
 */
import { expect, test } from 'vitest';
import { fakeGate } from '../../../test/support/fake-gate.ts';
import { ADA, startTestService } from '../../../test/support/test-service.ts';
import { registerBoardRequests } from '../../main/accounts/board-requests.ts';
import { createServiceClient } from '../../main/accounts/service-client.ts';
import { systemClock } from '../../shared/clock.ts';
import { fieldsOf, listOf } from '../../shared/plain.ts';

const TEXT = 'Export <b>all</b> SOPs';

async function board() {
  const service = await startTestService();
  // The programs differ only in the token, which is handed over as a function.
  function programOf(token: string | null) {
    const { guardedHandle, ask } = fakeGate();
    registerBoardRequests(
      guardedHandle,
      createServiceClient({ fetch, base: () => service.url, clock: systemClock }),
      () => token,
    );
    return {
      list: async () => listOf((await ask('board-list-public')).data?.requests).map((request) => fieldsOf(request)),
      post: (text: unknown) => ask('board-submit', { text }),
      vote: (id: unknown) => ask('board-vote', { id }),
    };
  }
  const [ada, bo] = [await service.addAccount(), await service.addAccount({ ...ADA, email: 'bo@example.org' })];
  return { service, ada: programOf(ada), bo: programOf(bo), visitor: programOf(null) };
}

test('a post is unseen until it is published; then votes come and go, and the same wish is merged', async () => {
  const { service, ada, bo, visitor } = await board();
  expect(await ada.post(TEXT)).toMatchObject({ ok: true, data: { outcome: 'queued' } });
  // Not even its author sees a post that is waiting.
  expect(await ada.list()).toEqual([]);
  // The listing shows an eight-character form of the id, which the commands below take; voting
  // uses the `id` from the public list.
  const [, short] = /Waiting:\n {2}(\w{8}) {2}Export/.exec(await service.administer('requests')) ?? [];
  await expect(service.administer(`requests ${short} done`)).rejects.toThrow('or remove');
  await service.administer(`requests ${short} planned`);

  const [{ id } = {}] = await visitor.list();
  expect((await bo.vote(id)).data).toMatchObject({ vote_count: 1, voted: true });
  // Differs from the first post in case, spacing and a line break, yet counts as the same. Bo has
  // voted already and adds nothing, while Ada's repeated post adds her vote: 1 becomes 2.
  for (const poster of [bo, ada])
    expect((await poster.post(' export <B>all</b>\n sops ')).data).toMatchObject({ outcome: 'merged' });
  expect(await bo.list()).toEqual([{ id, title: TEXT, status: 'planned', vote_count: 2, has_voted: true }]);
  expect(await visitor.list()).toMatchObject([{ vote_count: 2, has_voted: false }]);
  // Bo's second vote takes back the first, and Ada's remains.
  expect((await bo.vote(id)).data).toMatchObject({ vote_count: 1, voted: false });

  const page = (address: string) => fetch(service.url + address).then((response) => response.text());
  expect(await page('/requests')).toContain('Export &#60;b&#62;all');
  expect(await page('/eula')).toContain('<h1>Ostrel End User License Agreement</h1>');

  await service.administer(`requests ${short} remove`);
  expect([await visitor.list(), await service.administer('requests')]).toEqual([[], expect.not.stringContaining(TEXT)]);
});

test('what the board refuses, it says why', async () => {
  const { service, ada, visitor } = await board();
  const statuses = async (...replies: Promise<{ status: number }>[]) =>
    (await Promise.all(replies)).map(({ status }) => status);
  // ' ab ' is trimmed to two characters before it is measured. The three refused posts do not
  // reach the limit's count, so Ada still has all five of her hour's posts below.
  expect(
    await statuses(ada.post(' ab '), ada.post('x'.repeat(4001)), ada.post({}), ada.vote('none'), ada.vote('..')),
  ).toEqual([400, 400, 400, 404, 400]);
  for (let posted = 0; posted < 5; posted++) expect((await ada.post(`Wish ${posted}`)).ok).toBe(true);
  expect(await ada.post('One more')).toMatchObject({ status: 429, error: expect.stringContaining('Too many') });
  expect(await visitor.post(TEXT)).toEqual({ ok: false, status: 401, data: null, error: 'Not signed in' });
  // With nobody listening there is no HTTP status, so the client reports 0. Ada is over her limit
  // by now, but no answer can say so.
  await service.stop();
  expect(await ada.post(TEXT)).toEqual({ ok: false, status: 0, data: null, error: 'Network error' });
});
