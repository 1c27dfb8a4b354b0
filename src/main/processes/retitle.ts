// A process notes the titles of its SOPs: with each step, and in the lines of its history. One that was just blurred
// must stay in neither.

import { isSopStep, type Process, type ProcessStep, type SopStep } from '../../shared/process.ts';
import { VERBATIM } from './kept-content.ts';

export interface Retitling {
  /** By which a step may name the SOP. */
  lineageIds: string[];
  title: string;
  formerTitle: string;
}

/** Null when nothing of it holds an old title. Its time stays as it was, for nobody has edited it. */
export function retitled(process: Process, { lineageIds, title, formerTitle }: Retitling): Process | null {
  const isStale = (step: ProcessStep): step is SopStep =>
    isSopStep(step) && lineageIds.includes(step.ref_lineage_id ?? '') && step.title_snapshot !== title;
  const noted = process.steps.filter(isStale).map((step) => step.title_snapshot);
  const former = [...new Set([formerTitle, ...noted].map((name) => name.trim()))].filter(
    (name) => name !== '' && name !== title.trim(),
  );
  const renamed = (line: string) =>
    former.reduce((text, name) => text.replaceAll(`“${name}”`, () => `“${title.trim()}”`), line);
  // What a newer release wrote is stored as it was read, so a change here would not reach the file.
  const isOld = (entry: Process['history'][number]) =>
    !(VERBATIM in entry) && entry.changes.some((line) => renamed(line) !== line);

  if (!process.steps.some(isStale) && !process.history.some(isOld)) return null;
  return {
    ...process,
    steps: process.steps.map((step) => (isStale(step) ? { ...step, title_snapshot: title } : step)),
    history: process.history.map((entry) => (isOld(entry) ? { ...entry, changes: entry.changes.map(renamed) } : entry)),
  };
}
