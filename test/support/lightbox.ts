// The lightbox and the picture editor as a hand uses them: real presses at places of the picture.

import type { Locator, Page } from 'playwright-core';
import { button } from './locators.ts';

/** In percent of the picture. */
export type Place = [x: number, y: number];

export async function boxOf(element: Locator) {
  const box = await element.boundingBox();
  if (!box) throw new Error('It is not on screen.');
  return box;
}

export function lightboxOn(page: Page) {
  const dialog = page.locator('dialog.lightbox');
  const picture = dialog.locator('img');
  const control = (name: string) => dialog.getByRole('button', { name, exact: true });

  /** By where the browser has really put the picture. */
  async function onScreen([x, y]: Place): Promise<[number, number]> {
    const box = await boxOf(picture);
    return [box.x + (box.width * x) / 100, box.y + (box.height * y) / 100];
  }

  async function drag(from: Place, to: Place) {
    const [start, end] = [await onScreen(from), await onScreen(to)];
    await page.mouse.move(...start);
    await page.mouse.down();
    await page.mouse.move(...end, { steps: 2 });
    await page.mouse.up();
  }

  async function shows(step: number) {
    await dialog
      .getByRole('img', { name: new RegExp(`step ${step}$`, 'i') })
      .evaluate((image: HTMLImageElement) => image.decode());
  }

  return {
    dialog,
    picture,
    control,
    onScreen,
    drag,
    shows,
    frame: dialog.locator('.lightbox-frame'),
    zoom: () => dialog.locator('[aria-live]').innerText(),
    closed: () => dialog.waitFor({ state: 'detached' }),
    async open(step: number) {
      await button(page, `View step ${step} full size`).click();
      await shows(step);
    },
    async draw(tool: string, from: Place, to: Place) {
      await control(tool).click();
      await drag(from, to);
    },
    /** The label is still being typed afterwards. */
    async startLabel(at: Place, text: string) {
      await control('Text').click();
      await page.mouse.click(...(await onScreen(at)));
      await page.keyboard.type(text);
    },
    async rotate() {
      await control('Rotate').click();
      // It can be pressed again when the turn is over.
      await control('Rotate').click({ trial: true });
    },
  };
}
