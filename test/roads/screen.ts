// The library and the editor as a person finds things on them, and the files behind them.

import { globSync, readdirSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { editorOn } from '../support/locators.ts';
import { readSop } from '../support/sop-package.ts';

export function screenOf(page: Page) {
  const { button, field, step, saved } = editorOn(page);
  const picture = (number: number) => step(number).getByRole('img', { name: `Step ${number}` });

  return {
    button,
    field,
    step,
    saved,
    says: (words: string | RegExp) => page.getByText(words).filter({ visible: true }).first().waitFor(),
    async pick(list: string, entry: string | RegExp) {
      await page.getByRole('combobox', { name: list, exact: true }).click();
      await page.getByRole('listbox', { name: list, exact: true }).getByRole('option', { name: entry }).click();
    },
    async edit(title: string) {
      await page.getByRole('option', { name: title }).click();
      await button('Edit').click();
      await field('Title').waitFor();
    },
    async startBlank(title: string) {
      await button('New SOP').first().click();
      await button('Start a blank SOP').click();
      await field('Title').waitFor();
      await page.keyboard.type(title);
    },
    async addPhoto(number: number, buffer: Buffer) {
      const zone = step(number).getByRole('button', { name: 'Add a photo to this step' });
      const [chooser] = await Promise.all([page.waitForEvent('filechooser'), zone.click()]);
      await chooser.setFiles({ name: 'shot.png', mimeType: 'image/png', buffer });
      await picture(number).waitFor();
    },
    /** Approves the one draft that is being edited, read or shown in Review. The library shows afterwards. */
    async approve() {
      await button('Done').or(button('Approve')).first().waitFor();
      if (await button('Done').isVisible()) await button('Done').click();
      await button('Approve').click();
      await page.getByRole('button', { name: 'Library', exact: true }).and(page.locator('[aria-current]')).waitFor();
    },
    async back() {
      await button('Back').click();
      await button('Back').waitFor({ state: 'detached' });
    },
    /** The colour of the step's picture, read as the page's own code reads it. It is loaded when it comes into sight. */
    async colourOf(number: number) {
      await step(number).scrollIntoViewIfNeeded();
      return picture(number).evaluate(async ({ src }: HTMLImageElement) => {
        const image = Object.assign(new Image(), { crossOrigin: 'anonymous', src });
        await image.decode();
        const canvas = new OffscreenCanvas(1, 1).getContext('2d');
        canvas?.drawImage(image, 0, 0);
        return [...(canvas?.getImageData(0, 0, 1, 1).data ?? [])].slice(0, 3);
      });
    },
  };
}

export const sopNamesIn = (folder: string): string[] => readdirSync(folder).filter((name) => name.endsWith('.ostrel'));

export const instructionsIn = async (file: string) =>
  (await readSop(file)).manifest.steps?.map((step) => step.instruction);

/** The instructions of every SOP in the folder, in an order that does not depend on file names. */
export async function everyTextIn(folder: string) {
  return (await Promise.all(sopNamesIn(folder).map((name) => instructionsIn(path.join(folder, name))))).sort();
}

/** The same for the SOPs that wait in the library's Review. */
export async function everyDraftIn(library: string) {
  const owners = globSync(path.join(library, '.ostrel_library', 'arrivals', '*'));
  return (await Promise.all(owners.map(everyTextIn))).flat().sort();
}
