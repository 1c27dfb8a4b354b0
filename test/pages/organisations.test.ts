// What the roads through a team's first days do not reach: choices among several, second thoughts and failures.

import { expect, test } from 'vitest';
import { capabilitiesOf } from '../support/capabilities.ts';
import { button } from '../support/locators.ts';
import { openWindow } from './window.ts';

/**
 * The id comes from the name, so “Plant” becomes “Plant-id”. The short id is the same for every
 * library made here, which leaves the name to tell them apart.
 */
const inAcme = (name: string) => ({
  orgId: 'acme',
  orgName: 'Acme',
  libraryId: `${name}-id`,
  shortId: '3f2b8c1e',
  name,
});

test('a folder that is not the user’s offers their libraries, and says why one did not open', async () => {
  const { page, main } = await openWindow({
    prepare({ answer }) {
      // Two libraries can be opened, so “Open my library” has to ask which one and cannot open one
      // straight away.
      const [openable, addTo] = [[inAcme('Lab'), inAcme('Plant')], { orgId: 'acme', name: 'Acme' }];
      answer('library-capabilities-get', () => ({ ...capabilitiesOf('reader'), reason: 'not-added-to-an-org' }));
      answer('library-access-info', () => ({
        ok: true,
        email: 'ines@example.org',
        folderName: 'Old',
        openable,
        elsewhere: ['Office'],
        addTo,
      }));
      answer('org-libraries-open', () => ({ ok: false, error: 'That library isn’t on this computer yet.' }));
      // Canceled counts as ok: the user closed the question, so no error may appear and nothing
      // has changed yet.
      answer('org-libraries-add', () => ({ ok: true, canceled: true }));
      const invite = { id: 'i', orgName: 'Acme Works', expiresAt: 1, role: 'member', invitedBy: null } as const;
      answer('invites-mine', () => ({ status: 'ok', invites: [{ ...invite, createdAt: null }] }));
    },
  });
  await page.getByText('You’re invited to join Acme Works.').waitFor();
  await button(page, 'Answer in Settings').click();
  await button(page, 'Join Acme Works').waitFor();
  await button(page, 'Close').click();

  await button(page, 'Open my library').click();
  await button(page, 'Plant Acme · 3f2b8c1e').click();
  await page.getByRole('alert').getByText('isn’t on this computer yet').waitFor();
  // Each call is recorded as its list of arguments. One entry with Plant's id shows that the
  // choice was passed on and that Lab was not tried.
  expect(main.calls('org-libraries-open')).toEqual([[{ orgId: 'acme', libraryId: 'Plant-id' }]]);

  // Starting another action clears the old error, even though this one ends canceled. The
  // read-only banner goes when the main process reports the new capabilities.
  await button(page, 'Add this folder').click();
  await page.getByText('isn’t on this computer yet').waitFor({ state: 'detached' });
  main.emit('library-capabilities-changed', capabilitiesOf('owner'));
  await page.getByRole('region', { name: 'read-only' }).waitFor({ state: 'detached' });
});

test('whoever has just joined a team is led to its library first, and shows where its folder is', async () => {
  // The answer below hands out this same array each time, so a name pushed later appears in the
  // next answer without a new handler.
  const elsewhere: string[] = [];
  const { page, main } = await openWindow({
    prepare({ answer }) {
      const addTo = { orgId: 'ines', name: 'Personal' };
      answer('library-capabilities-get', () => ({ ...capabilitiesOf('reader'), reason: 'not-added-to-an-org' }));
      answer('library-access-info', () => ({
        ok: true,
        email: 'ines@example.org',
        folderName: 'Ostrel',
        openable: [],
        elsewhere,
        addTo,
      }));
      answer('storage-change-location', () => ({ ok: true, canceled: true }));
    },
  });
  await button(page, 'Start a new library').waitFor();
  await button(page, 'Settings').click();
  await page.getByRole('dialog', { name: 'Settings' }).waitFor();
  // No event tells the window about the new library. Closing Settings has to be enough for “Open
  // “Plant”…” to appear.
  elsewhere.push('Plant');
  await page.keyboard.press('Escape');
  await button(page, 'Open “Plant”…').click();
  await expect.poll(() => main.calls('storage-change-location')).toHaveLength(1);
});

// The place comes from movedTo in the identity, while the reason in the capabilities says that the
// library has moved. Both answers are set before the window opens.
test('a library that somebody has moved says where it is, and opens it there', async () => {
  const { page, main } = await openWindow({
    prepare({ answer }) {
      answer('library-capabilities-get', () => ({ ...capabilitiesOf('reader'), reason: 'library-moved' }));
      answer('library-identity-get', () => ({
        id: 'plant',
        state: 'ready',
        reason: null,
        minted: false,
        registration: 'registered',
        duplicates: [],
        nesting: [],
        notice: null,
        movedTo: '/srv/Team/Plant',
      }));
      answer('library-follow-move', () => ({ ok: false, error: 'The drive is gone.' }));
    },
  });
  const banner = page.getByRole('region', { name: 'This library has moved' });
  await banner.getByText('It is now in /srv/Team/Plant.').waitFor();
  await button(page, 'Open it there').click();
  // Looked for inside the banner, so the failure must appear beside the button that caused it, and
  // the banner must still be there.
  await banner.getByRole('alert').getByText('The drive is gone.').waitFor();
  expect(main.calls('library-follow-move')).toHaveLength(1);
});

test('among several folders of one library the user says which is the real one', async () => {
  // The first folder gets key 0 and is the open one; the copy gets key 1.
  const folders = ['~/Plant', '~/Plant copy'].map((place, key) => ({ key, place, open: key === 0 }));
  const { page, main } = await openWindow({
    prepare({ answer }) {
      answer('library-proof-get', () => ({ kind: 'ask', libraryId: 'plant', name: 'Plant', folders }));
      answer('library-proof-choose', () => ({ ok: true }));
    },
  });
  await button(page, '~/Plant open now').waitFor();
  await button(page, '~/Plant copy').click();
  // The choice travels as a key and not as a path: “~/Plant copy” is sent as 1.
  await expect.poll(() => main.calls('library-proof-choose')).toEqual([[{ libraryId: 'plant', key: 1 }]]);
  // The question is over when the main process says so, and the banner must then go.
  main.emit('library-proof-changed', { kind: 'none' });
  await page.getByRole('region', { name: 'This library’s folder' }).waitFor({ state: 'detached' });
});

test('declining an invitation takes two clicks, and one that could not be answered stays', async () => {
  const orgName = 'The Northern Dairy Cooperative of Greater Lindenhall and Surroundings';
  const invite = { id: 'one', orgName, role: 'admin', invitedBy: null, expiresAt: 1, createdAt: null } as const;
  const { page, main } = await openWindow({
    prepare({ answer }) {
      answer('invites-mine', () => ({ status: 'ok', invites: [invite] }));
      answer('invite-accept', () => ({ status: 'offline' }));
      answer('invite-decline', () => ({ status: 'declined' }));
    },
  });
  await button(page, 'Settings').click();
  // The sentence and the expiry are separate pieces of text that stand next to each other, so they
  // match here without a space between them.
  await page.getByText('You’re invited to join as an admin.Expires today').waitFor();
  await button(page, `Join ${orgName}`).click();
  await page.getByRole('alert').getByText('Couldn’t reach Ostrel.').waitFor();

  // Asks, backs out and asks again. None of these three clicks may send anything; the decline goes
  // out with the confirming click below. That “Decline” is there at all shows that the failed join
  // left the invitation in place.
  for (const name of ['Decline', 'Keep it', 'Decline']) await button(page, name).click();
  expect(main.calls('invite-decline')).toEqual([]);
  await button(page, 'Decline invitation').click();
  await page.getByText(`Invitation to ${orgName} declined.`).waitFor();
  expect(await button(page, 'Decline').count()).toBe(0);
});
