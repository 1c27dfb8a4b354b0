// A shared folder holds what anybody put there. A small file can unpack to more than a page can draw, so what lies far
// beyond all that can be saved is not opened at all.

import { type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { MAX_MARKS, MAX_PEN_POINTS } from '../../../shared/marks.ts';
import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import { STEP_TEXTS } from '../../../shared/step-texts.ts';
import { tooLarge } from '../../packages/package-limits.ts';
import { MAX_STEPS } from '../content/validation.ts';

const FAR_BEYOND = 10;
const MOST_MARKS = 100_000;
const LONGEST_TEXT = 1_000_000;

const isTooLong = (value: unknown) => textOr(value).length > LONGEST_TEXT;

function isOverloaded(step: StoredStep): boolean {
  const marks = listOf(step.annotations);
  return (
    marks.length > FAR_BEYOND * MAX_MARKS ||
    marks.some((mark) => listOf(fieldsOf(mark).points).length > FAR_BEYOND * 2 * MAX_PEN_POINTS) ||
    STEP_TEXTS.some((field) => isTooLong(step[field]))
  );
}

export function requireShowable(doc: StoredManifest): void {
  const steps = stepsOf(doc);
  const marks = steps.reduce((sum, step) => sum + listOf(step.annotations).length, 0);
  const texts = [doc.title, doc.overview, ...listOf(doc.warnings)];
  const isTooMuch =
    steps.length > 2 * MAX_STEPS || marks > MOST_MARKS || steps.some(isOverloaded) || texts.some(isTooLong);
  if (isTooMuch) throw tooLarge('The SOP holds more than a page can show');
}
