// How the window names a process, and the context that follows the user from its page into one of its SOPs.

import type { ProcessRow } from '../../../shared/listing.ts';
import type { ProcessPlace, ProcessStepView } from '../../../shared/requests/processes.ts';

/** A process that waits in Review has no place in the library yet. */
export type ProcessRef = ProcessPlace & { held?: true };

export const heldProcessRef = (id: string): ProcessRef => ({ id, slug: '__held__', folderRel: '', held: true });

export interface ProcessNavStep {
  /** Null for a note and for an SOP that cannot be read. */
  docId: string | null;
  title: string;
}

export interface ProcessNav {
  process: ProcessRef & { title: string };
  steps: readonly ProcessNavStep[];
  /** The step at which the SOP on screen was opened. */
  index: number;
}

export const refOfRow = ({ id, slug, folder }: ProcessRow): ProcessRef => ({ id, slug, folderRel: folder });

export function buildProcessNav(process: ProcessNav['process'], views: ProcessStepView[], index: number): ProcessNav {
  const steps = views.map((view) =>
    'doc' in view && view.doc ? { docId: view.doc.id, title: view.doc.title } : { docId: null, title: '' },
  );
  return { process, steps, index };
}

/** Where the SOP stands in the process; -1 when it is none of its steps. A process may name an SOP twice. */
export function processNavIndex({ steps, index }: ProcessNav, id: string): number {
  return steps[index]?.docId === id ? index : steps.findIndex(({ docId }) => docId === id);
}

export const withDocRenamed = (nav: ProcessNav, fromId: string, toId: string): ProcessNav => ({
  ...nav,
  steps: nav.steps.map((step) => (step.docId === fromId ? { ...step, docId: toId } : step)),
});

export const previousOpenableStep = ({ steps }: ProcessNav, position: number): number =>
  steps.findLastIndex(({ docId }, index) => index < position && docId !== null);

export const nextOpenableStep = ({ steps }: ProcessNav, position: number): number =>
  steps.findIndex(({ docId }, index) => index > position && docId !== null);
