// Exports the process on screen. The main process asks where to; the outcome is told in one toast.

import type { ExportResult } from '../../../shared/export.ts';
import { failure } from '../../../shared/reply.ts';
import type { SignoffChoice } from '../../../shared/requests/processes.ts';
import type { App } from '../app.ts';
import { whileExporting } from '../export.ts';

export async function exportSignoff(app: App, choice: SignoffChoice): Promise<ExportResult> {
  const { loaded } = app.stores.process.get();
  if (!loaded?.slug) return { ok: false, canceled: true };
  const request = { id: loaded.process.id, slug: loaded.slug, folderRel: loaded.folder, ...choice };
  const reply = await whileExporting(app, 'process', () =>
    app.bridge.processExportSignoff(request).catch(() => failure('Signoff sheet export failed')),
  );
  if (reply.ok) app.toast(`Signoff sheet exported to ${reply.path}`);
  else if (reply.error) app.toast(reply.error);
  return reply;
}
