// The program's native questions and folder choosers, answered as a person would.

import { mkdirSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, vi } from 'vitest';
import type { Program } from './program.ts';

/** A dialog's window may be gone before the click that closes it has been confirmed. */
const closing = (click: Promise<unknown>) => click.catch(() => {});

export async function answerDialog({ page }: Program, button: string, fill?: (dialog: Page) => Promise<unknown>) {
  const isDialog = (other: Page) => other.url().startsWith('http://dialog.desktop.localhost/');
  const dialog = await vi.waitUntil(() => page.context().pages().find(isDialog));
  const press = dialog.getByRole('button', { name: button, exact: true });
  await press.waitFor();
  await fill?.(dialog);
  await closing(press.click());
  await vi.waitUntil(() => dialog.isClosed());
}

export const chooseFolder = (program: Program, folder: string) =>
  answerDialog(program, 'Choose', async (dialog) => {
    await expect.poll(() => dialog.getByLabel('Path').inputValue()).not.toBe('');
    await dialog.getByLabel('Path').fill(folder);
  });

export async function changeLocation(program: Program, folder: string, answer: string) {
  mkdirSync(folder, { recursive: true });
  await program.page.getByRole('button', { name: /^(Move|Locate)$/ }).click();
  await chooseFolder(program, folder);
  await answerDialog(program, answer);
}
