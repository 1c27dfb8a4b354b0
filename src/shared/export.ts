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

/** A dismissed save dialog is no failure, and has no sentence. */
export type ExportResult = Reply<Exported, { canceled?: undefined }> | { ok: false; canceled: true; error?: undefined };
