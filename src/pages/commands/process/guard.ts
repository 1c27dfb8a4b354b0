// A process is saved only when the user says so. Whatever would take its page away asks here first.

import { isReady } from '../../rules/gates.ts';
import { hasUnsavedProcess, type InlineQuestion } from '../../state/process.ts';
import { untilStore } from '../../state/store.ts';
import type { App } from '../app.ts';

export const LEAVE_QUESTION: InlineQuestion = {
  text: 'You have changes that are not saved. Leave without saving them?',
  no: 'Keep editing',
  yes: 'Leave without saving',
  danger: true,
};

const isCovered = ({ session, overlays }: App['stores']) => !isReady(session.get()) || overlays.get().overlay !== null;

/**
 * True when nothing would be lost, or the user gives it up. The question stands inside the page, unless a panel or a
 * gate covers that. A save ends first.
 */
export async function mayLeaveProcess(app: App): Promise<boolean> {
  const { process } = app.stores;
  if (process.get().saving) await untilStore(process, ({ saving }) => !saving);
  if (isCovered(app.stores)) return mayAbandonProcess(app);
  return !hasUnsavedProcess(process.get()) || process.ask(LEAVE_QUESTION);
}

/**
 * The same for quitting, restarting and the like, in a dialog. The edit stays until the page is really left, for the
 * user may yet back out.
 */
export async function mayAbandonProcess(app: App): Promise<boolean> {
  const { process } = app.stores;
  await untilStore(process, ({ saving }) => !saving);
  if (!hasUnsavedProcess(process.get())) return true;
  process.closeQuestion();
  const { text: description, no: cancelLabel, yes: confirmLabel, danger } = LEAVE_QUESTION;
  const title = 'This process isn’t saved yet';
  const answer = await app.ask({ title, description, cancelLabel, confirmLabel, danger, first: true });
  return answer === 'confirm';
}
