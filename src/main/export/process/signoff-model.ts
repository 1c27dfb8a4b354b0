// A process as the writers take it: the sign-off sheet that a person ticks and signs, and the members that follow it
// in a package. The sheet is in English whatever the language of the SOPs behind it.

import type { Process } from '../../../shared/process.ts';
import { type Banner, resolveBanner } from '../../packages/text-cleaners.ts';
import type { ResolvedStep } from '../../processes/resolve-steps.ts';
import type { Branding } from '../branding.ts';
import { formatMediumDate } from '../dates.ts';
import { type ExportSop, printable } from '../export-sop.ts';

export interface SignoffRow {
  num: number;
  /** Its SOP is gone: the row is struck through, and nothing is signed for it. */
  removed: boolean;
  title: string;
  body: string;
  version: string;
}

export interface SignoffModel {
  sheetName: string;
  forWhom: string;
  author: string;
  department: string;
  createdAt: string;
  preparedAt: string;
  lastUpdated: string;
  intro: { heading: string; body: string } | null;
  rows: SignoffRow[];
}

export type AbsenceReason = 'syncing' | 'missing';

export interface TextMember {
  kind: 'text';
  num: number;
  title: string;
  body: string;
}

export interface AbsentMember {
  kind: 'note';
  num: number;
  title: string;
  reason: AbsenceReason;
}

/** For a PDF, `Sop` is the SOP's printed pages. */
export type PackageMember<Sop = ExportSop> = { kind: 'sop'; num: number; sop: Sop } | TextMember | AbsentMember;

/** Without members it is the sheet alone. */
export interface ProcessPackage<Sop = ExportSop> {
  sheet: SignoffModel;
  members: PackageMember<Sop>[];
  branding: Branding;
  /** Of the members. */
  lang: string;
}

export const UNSUPPORTED_STEP_NOTE = 'This step needs a newer version of Ostrel.';

export const SHEET_WORDS = Object.freeze({
  noSteps: 'This process has no steps yet.',
  removedTag: '(removed)',
  removedLine: 'This step was removed — no sign-off.',
  fields: ['Done by', 'Date', 'Employee initials'],
  blocks: ['Signature', 'Completed'],
} as const);

export const ABSENCE_SENTENCES: Record<AbsenceReason, string> = Object.freeze({
  syncing: 'This step’s document is still downloading from the cloud, so it isn’t included here yet.',
  missing: 'This step’s document is no longer available, so it isn’t included here.',
});

export const sheetText = (value: unknown): string => printable(value).trim();

export const numberedTitle = ({ num, title }: Pick<TextMember, 'num' | 'title'>): string => `${num}. ${title}`;

export function signoffRow(step: ResolvedStep, num: number): SignoffRow {
  const row = { num, removed: false, body: '', version: '' };
  if (step.state === 'unsupported')
    return { ...row, title: sheetText(step.title) || 'A step', body: UNSUPPORTED_STEP_NOTE };
  if (step.type === 'text')
    return { ...row, title: sheetText(step.textTitle) || 'Note', body: sheetText(step.textBody) };
  const title = sheetText(step.doc?.title) || sheetText(step.titleSnapshot) || 'Untitled document';
  return { ...row, title, version: sheetText(step.doc?.version), removed: step.state === 'missing' };
}

export function buildSignoffModel(given: {
  process: Process;
  steps: ResolvedStep[];
  forWhom: string;
  preparedAt: string;
}): SignoffModel {
  const { process, steps, forWhom, preparedAt } = given;
  const intro = { heading: sheetText(process.intro?.heading), body: sheetText(process.intro?.body) };
  return {
    sheetName: sheetText(process.title) || 'Signoff sheet',
    forWhom: sheetText(forWhom).replace(/\s+/g, ' '),
    author: sheetText(process.author),
    department: sheetText(process.department),
    createdAt: sheetText(process.created_at),
    preparedAt,
    lastUpdated: sheetText(process.history.findLast(({ kind, at }) => kind === 'edited' && at)?.at),
    intro: intro.heading || intro.body ? intro : null,
    rows: steps.map((step, index) => signoffRow(step, index + 1)),
  };
}

/** The empty text when nothing is known. */
export function metaLine({ author, department, createdAt }: SignoffModel, between = '   ·   '): string {
  const facts = { 'Created by': author, Department: department, 'Date created': formatMediumDate(createdAt) };
  return Object.entries(facts)
    .flatMap(([name, value]) => (value ? `${name}: ${value}` : []))
    .join(between);
}

/** Unless it is `custom`, it is shown in capitals. */
export const sheetBanner = ({ processBannerText }: Branding): Banner =>
  resolveBanner(processBannerText, 'Process signoff');
