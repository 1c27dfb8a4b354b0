// How the answer to loading an SOP is told to the user, the same in the reader and before editing.

import type { LoadFailure, LoadReply } from '../../shared/requests/documents.ts';

export const UPDATING_NOTE = 'Updating from cloud — showing the last version you had. It will refresh on its own.';

export function isStillSyncingFailure(answer: LoadReply): boolean {
  return !answer.ok && !answer.cancelled && answer.syncing === true;
}

export function syncingOpenMessage({ error }: Partial<Pick<LoadFailure, 'error'>>): string {
  return error?.trim() || 'This guide is still downloading. It’ll open as soon as it lands.';
}

export function openFailureMessage({ error }: Partial<Pick<LoadFailure, 'error'>>): string {
  return error?.trim() || 'Could not open this SOP.';
}
