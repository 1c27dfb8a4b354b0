// The main window with an SOP open in the editor.

import type { Locator } from 'playwright-core';
import { expect } from 'vitest';
import { editorOn } from '../support/locators.ts';
import { fakeSop } from '../support/pages/sample-library.ts';
import { openWindow } from './window.ts';

/**
 * Puts an SOP with two steps, or with what `facts` sets instead, into the fake library before the
 * window opens, then picks it and presses Edit. It returns once the title field is there. The
 * returned `file` is the very object given to the library, so tests read what was saved in
 * `file.doc`.
 */
export async function openEditor(facts: Parameters<typeof fakeSop>[2] = {}) {
  const file = fakeSop('vat', 'Clean the vat', { steps: ['Drain.', 'Rinse.'], ...facts });
  const { page, main } = await openWindow({ prepare: (fake) => fake.library.sops.push(file) });
  const editor = editorOn(page);
  await page.getByRole('option', { name: 'Clean the vat' }).click();
  await editor.button('Edit').click();
  await editor.field('Title').waitFor();
  return {
    page,
    main,
    file,
    ...editor,
    saves: () => main.calls('document-save').map(([request]) => request),
    expectFocusIn: (name: string) =>
      expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toBe(name),
  };
}

/** The field's text with a bar where the caret stands. */
export function textWithCaret(field: Locator): Promise<string> {
  // Text that is selected falls out of the result, since the part before the selection and the
  // part after it are joined.
  return field.evaluate(({ value, selectionStart, selectionEnd }: HTMLTextAreaElement) => {
    return `${value.slice(0, selectionStart)}|${value.slice(selectionEnd)}`;
  });
}

/** Drops files from the disk near the element's upper left corner. */
export async function drop(zone: Locator, files: string[]) {
  // An element without a box counts as lying at 0, 0, and the files then fall at 20, 20.
  const { x = 0, y = 0 } = (await zone.boundingBox()) ?? {};
  const input = await zone.page().context().newCDPSession(zone.page());
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await input.send('Input.dispatchDragEvent', {
      type,
      x: x + 20,
      y: y + 20,
      data: { items: [], files, dragOperationsMask: 1 },
    });
  }
}
