// The exports that are under way. Each tells the window that asked for it how far it is, and that window can call it off.

import type { DeskWindow } from '../../desktop/desktop.ts';
import { EXPORT_KINDS, type ExportKind, type ExportProgress, type ExportResult } from '../../shared/export.ts';
import { isOneOf } from '../../shared/plain.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import { cancelledError } from '../kit/cancelled.ts';
import { orFailure } from '../shell/or-failure.ts';

export interface ExportJob {
  signal: AbortSignal;
  tell(progress: Omit<ExportProgress, 'kind'>): void;
}

export function createExportJobs(guardedHandle: GuardedHandle) {
  const running = new Set<{ page: number | undefined; kind: ExportKind; stop: AbortController }>();

  guardedHandle('export-cancel', ({ page }, kind) => {
    const asked = [...running].filter(
      (job) => job.page === page.id && isOneOf(EXPORT_KINDS, kind) && job.kind === kind,
    );
    for (const { stop } of asked) stop.abort(cancelledError());
    return { ok: asked.length > 0 };
  });

  /** `work` may fail by throwing. Whatever fails after a cancel does so because of it. */
  return async function runExport(
    owner: DeskWindow | null,
    kind: ExportKind,
    work: (job: ExportJob) => Promise<ExportResult>,
  ): Promise<ExportResult> {
    const stop = new AbortController();
    const entry = { page: owner?.page.id, kind, stop };
    const tell: ExportJob['tell'] = (progress) => {
      try {
        owner?.page.send('export-progress', { kind, ...progress });
      } catch {
        // The window has been closed. The file is made all the same.
      }
    };
    running.add(entry);
    try {
      const reply = await orFailure(() => work({ signal: stop.signal, tell }));
      return reply.ok || !stop.signal.aborted ? reply : { ok: false, canceled: true };
    } finally {
      running.delete(entry);
    }
  };
}
