// An SOP as the writers take it: plain data with nothing in it but what the file is to show.
// What the reader hides (captions, sources, replaced photos, whatever lies outside a crop) never gets in here.

import { machineTranslatedNotice } from '../../shared/labels.ts';
import { languageName, localeFor } from '../../shared/languages.ts';
import { type StoredManifest, stepsOf } from '../../shared/manifest.ts';
import { finiteOrNull, isRecord, listOf } from '../../shared/plain.ts';
import { stripSurrogates } from '../documents/content/view.ts';
import { formatDate } from './dates.ts';

export interface ExportSection {
  kind: 'section';
  title: string;
}

export interface ExportStep {
  kind: 'step';
  /** 1, 2, 3 … over the steps. */
  number: number;
  /** The number that the reader shows. */
  storedNumber: number;
  heading: string;
  instruction: string;
  notes: string;
  /** Cleaned, framed and marked; a PNG or a JPEG. */
  picture: Uint8Array | null;
}

export interface ExportSop {
  lang: string;
  /** The code of the language that a machine translated it from. */
  translatedFrom: string | null;
  title: string;
  author: string;
  department: string;
  version: string;
  createdAt: string;
  overview: string;
  steps: (ExportSection | ExportStep)[];
  warnings: string[];
  changelog: { version: string; date: string; change: string }[];
}

export interface SopContents extends Pick<ExportSop, 'lang' | 'translatedFrom'> {
  hints: boolean;
  includeChangelog: boolean;
}

/** With line feeds as its only breaks, and without the characters that XML forbids. */
export const printable = (value: unknown): string =>
  stripSurrogates(value)
    .replace(/\r\n?|[\v\f]/g, '\n')
    .replace(/[^\P{Cc}\t\n]|[\ufffe\uffff]/gu, '');

const text = (value: unknown) => printable(value).trim();

/** `pictures` has one entry for each of `stepsOf(doc)`. */
export function toExportSop(
  doc: StoredManifest,
  pictures: readonly (Uint8Array | null)[],
  { lang, translatedFrom, hints, includeChangelog }: SopContents,
): ExportSop {
  let count = 0;
  const steps = stepsOf(doc).map((step, position): ExportSection | ExportStep => {
    if (step.is_section_header) return { kind: 'section', title: text(step.instruction) };
    return {
      kind: 'step',
      number: ++count,
      storedNumber: finiteOrNull(step.step_number) ?? 0,
      heading: text(step.heading),
      instruction: text(step.instruction),
      notes: hints ? text(step.notes) : '',
      picture: pictures[position] ?? null,
    };
  });
  const changes = includeChangelog ? listOf(doc.changelog).filter(isRecord) : [];
  return {
    lang,
    translatedFrom,
    title: text(doc.title),
    author: text(doc.author),
    department: text(doc.department),
    version: text(doc.version),
    createdAt: text(doc.created_at),
    overview: text(doc.overview),
    steps,
    warnings: listOf(doc.warnings).map(text).filter(Boolean),
    changelog: changes.map(({ version, date, change, description }) => ({
      version: text(version),
      date: text(date),
      change: text(change) || text(description),
    })),
  };
}

export const versionLabel = (version: string): string => version && `v${version}`;

/** Author, department, date and version, as far as there are any. */
export const exportFactsOf = ({ author, department, createdAt, version, lang }: ExportSop): string[] =>
  [author, department, formatDate(createdAt, localeFor(lang)), versionLabel(version)].filter(Boolean);

/** The empty text for an SOP in its own language. */
export const translationNotice = ({ lang, translatedFrom }: ExportSop): string =>
  translatedFrom === null ? '' : machineTranslatedNotice(lang, languageName(translatedFrom));

/** The rows of the quadrant template: steps in twos, and every section by itself. */
export function quadrantRows(steps: ExportSop['steps']): (ExportSection | ExportStep[])[] {
  const rows: (ExportSection | ExportStep[])[] = [];
  for (const step of steps) {
    const last = rows.at(-1);
    if (step.kind === 'section') rows.push(step);
    else if (Array.isArray(last) && last.length === 1) last.push(step);
    else rows.push([step]);
  }
  return rows;
}
