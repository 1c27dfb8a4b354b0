// What the accounts need of the rooms after them: the way to another library's folder, and when not to interrupt.

import type { CaptureWing } from './capture.ts';
import type { Core } from './core.ts';
import type { Location } from './location.ts';

export function wireOrganisations(core: Core, location: Location, { capture }: CaptureWing): void {
  const { accounts, gate, desktop, folders, shell } = core;
  accounts.busyWhile(shell.hasUnsavedWork);
  accounts.busyWhile(capture.isSessionActive);
  accounts.answerLibraryRequests({
    ...location,
    guardedHandle: gate.guardedHandle,
    documentsDir: folders.documents,
    prompts: desktop.prompts,
    mainWindow: shell.mainWindow,
  });
}
