// Exports the process on screen. The main process asks where to; the outcome is told in one toast.

import type { ExportResult } from '../../../shared/export.ts';
import type { SignoffChoice } from '../../../shared/requests/processes.ts';
import type { App } from '../app.ts';
import { whileExporting, withAllPictures } from '../export.ts';

/** Whether a file was written. */
export async function exportSignoff(app: App, choice: SignoffChoice): Promise<boolean> {
  const { loaded } = app.stores.process.get();
  if (!loaded?.slug) return false;
  const request = { id: loaded.process.id, slug: loaded.slug, folderRel: loaded.folder, ...choice };
  const members = loaded.steps.flatMap((step) => ('doc' in step && step.doc ? [step.doc.id] : []));

  async function write(): Promise<ExportResult | null> {
    const isWanted = choice.mode !== 'package' || (await withAllPictures(app, 'process', members));
    return isWanted ? app.bridge.processExportSignoff(request).catch(() => null) : { ok: false, canceled: true };
  }
  const reply = await whileExporting(app, 'process', write);
  if (reply?.ok) app.toast(`Signoff sheet exported to ${reply.path}`);
  else if (!reply?.canceled) app.toast(reply?.error || 'Signoff sheet export failed');
  return reply?.ok === true;
}
