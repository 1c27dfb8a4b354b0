// A process while it is edited: the form, whether it differs from what was opened, and what is sent to save it.
// A step is never changed in place; an edit makes a new record with the same key.

import type { ListingRow } from '../../../shared/listing.ts';
import { localDay } from '../../../shared/local-day.ts';
import {
  introText,
  isUnsupportedStep,
  NOTE_TEXTS,
  type NoteText,
  noteText,
  type Process,
  type ProcessStep,
  type SopStep,
  type TextStep,
} from '../../../shared/process.ts';
import type { PayloadStep, ProcessContent } from '../../../shared/requests/processes.ts';

export type SopEditStep = Omit<SopStep, 'version_snapshot'> & { key: string };

export type NoteEditStep = TextStep & { key: string };

export type ProcessEditStep =
  SopEditStep | NoteEditStep | { key: string; type: 'unsupported'; title: string; index: number };

export interface ProcessForm {
  title: string;
  createdBy: string;
  department: string;
  /** YYYY-MM-DD, or empty. */
  createdAt: string;
  summary: string;
  steps: readonly ProcessEditStep[];
}

/** The listing's row for each lineage. */
export type LineageRows = ReadonlyMap<string, ListingRow>;

const TEXT_FIELDS = ['title', 'createdBy', 'department', 'createdAt', 'summary'] as const;

let lastKey = 0;
export const nextStepKey = (): string => `pstep_${++lastKey}`;

export function newSopStep({ lineage_id, title }: ListingRow, added_at: string): SopEditStep {
  return { key: nextStepKey(), type: 'sop', ref_lineage_id: lineage_id, title_snapshot: title, added_at };
}

export function newNoteStep(added_at: string): NoteEditStep {
  return { key: nextStepKey(), type: 'text', ...noteText(() => ''), added_at };
}

export const isBlankNote = (note: NoteText) => NOTE_TEXTS.every((field) => !note[field].trim());

function editStepOf(step: ProcessStep, rows: LineageRows): ProcessEditStep {
  const key = nextStepKey();
  if (isUnsupportedStep(step))
    return { key, type: 'unsupported', title: step.title ?? '', index: step._unsupportedIndex };
  if (step.type === 'text') return { ...step, key };
  const { ref_lineage_id, added_at } = step;
  const title_snapshot = rows.get(ref_lineage_id ?? '')?.title || step.title_snapshot;
  return { key, type: 'sop', ref_lineage_id, title_snapshot, added_at };
}

export function blankForm(profile: { author: string; department: string }, now: number): ProcessForm {
  const { author: createdBy, department } = profile;
  return { title: '', createdBy, department, createdAt: localDay(now), summary: '', steps: [] };
}

/** A bare day would be read as midnight in Greenwich, which west of it is the day before. */
const dayOf = (stamp: string) => (/^\d{4}-\d\d-\d\d$/.test(stamp) ? stamp : localDay(stamp));

export function formOfProcess(process: Process, rows: LineageRows, user: string, now: number): ProcessForm {
  return {
    title: process.title,
    createdBy: process.author || user,
    department: process.department,
    createdAt: dayOf(process.created_at) || localDay(now),
    summary: introText(process.intro),
    steps: process.steps.map((step) => editStepOf(step, rows)),
  };
}

function saysTheSame(a: ProcessEditStep, b: ProcessEditStep | undefined): boolean {
  if (a.type === 'sop' && b?.type === 'sop') return a.ref_lineage_id === b.ref_lineage_id;
  if (a.type === 'text' && b?.type === 'text') return NOTE_TEXTS.every((field) => a[field] === b[field]);
  return a.key === b?.key;
}

/** An edit that was undone by hand is none, and neither is swapping two steps of one SOP. */
export function isSameForm(a: ProcessForm, b: ProcessForm): boolean {
  return (
    TEXT_FIELDS.every((field) => a[field] === b[field]) &&
    a.steps.length === b.steps.length &&
    a.steps.every((step, index) => saysTheSame(step, b.steps[index]))
  );
}

function payloadSteps(step: ProcessEditStep): PayloadStep[] {
  if (step.type === 'unsupported') return [{ _unsupportedAt: step.index }];
  const { key: _, ...content } = step;
  if (content.type === 'sop') return [content];
  return isBlankNote(content) ? [] : [{ ...content, ...noteText((field) => content[field].trim()) }];
}

/** The form shows less of the summary and the date than is stored. Left untouched, both go back as they were. */
export function buildProcessSave(form: ProcessForm, stored?: Process): ProcessContent {
  const summary = form.summary.trim();
  const written = summary ? { heading: '', body: summary } : null;
  const chosen = form.createdAt && `${form.createdAt}T00:00:00`;
  return {
    title: form.title.trim(),
    intro: stored && summary === introText(stored.intro) ? stored.intro : written,
    steps: form.steps.flatMap(payloadSteps),
    author: form.createdBy.trim(),
    department: form.department.trim(),
    createdAt: stored && form.createdAt === dayOf(stored.created_at) ? stored.created_at : chosen,
  };
}
