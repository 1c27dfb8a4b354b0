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
import { DISK_FULL } from '../../kit/disk-sentences.ts';
import type { Library } from '../../library/library.ts';
import { deriveStem } from '../../packages/ids.ts';
import { packageOfRow } from '../../process-requests/member-downloads.ts';
import type { ProcessRequestsRoom } from '../../process-requests/process-requests.ts';
import { type ResolvedStep, resolveProcessSteps } from '../../processes/resolve-steps.ts';
import { orFailure } from '../../shell/or-failure.ts';
import type { Exports } from '../export.ts';
import type { ExportSop } from '../export-sop.ts';
import type { FileContent } from '../save-export.ts';
import { processMarkdown } from './process-markdown.ts';
import {
  type AbsenceReason,
  buildSignoffModel,
  type PackageMember,
  type SignoffModel,
  signoffRow,
} from './signoff-model.ts';

export interface ProcessExportDeps {
  guardedHandle: GuardedHandle;
  desktop: Pick<Desktop, 'windows'>;
  exports: Omit<Exports, 'exportSop'>;
  findProcess: ProcessRequestsRoom['findProcess'];
  library: Pick<Library, 'getLibrary'>;
  documents: Pick<Documents, 'hydratePathIfPlaceholder'>;
  root(): string;
}

interface Order {
  sheet: SignoffModel;
  /** Those that follow the sheet. */
  steps: ResolvedStep[];
  format: ExportFormat;
  /** Without one, each SOP stays in its own. */
  lang: unknown;
}

export function createProcessExport(deps: ProcessExportDeps) {
  const { withExportSource, prepareSop, workshop, printPdf, saveExport } = deps.exports;

  /** Throws when the translation fails or the disk is full: neither says that the SOP has been withdrawn. */
  async function loadSop(row: ListingRow, lang: unknown): Promise<ExportSop | AbsenceReason> {
    const download = await deps.documents.hydratePathIfPlaceholder(packageOfRow(deps.root(), row));
    if (!download.ok) return 'syncing';
    const loaded = await withExportSource(row.id, null, (source) => prepareSop(source, { lang }));
    if (!('ok' in loaded)) return loaded;
    if (loaded.error === DISK_FULL) throw new Error(DISK_FULL);
    return 'missing';
  }

  /** One at a time. `finish` turns an SOP into what the writer takes, before the next is loaded. */
  async function loadMembers<Sop>({ steps, lang }: Order, finish: (sop: ExportSop) => Promise<Sop>) {
    const members: PackageMember<Sop>[] = [];
    for (const [index, step] of steps.entries()) {
      const { num, title, body } = signoffRow(step, index + 1);
      if (!('doc' in step)) {
        members.push({ kind: 'text', num, title, body });
        continue;
      }
      const sop = step.state === 'ok' ? await loadSop(step.doc, lang) : step.state;
      if (typeof sop === 'string') members.push({ kind: 'note', num, title, reason: sop });
      else members.push({ kind: 'sop', num, sop: await finish(sop) });
    }
    return members;
  }

  async function write(order: Order): Promise<{ content: FileContent; members: { kind: string }[] }> {
    const { sheet, format } = order;
    const branding = await deps.exports.branding();
    const around = { sheet, branding, lang: getLanguage(order.lang).code };
    if (format === 'pdf') {
      const print = async (sop: ExportSop) => printPdf(await workshop.run('sopHtml', sop, branding, 'standard'));
      const members = await loadMembers(order, print);
      return { members, content: await workshop.run('processPdf', { ...around, members }) };
    }
    const members = await loadMembers(order, async (sop) => sop);
    const whole = { ...around, members };
    if (format === 'md') return { members, content: (imagesFolder) => processMarkdown(whole, imagesFolder) };
    return { members, content: await workshop.run(format === 'docx' ? 'processWord' : 'processHtml', whole) };
  }

  async function exportProcess(request: unknown, owner: DeskWindow | null): Promise<ExportResult> {
    const { format, mode, lang, openFolder, forWhom: name, ...place } = fieldsOf<SignoffRequest>(request);
    if (!isOneOf(FORMATS, format)) return failure('Choose a format (Word, PDF, web page or Markdown).');
    const found = await deps.findProcess(place);
    if (!found.ok) return found;
    const { process } = found;
    const steps = resolveProcessSteps(process, (await deps.library.getLibrary()).tree);
    const sheet = buildSignoffModel({ process, steps, forWhom: textOr(name), preparedAt: new Date().toISOString() });
    const stem = deriveStem(process.title) + (sheet.forWhom && `_${deriveStem(sheet.forWhom)}`);

    const isPackage = mode === 'package';
    let sopCount = 0;
    const kindName = format === 'html' ? 'Web Page' : undefined;
    const result = await saveExport({ owner, stem, format, kindName, openFolder: Boolean(openFolder) }, async () => {
      const { content, members } = await write({ sheet, steps: isPackage ? steps : [], format, lang });
      sopCount = members.filter(({ kind }) => kind === 'sop').length;
      return content;
    });
    return result.ok && isPackage ? { ...result, sopCount } : result;
  }

  deps.guardedHandle('process-export-signoff', ({ page }, request) =>
    orFailure(() => exportProcess(request, deps.desktop.windows.ofPage(page))),
  );
  return { exportProcess };
}
