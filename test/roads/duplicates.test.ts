// SOPs that say the same are noticed, compared and settled, with a made model from a hub that is out of reach at first.

import path from 'node:path';
import { expect, test } from 'vitest';
import { EMBEDDING_MODEL } from '../../src/main/models/model-rows.ts';
import { sopsIn } from '../support/documents-room.ts';
import { rowFor, startLocalHub } from '../support/local-hub.ts';
import { button, dialogs, item } from '../support/locators.ts';
import { LONG } from '../support/patience.ts';
import { pngPicture, type StepDraft, writeSop } from '../support/sop-package.ts';
import { tinyEmbedder } from '../support/tiny-embedder.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';

/**
 * Drives the running program through the whole life of a duplicate, from failed check to settled
 * pair. Four SOPs are written while the hub has no model, then the model's files and a fifth SOP
 * appear, and the pairs found are settled one after the other. The SOP texts fix every number the
 * test reads, so a changed step changes the expected counts too.
 */
const VAT = ['Stop the line and close valve 4.', 'Drain all milk into tank 2.', 'Rinse twice with hot water.'];
const LABEL = ['Scan each pallet barcode.', 'Choose printer Zebra, press Print.', 'Stick one label per side.'];
const picture = pngPicture(640, 360);
const SOPS: Record<string, StepDraft[]> = {
  'Clean the vat': [...VAT, { instruction: 'Sign the log.', picture }],
  'Vat cleaning': [
    ...VAT.slice(0, 2),
    { instruction: 'Rinse once with cold water.', image_data: picture.toString('base64') },
  ],
  'Print pallet labels': LABEL,
  'Pallet labelling': [...LABEL, 'Wrap it.'],
  'Greet visitors': ['Hand out badges at reception.'],
};

test('pairs come once the model can be had; one is kept apart, the other merged', async () => {
  // Picture values are blanked by key, so the embedder is made from titles and steps without image
  // bytes.
  const files = tinyEmbedder([
    JSON.stringify(Object.entries(SOPS), (key, value) => (/^(pic|image)/.test(key) ? '' : value)),
  ]);
  // Starts empty and is filled after the first failure. The hub has to look files up in this very
  // object for that to work.
  const onHub: typeof files = {};
  const hub = await startLocalHub(onHub);
  const row = rowFor(EMBEDDING_MODEL, files, { title: 'model that finds duplicates' });
  const computer = await newComputer({
    entry: path.join(import.meta.dirname, 'with-made-model.ts'),
    env: { HF_ENDPOINT: hub.url, MADE_MODEL_ROW: JSON.stringify(row) },
  });
  const program = await startSignedIn(computer);
  const { page } = program;
  const write = (title: string) =>
    writeSop(path.join(computer.library, `${title}.ostrel`), { steps: SOPS[title], author: 'Ines Duarte' });
  // Leaves out the last key, so 'Greet visitors' must stay last in `SOPS`.
  for (const title of Object.keys(SOPS).slice(0, -1)) await write(title);
  await item(page, 'Pallet labelling').waitFor();

  await button(page, 'Duplicates').click();
  await page.getByText('4 SOPs aren’t checked yet. Ostrel couldn’t download the model that finds duplicates').waitFor();
  // `count()` doesn't wait, so this holds only after the message above is shown: unchecked SOPs
  // must not pass for SOPs without duplicates.
  expect(await page.getByText('No possible duplicates').count()).toBe(0);

  for (const [name, content] of Object.entries(files)) onHub[`${EMBEDDING_MODEL}/${name}`] = content;
  await button(page, 'Library').click();
  await write('Greet visitors');
  await button(page, 'Duplicates — 2 pairs pending review').waitFor(LONG);
  // Two pairs mark two SOPs each, which makes 4; 'Greet visitors' resembles none and stays
  // unmarked.
  expect(await page.getByLabel('Possible duplicate, open to review').count()).toBe(4);

  await item(page, 'Clean the vat').click();
  await page.getByText('1 possible duplicate found').waitFor();
  await button(page, 'Review →').click();
  // Steps 1 and 2 are equal, step 3 is hot against cold water, and 'Sign the log.' has no partner.
  await page.getByText('2 matching · 1 differ · 1 only in one').waitFor();
  await page.getByText('2 steps have the same words in both').waitFor();
  await page.locator('.dups-thumb img').waitFor();
  await button(page, 'Separate').click();

  // The label pair opens without a click: three shared steps, and 'Wrap it.' on one side.
  await page.getByText('3 matching · 0 differ · 1 only in one').waitFor();
  await button(page, 'Merge').click();
  await dialogs(page).getByRole('button', { name: 'Merge' }).click();
  await page.getByText('No possible duplicates to review. Ostrel checks every new and changed SOP.').waitFor();
  // Five were written and the merge turned two into one.
  expect(await sopsIn(computer.library)).toHaveLength(4);

  await page.getByRole('tab', { name: 'Activity' }).click();
  // Newest first, so the order is checked as well.
  await expect.poll(() => page.locator('.dups-event .chip').allTextContents()).toEqual(['Merged', 'Kept separate']);
  expect(program.faults).toEqual([]);
  expect(await program.quit()).toBe(0);
});
