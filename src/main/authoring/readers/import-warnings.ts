// The two warnings about pictures that an import could not bring along. They follow its steps into any SOP.

import { counted } from '../../../shared/counted.ts';

export const SKIPPED_WARNING =
  'Some images in the uploaded file were not included — it has more images than Ostrel imports at once. Add any that are missing by hand.';

export const unmatchedWarning = (count: number): string =>
  `${counted(count, 'screenshot')} from the uploaded document could not be matched to a step. Add them by hand where they belong.`;

const UNMATCHED = /^\d+ screenshots? from the uploaded document could not be matched to a step\./;

export const isImportWarning = (text: unknown): boolean =>
  typeof text === 'string' && (text === SKIPPED_WARNING || UNMATCHED.test(text));
