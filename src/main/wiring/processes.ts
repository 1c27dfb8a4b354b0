// Processes: their requests, which stand on the listing and on the documents' locks and downloads.

import { createProcessRequests } from '../process-requests/process-requests.ts';
import type { Core } from './core.ts';

export function wireProcesses({ guardedHandle, library, documents, packages, storage, root, trash, send, run }: Core) {
  return createProcessRequests({
    ...{ guardedHandle, library, documents, packages, root, trash, send },
    isDefaultRoot: () => storage.resolution().isDefault,
    log: run.submitLog,
  });
}
