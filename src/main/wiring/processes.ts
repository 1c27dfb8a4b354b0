// Processes: their requests, which stand on the listing and on the documents' locks and downloads, and their export.

import type { Exports } from '../export/export.ts';
import { createProcessExport } from '../export/process/process-export.ts';
import { createProcessRequests } from '../process-requests/process-requests.ts';
import type { Core } from './core.ts';

export function wireProcesses(core: Core, exports: Exports) {
  const { guardedHandle, desktop, library, documents, packages, storage, root, trash, send, run } = core;
  const processes = createProcessRequests({
    guardedHandle,
    library,
    documents,
    packages,
    root,
    trash,
    send,
    review: core.review.forProcesses,
    isDefaultRoot: () => storage.resolution().isDefault,
    log: run.submitLog,
  });
  createProcessExport({
    guardedHandle,
    desktop,
    exports,
    library,
    documents,
    root,
    findProcess: processes.findProcess,
  });
  return processes;
}
