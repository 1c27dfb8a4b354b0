// Exports a process: its sign-off sheet alone, or the package, which is the export of an SOP several times over.

import type { Desktop, DeskWindow } from '../../../desktop/desktop.ts';
import { type ExportFormat, type ExportResult, FORMATS } from '../../../shared/export.ts';
import { getLanguage } from '../../../shared/languages.ts';
import type { ListingRow } from '../../../shared/listing.ts';
import { fieldsOf, isOneOf, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { SignoffRequest } from '../../../shared/requests/processes.ts';
import type { Documents } from '../../documents/documents.ts';
import type { GuardedHandle } from '../../gate/handle.ts';
import { stopIfCancelled, unlessCancelled } from '../../kit/cancelled.ts';
import { DISK_FULL_CODES } from '../../kit/disk-sentences.ts';
import type { Library } from '../../library/library.ts';
import { deriveStem } from '../../packages/ids.ts';
import { packageOfRow } from '../../process-requests/member-downloads.ts';
import type { ProcessRequestsRoom } from '../../process-requests/process-requests.ts';
import { type ResolvedStep, resolveProcessSteps } from '../../processes/resolve-steps.ts';
import { orFailure } from '../../shell/or-failure.ts';
import type { Exports } from '../export.ts';
import type { ExportJob } from '../export-jobs.ts';
import type { ExportSop } from '../export-sop.ts';
import type { FileContent } from '../save-export.ts';
import { processMarkdown } from './process-markdown.ts';
import {
  type AbsenceReason,
  buildSignoffModel,
  type PackageMember,
  type SignoffModel,
  sheetText,
  signoffRow,
} from './signoff-model.ts';

/**
 * `exportSop` is left out because a package is put together from the smaller steps of an SOP
 * export, not from finished exports.
 */
export interface ProcessExportDeps {
  guardedHandle: GuardedHandle;
  desktop: Pick<Desktop, 'windows'>;
  exports: Omit<Exports, 'exportSop'>;
  findProcess: ProcessRequestsRoom['findProcess'];
  library: Pick<Library, 'getLibrary'>;
  documents: Pick<Documents, 'hydratePathIfPlaceholder'>;
  /**
   * Asked again for each download, not kept from the start.
   */
  root(): string;
}

/**
 * What `exportProcess` hands to `write`. `steps` is either empty or the very list that
 * `sheet.rows` was made from, in the same order: `loadMembers` matches the two by index.
 */
interface Order {
  sheet: SignoffModel;
  /** Those that follow the sheet. */
  steps: ResolvedStep[];
  format: ExportFormat;
  /** Without one, each SOP stays in its own. */
  lang: unknown;
  job: ExportJob;
}

export function createProcessExport(deps: ProcessExportDeps) {
  const { runExport, withExportSource, prepareSop, workshop, printPdf, saveExport } = deps.exports;

  /** Throws when the translation fails or the disk is full: neither says that the SOP has been withdrawn. */
  async function loadSop(row: ListingRow, lang: unknown, job: ExportJob): Promise<ExportSop | AbsenceReason> {
    // The package may be only a placeholder for a file in the cloud, so its content has to be here
    // before it is read.
    const download = await deps.documents.hydratePathIfPlaceholder(packageOfRow(deps.root(), row), {
      signal: job.signal,
    });
    // Comes before the look at `ok`: a download that was called off must end the export, not count
    // as one that is still syncing.
    stopIfCancelled(job.signal);
    if (!download.ok) return 'syncing';
    const loaded = await withExportSource(row.id, null, job.signal, (source) => prepareSop(source, job, { lang }));
    stopIfCancelled(job.signal);
    // Only a failure carries `ok`; a prepared SOP does not.
    if (!('ok' in loaded)) return loaded;
    // A full disk would hit the next SOP too, so it ends the export. Any other failure costs only
    // this member, which becomes a note.
    if (isOneOf(DISK_FULL_CODES, loaded.code)) throw new Error(loaded.error);
    return 'missing';
  }

  /** One at a time. `finish` turns an SOP into what the writer takes, before the next is loaded. */
  async function loadMembers<Sop>({ sheet, steps, lang, job }: Order, finish: (sop: ExportSop) => Promise<Sop>) {
    const members: PackageMember<Sop>[] = [];
    // A copy, because rows are replaced below and the sheet in `order` should stay as it was.
    const rows = [...sheet.rows];
    const of = steps.length;
    for (const [index, step] of steps.entries()) {
      const row = signoffRow(step, index + 1);
      const { num, title, body } = row;
      // Text steps and those of an unknown type have no `doc`. Both become text members; the
      // latter carry the sentence about a newer version as their body.
      if (!('doc' in step)) {
        members.push({ kind: 'text', num, title, body });
        continue;
      }
      // Adds the place in the process to every message. `of` counts text steps too, so the SOP in
      // the third of four steps reports 3 of 4.
      const tell: ExportJob['tell'] = (progress) => job.tell({ ...progress, member: { at: index + 1, of } });
      // When the state is not "ok", it is itself the reason for the absence. From here on a string
      // means a reason and an object means an SOP.
      const sop = step.state === 'ok' ? await loadSop(step.doc, lang, { ...job, tell }) : step.state;
      if (typeof sop === 'string') {
        members.push({ kind: 'note', num, title, reason: sop });
        continue;
      }
      // People sign for the version that follows, and a new one may have come since the sheet was drawn up.
      rows[index] = { ...row, version: sheetText(sop.version) };
      members.push({ kind: 'sop', num, sop: await finish(sop) });
    }
    return { members, sheet: { ...sheet, rows } };
  }

  // The content is bytes, except for Markdown, where it is a function that gets the folder for the
  // images from whoever saves it.
  async function write(order: Order): Promise<{ content: FileContent; members: { kind: string }[] }> {
    const { format, job } = order;
    const { signal, tell } = job;
    const branding = await deps.exports.branding();
    const around = { branding, lang: getLanguage(order.lang).code };
    if (format === 'pdf') {
      // Each SOP is laid out as a web page and printed on its own. `processPdf` then receives
      // finished PDF pages as members.
      const print = async (sop: ExportSop) => {
        const page = await unlessCancelled(signal, workshop.run('sopHtml', sop, branding, 'standard'));
        return printPdf(page, signal);
      };
      const loaded = await loadMembers(order, print);
      tell({ stage: 'writing' });
      const writing = workshop.run('processPdf', { ...around, ...loaded });
      // The workshop is not given the signal, so `unlessCancelled` is what ties the wait to it.
      return { members: loaded.members, content: await unlessCancelled(signal, writing) };
    }
    // The other formats take the SOP as it was prepared, so `finish` hands it back unchanged.
    const whole = { ...around, ...(await loadMembers(order, async (sop) => sop)) };
    const { members } = whole;
    tell({ stage: 'writing' });
    if (format === 'md') return { members, content: (imagesFolder) => processMarkdown(whole, imagesFolder) };
    const writing = workshop.run(format === 'docx' ? 'processWord' : 'processHtml', whole);
    return { members, content: await unlessCancelled(signal, writing) };
  }

  async function exportProcess(request: unknown, owner: DeskWindow | null): Promise<ExportResult> {
    // What is left over in `place` says which process is meant, and goes to `findProcess` as it
    // is.
    const { format, mode, lang, openFolder, forWhom: name, ...place } = fieldsOf<SignoffRequest>(request);
    if (!isOneOf(FORMATS, format)) return failure('Choose a format (Word, PDF, web page or Markdown).');
    const found = await deps.findProcess(place);
    if (!found.ok) return found;
    const { process } = found;
    const steps = resolveProcessSteps(process, (await deps.library.getLibrary()).tree);
    const sheet = buildSignoffModel({ process, steps, forWhom: textOr(name), preparedAt: new Date().toISOString() });
    // Without a name the second half is the empty text. "First week" for "Zoë" gives
    // first_week_zo.
    const stem = deriveStem(process.title) + (sheet.forWhom && `_${deriveStem(sheet.forWhom)}`);

    const isPackage = mode === 'package';
    // Set inside the callback below and read once `runExport` is done, because the reply of
    // `saveExport` does not hold the number.
    let sopCount = 0;
    const kindName = format === 'html' ? 'Web Page' : undefined;
    const destination = { owner, stem, format, kindName, openFolder: Boolean(openFolder) };
    const result = await runExport(owner, 'process', (job) =>
      saveExport(destination, job.signal, async () => {
        // For the sheet alone the steps are empty: no SOP is downloaded, and the rows keep the
        // versions of the library listing.
        const { content, members } = await write({ sheet, steps: isPackage ? steps : [], format, lang, job });
        sopCount = members.filter(({ kind }) => kind === 'sop').length;
        return content;
      }),
    );
    // A package that found none of its SOPs still reports 0, while the sheet alone has no count.
    return result.ok && isPackage ? { ...result, sopCount } : result;
  }

  // The dialog and the progress belong to the window whose page sent the request.
  deps.guardedHandle('process-export-signoff', ({ page }, request) =>
    orFailure(() => exportProcess(request, deps.desktop.windows.ofPage(page))),
  );
  return { exportProcess };
}
