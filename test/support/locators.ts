// Finds things in a page as a person does: by what they are and what they are called.

import type { Locator, Page } from 'playwright-core';

export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
export const textField = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true });
export const step = (page: Page, number: number) => page.getByRole('article', { name: `Step ${number}`, exact: true });

/** A card or row of the library. */
export const item = (page: Page, name: string) => page.getByRole('option', { name, exact: true });

/** Questions too, which the role "dialog" leaves out. */
export const dialogs = (page: Page) => page.getByRole('dialog').or(page.getByRole('alertdialog'));

export const waitForFocus = (control: Locator) => control.and(control.page().locator(':focus')).waitFor();

export async function press(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

/** The editor's controls on one page. */
export function editorOn(page: Page) {
  return {
    button: (name: string) => button(page, name),
    field: (name: string) => textField(page, name),
    step: (number: number) => step(page, number),
    saved: () => page.getByText('Saved', { exact: true }).waitFor(),
  };
}
