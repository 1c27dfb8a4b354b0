// The warnings about what an import could not bring along. They follow its steps into any SOP.

import { counted } from '../../../shared/counted.ts';

export const SKIPPED_WARNING =
  'Some images in the uploaded file were not included — it has more images than Ostrel imports at once. Add any that are missing by hand.';

export const UNSHOWN_WARNING =
  'Some images in the uploaded file were not included — they are too large, or of a kind that can’t be shown here. Add any that are missing by hand.';

export const unmatchedWarning = (count: number): string =>
  `${counted(count, 'screenshot')} from the uploaded document could not be matched to a step. Add them by hand where they belong.`;

export const textlessWarning = (filename: string, isEmpty: boolean): string =>
  isEmpty
    ? `“${filename}” is empty, so nothing of it is in this SOP.`
    : `“${filename}” has pictures but no text. Write what to do at each of them.`;

const UNMATCHED = /^\d+ screenshots? from the uploaded document could not be matched to a step\./;

/** The two that a rules engine knows as well. `withWordsBeside` brings all others along. */
export const isImportWarning = (text: unknown): boolean =>
  typeof text === 'string' && (text === SKIPPED_WARNING || UNMATCHED.test(text));
