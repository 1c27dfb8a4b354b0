/*
 * Follows a video import through the window by emitting the progress events that the main process
 * would send. User actions are checked by the requests the fake recorded, and incoming events by
 * what the page then shows. The page takes its state from these events, so a test can jump to a
 * later stage without a real video. The flows cover a choice between procedures, the live screen,
 * and a paused import that is retried or put away.
 */
import { expect, test } from 'vitest';
import { failed, GO, importAt, importEnded, OFFERS } from '../support/pages/sample-import.ts';
import { openWindow } from './window.ts';

/**
 * If this were inserted as HTML it would become an image element. Counting it as visible text
 * shows that it was not parsed.
 */
const MARKUP = '<img src=x onerror=alert(1)>';

test('from the Video button to a choice: the page sends what the user decides, and shows what comes back as text', async () => {
  const { page, main } = await openWindow();
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  main.answer('video-import-start', () => {
    // The progress event leaves before the reply with the id, so the page must cope with this
    // order. A null go means that the user has not decided yet.
    main.emit('video-import-progress', importAt('picture', { go: null }));
    return { ok: true, id: 'v1' };
  });
  await button('New Video').click();
  await page.getByRole('dialog', { name: 'New Video' }).waitFor();
  await page.keyboard.press('Enter');

  // The switch starts on, so this click turns cropping off and the request says keepFaces: true.
  await page.getByRole('switch', { name: 'Crop out meeting faces' }).click();
  await page.getByLabel('What should we pull from this?').fill(' a holiday ');
  // Going to the library and back must lose neither the switch nor the hint. The hint is sent
  // without its outer spaces.
  await button('Keep working in Library').click();
  await button('Open').click();
  await page.keyboard.press('Control+Enter');
  await expect
    .poll(() => main.calls('video-import-go'))
    .toMatchObject([[{ hint: 'a holiday', privacy: 'off', keepFaces: true }]]);

  const procedures = OFFERS.map((offer) => ({ ...offer, title: `${offer.title} ${MARKUP}` }));
  const choose = { reason: 'no-match', hint: 'a holiday', procedures } as const;
  main.emit('video-import-live', { kind: 'heard', from: 0, to: 30, lines: [{ t: 4, text: MARKUP }] });
  main.emit(
    'video-import-progress',
    importAt('procedure', { go: { ...GO, hint: 'a holiday' }, awaiting: 'choose', choose }),
  );
  // The heard line is one of the three, and the titles of the offers make up the rest.
  await expect.poll(() => page.getByText(MARKUP).count()).toBe(3);
  // uncheck leaves an unticked box as it is, so the loop works whichever offers were ticked
  // beforehand. With none left, there is nothing to write. The index sent later counts from zero,
  // so [1] is the second offer.
  for (const box of await page.getByRole('checkbox').all()) await box.uncheck();
  expect(await button('Write these').isDisabled()).toBe(true);
  await page.getByRole('checkbox', { name: 'Export a report' }).check();
  await button('Write these').click();
  await expect.poll(() => main.calls('video-import-choose')).toEqual([[{ indices: [1] }]]);

  main.emit('video-import-progress', importEnded({ state: 'cancelled' }, 0));
  // A trial click makes the usual checks without clicking, so it fails if something still covers
  // the button.
  await button('New SOP').click({ trial: true });
});

test('after a check the live screen shows what was sent, and no longer the recording', async () => {
  const { page, main } = await openWindow();
  const go = { ...GO, privacy: 'manual' } as const;
  main.emit('video-import-progress', importAt('generate', { go }));
  await page.getByRole('button', { name: 'Watch' }).click();
  const recording = page.getByRole('img', { name: 'The recording, read on this computer' });
  await recording.waitFor();
  // Once a frame arrives that was really sent, it replaces the view of the recording.
  main.emit('video-import-live', { kind: 'frame', t: 20, thumb: 'AAAA' });
  await page.getByText('Sent as you checked it').waitFor();
  expect(await recording.count()).toBe(0);
});

test('a window that opens on a paused import shows it, says why, and can put it away', async () => {
  const job = importEnded(failed(true), 0);
  const { page, main } = await openWindow({
    // The status is answered before the window opens, because this import reaches the page through
    // that request and not through an event.
    prepare: (main) => main.answer('video-import-status', () => ({ ok: true, job })),
  });
  main.answer('video-import-retry', () => ({ ok: false, error: 'This import belongs to another library.' }));
  main.answer('video-import-retry-dismiss', () => {
    main.emit('video-import-progress', { ...job, canRetry: false });
    return { ok: true };
  });
  const dock = page.getByRole('complementary', { name: 'Video import' });
  // The refused retry has to show its own error while the reason for the original failure stays
  // readable.
  await dock.getByRole('button', { name: 'Try again' }).click();
  await page.getByText('This import belongs to another library.').first().waitFor();
  await page.getByRole('alert').getByText('The service is away').waitFor();

  await page.getByRole('button', { name: 'Put away' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Put away' }).click();
  await page.getByRole('button', { name: 'New SOP' }).click({ trial: true });
  expect(await dock.count()).toBe(0);

  // Putting away holds for one job. The same state under another id brings the dock back, and an
  // idle state removes it.
  main.emit('video-import-progress', { ...job, id: 'another' });
  await dock.waitFor();
  main.emit('video-import-progress', { state: 'idle', elapsedMs: 0 });
  await dock.waitFor({ state: 'detached' });
});
