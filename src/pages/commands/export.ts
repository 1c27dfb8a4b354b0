// Exporting an SOP, and showing it in a window of its own. The main process asks where to save; the page only reports.

import type { ExportKind, ExportResult } from '../../shared/export.ts';
import { getLanguage } from '../../shared/languages.ts';
import type { DocumentView } from '../../shared/sop-view.ts';
import { type ExportChoices, FORMAT_WORDS } from '../rules/export-choices.ts';
import { type ExportNews, exportNewsOf, GETTING_READY, preparing } from '../rules/export-news.ts';
import { navTop } from '../rules/nav-stack.ts';
import type { ExportTarget } from '../state/overlays.ts';
import { untilStore } from '../state/store.ts';
import type { App } from './app.ts';
import { settleOpenSop } from './leave.ts';

const POPOUT_FAILED_TEXT =
  'This SOP could not open in its own window. Try again, or restart Ostrel if it keeps happening.';
const SLOW_TEXT = 'The window opens as soon as this version’s change text is written.';
const SLOW_TEXT_MS = 600;
/** Then the version gets its plain text, and a model that still writes is not heard. */
const TEXT_PATIENCE_MS = 15_000;
/** A path, or the reason for a failure, takes a while to read. */
const RESULT_TOAST_MS = 6000;

/** Opens the dialog. `versionId` names an earlier version that is being viewed. */
export function requestExport(app: App, id: string, versionId: string | null, language: string | undefined): void {
  app.stores.overlays.openExport({ id, versionId, language: getLanguage(language).code });
}

export function requestExportOfOpenSop(app: App): void {
  const { activeId, activeDoc } = app.stores.openSop.get();
  if (activeId !== null) requestExport(app, activeId, null, activeDoc?.authoring_language);
}

function askForExport(
  { bridge }: App,
  { id: slug, versionId }: ExportTarget,
  choices: ExportChoices,
): Promise<ExportResult> {
  const { exportFormat, exportLang: lang, exportTemplate: template, exportHints: hints } = choices;
  const { exportChangelog: includeChangelog, exportOpenFolder: openFolder } = choices;
  const request = { slug, lang, hints, includeChangelog, version_id: versionId, openFolder };
  switch (exportFormat) {
    case 'html':
      return bridge.documentExportHtml(slug, lang, template, hints, includeChangelog, versionId, openFolder);
    case 'pdf':
      return bridge.exportPdf({ ...request, template });
    case 'docx':
      return bridge.exportDocx({ ...request, template });
    case 'md':
      return bridge.exportMarkdown(request);
  }
}

/**
 * An export reads the file, so the SOP in the editor is made whole first, whatever its status says: a blur may still
 * be waiting to be written. Null when that failed.
 */
async function settled(app: App, target: ExportTarget): Promise<ExportTarget | null> {
  const { openSop } = app.stores;
  const { activeId, openNo } = openSop.get();
  if (target.versionId !== null || activeId !== target.id) return target;

  // A save that meets a colleague's moves the edit to a copy.
  let { id } = target;
  const stopFollowing = openSop.subscribe(() => {
    const now = openSop.get();
    if (now.openNo === openNo && now.activeId) id = now.activeId;
  });
  try {
    // Done, pressed a moment ago, may still be writing. It closes the editor, and then all is in the file.
    await untilStore(openSop, ({ settling }) => settling === 0);
    const isWhole = openSop.get().openNo === openNo ? await settleOpenSop(app) : !app.saver.leavesBlurs();
    return isWhole ? { ...target, id } : null;
  } finally {
    stopFollowing();
  }
}

/**
 * A new version gets its change text when somebody has edited it and leaves it. On paper that would be too late, so one
 * that was edited here gets it now, and stays a draft. Answers whether it is new.
 */
async function tellChanges(
  { bridge, clock, stores }: App,
  { id, versionId }: Omit<ExportTarget, 'language'>,
): Promise<boolean> {
  const top = navTop(stores.reader.get().nav);
  if (versionId !== null || top?.id !== id || !top.promoted || top.held) return false;
  const late = Promise.withResolvers<Awaited<ReturnType<typeof bridge.documentFinalizeVersion>>>();
  const stopWaiting = clock.after(TEXT_PATIENCE_MS, () =>
    late.resolve(bridge.documentFinalizeVersion(id, false, true)),
  );
  const reply = await Promise.race([bridge.documentFinalizeVersion(id, true, true), late.promise])
    .catch(() => null)
    .finally(stopWaiting);
  if (!reply?.ok || !reply.changelog) return false;
  if (top.mode === 'read') stores.reader.reload();
  return true;
}

const newsOf = (app: App, kind: ExportKind) => app.stores.overlays.get().exporting[kind];

/** While `work` runs, its dialog shows how far it is. */
export async function whileExporting<Result>(app: App, kind: ExportKind, work: () => Promise<Result>): Promise<Result> {
  const { overlays } = app.stores;
  overlays.setExporting(kind, GETTING_READY);
  const show = (news: ExportNews) => newsOf(app, kind)?.isEnding || overlays.setExporting(kind, news);
  const stopListening = [
    app.bridge.onExportProgress(({ kind: told, ...progress }) => told === kind && show(exportNewsOf(progress))),
    app.bridge.onImagePrepProgress(({ done, total }) => show(preparing(done, total))),
  ];
  return work().finally(() => {
    for (const stop of stopListening) stop();
    overlays.setExporting(kind);
  });
}

/** Whatever stood at the chosen place stays. An export that is already written still ends as one. */
export async function cancelExport(app: App, kind: ExportKind): Promise<void> {
  const news = newsOf(app, kind);
  if (news) app.stores.overlays.setExporting(kind, { ...news, isEnding: true });
  await app.bridge.exportCancel(kind).catch(() => {});
}

/** The dialog stays until the end, unless it is closed; Export then opens it again. */
export async function exportSop(app: App, asked: ExportTarget, choices: ExportChoices): Promise<void> {
  const { overlays } = app.stores;
  const refusal = await whileExporting(app, 'sop', () => exportSettled(app, asked, choices));
  if (refusal && overlays.get().overlay === 'export') return overlays.openExport({ ...asked, refusal });
  if (refusal) app.toast(refusal, RESULT_TOAST_MS);
  overlays.close('export');
}

/** Why nothing was exported, unless the user knows. */
async function exportSettled(app: App, asked: ExportTarget, choices: ExportChoices): Promise<string | null> {
  try {
    const target = await settled(app, asked);
    if (target) await tellChanges(app, target);
    if (!target || newsOf(app, 'sop')?.isEnding) return null;
    const reply = await askForExport(app, target, choices);
    if (reply.ok) app.toast(`Exported to ${reply.path}`, RESULT_TOAST_MS);
    else if (!reply.canceled) return reply.error || `${FORMAT_WORDS[choices.exportFormat]} export failed`;
    return null;
  } catch (error) {
    console.error('Export failed:', error);
    return 'Export failed';
  }
}

export async function openPopout(
  app: App,
  id: string,
  doc: DocumentView,
  versionId: string | null,
  isDark: boolean,
): Promise<void> {
  const stopTelling = app.clock.after(SLOW_TEXT_MS, () => app.toast(SLOW_TEXT));
  const isTold = await tellChanges(app, { id, versionId }).finally(stopTelling);
  const loaded = isTold ? await app.bridge.documentLoad(id).catch(() => null) : null;
  const shown = loaded?.ok ? loaded : doc;
  const reply = await app.bridge.popoutOpen(id, shown, versionId, isDark ? 'dark' : 'light').catch(() => null);
  if (reply?.ok) return;
  console.warn('[popout] could not open:', reply?.error ?? 'no answer');
  app.toast(POPOUT_FAILED_TEXT, RESULT_TOAST_MS);
}
