// What a person chooses for an export, and what comes of it.

import { isOneOf } from './plain.ts';
import type { Reply } from './reply.ts';

export const FORMATS = ['html', 'pdf', 'docx', 'md'] as const;
export type ExportFormat = (typeof FORMATS)[number];

export const TEMPLATES = ['standard', 'two-column', 'quadrant'] as const;
export type ExportTemplate = (typeof TEMPLATES)[number];

export const templateOf = (value: unknown): ExportTemplate => (isOneOf(TEMPLATES, value) ? value : 'standard');

export interface Exported {
  path: string;
  /** Markdown only; null without pictures. */
  imagesFolder?: string | null;
  /** Process packages only. */
  sopCount?: number;
}

/** The main window may export one SOP and one process at the same time. */
export const EXPORT_KINDS = ['sop', 'process'] as const;
export type ExportKind = (typeof EXPORT_KINDS)[number];

export interface ExportProgress {
  kind: ExportKind;
  stage: 'translating' | 'pictures' | 'writing';
  /** Of the pictures. */
  done?: number;
  total?: number;
  /** Which of a process's SOPs this is about. */
  member?: { at: number; of: number };
}

/** A dismissed save dialog, or an export that was called off, is no failure, and has no sentence. */
export type ExportResult = Reply<Exported, { canceled?: undefined }> | { ok: false; canceled: true; error?: undefined };
