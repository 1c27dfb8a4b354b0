// Saving, opening, moving, deleting and exporting a process, and its steps as they stand against the library.

import type { ExportFormat, ExportResult } from '../export.ts';
import type { Process, ProcessIntro, SopStep, TextStep } from '../process.ts';
import type { Reply } from '../reply.ts';
import type { FolderReply } from './library.ts';

/** Where a process file lies, and the id that it must hold. */
export interface ProcessPlace {
  id: string | null;
  slug: string;
  folderRel: string;
}

export interface UnsupportedStepView {
  type: string;
  state: 'unsupported';
  _unsupported: true;
  _unsupportedIndex: number;
  title: string;
}

export interface NoteStepView {
  type: 'text';
  state: 'ok';
  textTitle: string;
  textBody: string;
}

export interface MemberFacts {
  id: string;
  title: string;
  version: string;
  folder: string;
  lineage_id: string | null;
}

/** The SOP has had a new version since the process was last saved. */
export interface VersionDrift {
  from: string;
  to: string;
  changelog: string[];
}

export type SopStepView<Doc = MemberFacts, Drift = VersionDrift> = {
  type: 'sop';
  refLineageId: string | null;
  titleSnapshot: string;
  versionSnapshot: string;
} & ({ state: 'ok'; doc: Doc; drift: Drift | null } | { state: 'syncing' | 'missing'; doc: null; drift: null });

export type ProcessStepView = UnsupportedStepView | NoteStepView | SopStepView;

/** What became of the member SOPs while a process was opened. */
export interface CascadeSummary {
  total: number;
  alreadyLocal: number;
  hydrated: number;
  failed: number;
  /** Not found, while the library still has files on their way. */
  unresolved: number;
  cancelled: boolean;
  capped: boolean;
}

export interface OpenedProcess {
  process: Process;
  steps: ProcessStepView[];
  slug: string;
  folder: string;
  cascade: CascadeSummary;
}

export type ProcessOpenReply =
  | Reply<OpenedProcess, { hydrateFailed?: true; cancelled?: undefined }>
  | { ok: false; cancelled: true; error?: undefined };

/** `_unsupportedAt` says where the file's unsupported step of that number goes. */
export type PayloadStep = { _unsupportedAt: number } | TextStep | Omit<SopStep, 'version_snapshot'>;

export interface ProcessContent {
  title: string;
  intro: ProcessIntro | null;
  steps: PayloadStep[];
  author: string;
  department: string;
  createdAt: string;
}

/** Without a folder, the process goes to the active one. */
export type NewProcessPayload = ProcessContent & { folderRel?: string | null };

export type ProcessUpdatePayload = ProcessContent & ProcessPlace & { editor: string; expectUpdatedAt: string | null };

export type ProcessSaveReply = Reply<{ id: string; slug: string; folder: string; filename: string }>;

/** "overtaken": somebody else has changed or removed the process since it was opened, so it takes no more edits. */
export type ProcessUpdateReply = ProcessSaveReply & { overtaken?: true };

/** A new process waits in Review, where it has no place in the library yet. */
export type NewProcessReply =
  (ProcessSaveReply & { held?: undefined }) | { ok: true; id: string; title: string; held: true };

export interface ContainingProcess extends ProcessPlace {
  id: string;
  title: string;
  step_count: number;
}

export const SIGNOFF_KINDS = ['sheet', 'package'] as const;

export interface SignoffChoice {
  forWhom: string;
  format: ExportFormat;
  /** A package is the sheet followed by every member. */
  mode: (typeof SIGNOFF_KINDS)[number];
  /** Of a package's SOPs. */
  lang?: string;
  openFolder: boolean;
}

export type SignoffRequest = ProcessPlace & SignoffChoice;

export interface ProcessRequests {
  'process-export-signoff': { args: [SignoffRequest]; reply: ExportResult };
  'process-save': { args: [NewProcessPayload]; reply: NewProcessReply };
  'process-update': { args: [ProcessUpdatePayload]; reply: ProcessUpdateReply };
  'process-move': { args: [ProcessPlace & { destRel: string }]; reply: FolderReply<{ rel: string; slug: string }> };
  'process-delete': { args: [ProcessPlace]; reply: Reply };
  'process-containing': { args: [{ lineageId: string }]; reply: Reply<{ processes: ContainingProcess[] }> };
  'process-open': { args: [ProcessPlace]; reply: ProcessOpenReply };
  /** The token of an open is its id, else its slug. */
  'process-open-cancel': { args: [token: string]; reply: { ok: boolean } };
}

export interface ProcessEvents {
  'process-hydrating': { token: string };
  'process-hydrated': { token: string };
  'process-cascade-progress': { token: string; done: number; total: number };
}
