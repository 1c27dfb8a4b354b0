// The room where SOPs leave the program as files. The four formats are one flow with four writers.

import type { Desktop, DeskWindow } from '../../desktop/desktop.ts';
import { type ExportFormat, type ExportResult, type ExportTemplate, templateOf } from '../../shared/export.ts';
import { langTag } from '../../shared/languages.ts';
import { fieldsOf } from '../../shared/plain.ts';
import type { Preferences } from '../../shared/preferences.ts';
import { failure } from '../../shared/reply.ts';
import type { ExportRequest } from '../../shared/requests/export.ts';
import { INVALID_ID } from '../documents/sentences.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import { unlessCancelled } from '../kit/cancelled.ts';
import { diskFiles, type Files } from '../kit/files.ts';
import { isValidSlug } from '../kit/safe-names.ts';
import { readBranding } from './branding.ts';
import { createExportJobs, type ExportJob } from './export-jobs.ts';
import type { ExportSop } from './export-sop.ts';
import { createExportSources, type SourceDeps } from './export-source.ts';
import { buildSopMarkdown } from './markdown/sop-markdown.ts';
import { createSopPreparer, languagesOf, type PrepareDeps } from './prepare-sop.ts';
import { createPrinter } from './print-pdf.ts';
import { createExportSaver, type FileContent } from './save-export.ts';
import { createWorkshop, type Workshop } from './workshop/workshop.ts';

/**
 * `files` and `workshop` are left out of the inherited types because the parts need them, while a
 * caller may omit them. `createExports` fills them in.
 */
export interface ExportDeps extends Omit<SourceDeps & PrepareDeps, 'files' | 'workshop'> {
  guardedHandle: GuardedHandle;
  desktop: Pick<Desktop, 'helpers' | 'life' | 'profiles' | 'prompts' | 'system' | 'windows'>;
  preferences(): Preferences;
  readCleanImage(file: string): Promise<Uint8Array>;
  files?: Files;
  workshop?: Workshop;
}

const CHANNELS = [
  ['document-export-html', 'html'],
  ['export-pdf', 'pdf'],
  ['export-docx', 'docx'],
  ['export-markdown', 'md'],
] as const;

export type Exports = ReturnType<typeof createExports>;

export function createExports(given: ExportDeps) {
  const { files = diskFiles, workshop = createWorkshop(given.desktop.helpers) } = given;
  // The order matters: `files` and `workshop` come after `given`, so that the defaults win over an
  // undefined value in it.
  const deps = { ...given, files, workshop };
  const withExportSource = createExportSources(deps);
  const prepareSop = createSopPreparer(deps);
  const printPdf = createPrinter(deps.desktop);
  const saveExport = createExportSaver(deps);
  const runExport = createExportJobs(deps.guardedHandle);
  // A function and not a value, so that each export takes the preferences as they are at that
  // time.
  const branding = () => readBranding(deps.preferences(), deps.readCleanImage);

  async function contentOf(
    sop: ExportSop,
    format: ExportFormat,
    template: ExportTemplate,
    { signal, tell }: ExportJob,
  ): Promise<FileContent> {
    tell({ stage: 'writing' });
    // Markdown links to its pictures, so its text needs the name of their folder. That is settled
    // only on saving, hence a function that the saver calls with it.
    if (format === 'md') return (imagesFolder) => buildSopMarkdown(sop, { imagesFolder });
    // A PDF begins as the same HTML page that 'html' saves, and is printed from it below.
    const writing = workshop.run(format === 'docx' ? 'sopWord' : 'sopHtml', sop, await branding(), template);
    const file = await unlessCancelled(signal, writing);
    return format === 'pdf' ? printPdf(file, signal) : file;
  }

  // Checks the slug before a job begins, then nests the steps: the job gives the signal, the
  // source gives the folder, and saving happens inside both. The unpacked pictures therefore last
  // until the file is written.
  async function exportSop(format: ExportFormat, request: unknown, owner: DeskWindow | null): Promise<ExportResult> {
    const { slug, version_id, lang, template, hints, includeChangelog, openFolder } = fieldsOf<ExportRequest>(request);
    if (!isValidSlug(slug)) return failure(INVALID_ID);
    // Only a literal false turns these off; a request that leaves them out gets both.
    const choices = { lang, hints: hints !== false, includeChangelog: includeChangelog !== false };
    return runExport(owner, 'sop', (job) =>
      withExportSource(slug, version_id, job.signal, (source) => {
        const { translatedFrom } = languagesOf(source.doc, lang);
        // An export to German turns 'guide' into 'guide_DE'. Without a translation the stem stays
        // as it is, even if a language was asked for.
        const stem = translatedFrom === null ? source.nameStem : `${source.nameStem}_${langTag(lang)}`;
        // The content is passed as a function, so that a dismissed dialog costs no translation and
        // no rendering.
        return saveExport({ owner, stem, format, openFolder: Boolean(openFolder) }, job.signal, async () =>
          contentOf(await prepareSop(source, job, choices), format, templateOf(template), job),
        );
      }),
    );
  }

  for (const [channel, format] of CHANNELS) {
    // The window is looked up from the page that asked, so the dialog and the job belong to the
    // sender and not to whatever the request claims.
    deps.guardedHandle(channel, ({ page }, request) => exportSop(format, request, deps.desktop.windows.ofPage(page)));
  }

  return { exportSop, runExport, withExportSource, prepareSop, branding, workshop, printPdf, saveExport };
}
