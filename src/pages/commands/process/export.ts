// Exports the process on screen. The main process asks where to; the outcome is told in one toast.

import type { SignoffChoice } from '../../../shared/requests/processes.ts';
import type { App } from '../app.ts';
import { whileExporting } from '../export.ts';

/** Whether a file was written. */
export async function exportSignoff(app: App, choice: SignoffChoice): Promise<boolean> {
  const { loaded } = app.stores.process.get();
  if (!loaded?.slug) return false;
  const request = { id: loaded.process.id, slug: loaded.slug, folderRel: loaded.folder, ...choice };
  const reply = await whileExporting(app, 'process', () => app.bridge.processExportSignoff(request).catch(() => null));
  if (reply?.ok) app.toast(`Signoff sheet exported to ${reply.path}`);
  else if (!reply?.canceled) app.toast(reply?.error || 'Signoff sheet export failed');
  return reply?.ok === true;
}
