// The main window with an SOP open in the editor.

import type { Locator } from 'playwright-core';
import { expect } from 'vitest';
import { fakeSop } from './sample-library.ts';
import { openWindow } from './window.ts';

export async function openEditor(facts: Parameters<typeof fakeSop>[2] = {}) {
  const file = fakeSop('vat', 'Clean the vat', { steps: ['Drain.', 'Rinse.'], ...facts });
  const { page, main } = await openWindow({ prepare: (fake) => fake.library.sops.push(file) });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const field = (name: string) => page.getByRole('textbox', { name, exact: true });
  await page.getByRole('option', { name: 'Clean the vat' }).click();
  await button('Edit').click();
  await field('Title').waitFor();
  return {
    ...{ page, main, file, button, field },
    step: (number: number) => page.getByRole('article', { name: `Step ${number}`, exact: true }),
    saved: () => page.getByText('Saved', { exact: true }).waitFor(),
    saves: () => main.calls('document-save').map(([request]) => request),
    expectFocusIn: (name: string) =>
      expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toBe(name),
  };
}

/** The field's text with a bar where the caret stands. */
export function textWithCaret(field: Locator): Promise<string> {
  return field.evaluate(({ value, selectionStart, selectionEnd }: HTMLTextAreaElement) => {
    return `${value.slice(0, selectionStart)}|${value.slice(selectionEnd)}`;
  });
}
