import { isUnsupportedStep, type Process, type ProcessStep } from '../../shared/process.ts';

/**
 * A process notes the titles of its SOPs, and one that was just blurred must not stay there. Null when it has this
 * title already. Its time stays as it was, for nobody has edited it.
 */
export function retitled(process: Process, lineageId: string, title: string): Process | null {
  const isStale = (step: ProcessStep) =>
    !isUnsupportedStep(step) &&
    step.type === 'sop' &&
    step.ref_lineage_id === lineageId &&
    step.title_snapshot !== title;
  if (!process.steps.some(isStale)) return null;
  return {
    ...process,
    steps: process.steps.map((step) => (isStale(step) ? { ...step, title_snapshot: title } : step)),
  };
}
