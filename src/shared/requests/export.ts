// Requests that turn an SOP into a file, or show it in a window of its own.

import type { ExportFormat, ExportKind, ExportProgress, ExportResult, ExportTemplate } from '../export.ts';
import type { PageChrome } from '../page-chrome.ts';
import type { Reply } from '../reply.ts';
import type { DocumentView } from '../sop-view.ts';
import type { Theme } from './shell.ts';

export interface ExportRequest {
  slug: string;
  /** An earlier version of the same SOP; without one, the current. */
  version_id?: string | null;
  /** Any but the SOP's own asks for a translation. */
  lang?: string;
  template?: string;
  hints?: boolean;
  includeChangelog?: boolean;
  openFolder?: boolean;
}

type Exports = { args: [ExportRequest]; reply: ExportResult };

export interface ExportRequests {
  'export-pdf': Exports;
  'export-docx': Exports;
  'export-markdown': Exports;
  'document-export-html': Exports;
  /** Only the sender's own. False when none is under way. */
  'export-cancel': { args: [ExportKind]; reply: { ok: boolean } };
  'popout-open': {
    args: [{ id: string; doc: DocumentView; versionId: string | null; theme: Theme }];
    reply: Reply<{ focused?: true; restored?: boolean; moved?: boolean }>;
  };
  'popout-get-doc': { args: []; reply: Reply<{ id: string; doc: DocumentView; chrome: PageChrome }> };
  'popout-set-theme': { args: [{ theme: Theme }]; reply: { ok: true; sent: number } };
  'popout-export': { args: [{ format: ExportFormat; template: ExportTemplate }]; reply: ExportResult };
}

export interface ExportEvents {
  'export-progress': ExportProgress;
}
