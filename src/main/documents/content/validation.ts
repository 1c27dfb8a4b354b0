// The tests that an edit and a new SOP must pass before anything is opened, locked or written.
// Each gives null, or the first thing that is wrong.

import { checkMarks } from '../../../shared/marks.ts';
import { isRecord, listOf, type PlainRecord } from '../../../shared/plain.ts';
import { STEP_TEXTS } from '../../../shared/step-texts.ts';
import { DATA_IMAGE_RE } from './edited-picture.ts';

/**
 * The limit itself is allowed: 5000 steps pass and 5001 are refused, in an edit and in a new SOP
 * alike.
 */
export const MAX_STEPS = 5000;

const NOT_SAVED = 'The document could not be saved';

type Test = (value: unknown) => boolean;
const isText: Test = (value) => typeof value === 'string';
const isFlag: Test = (value) => typeof value === 'boolean';

/** The first of the keys whose value is there and fails the test. */
const failing = (record: PlainRecord, keys: string[], test: Test) =>
  keys.find((key) => record[key] !== undefined && record[key] !== null && !test(record[key]));

/**
 * Rules run from top to bottom, and the order matters: the type of a field is tested before its
 * content, so a frame_path of 1 is reported as no path string. Within a rule the keys are tried in
 * their order. Null and missing values pass, because `failing` skips them.
 */
const STEP_RULES: [keys: string[], test: Test, demand: string][] = [
  [['id', ...STEP_TEXTS], isText, 'must be text'],
  [['frame_path', 'edited_path'], isText, 'must be a path string'],
  [['frame_path', 'edited_path'], (value) => !String(value).includes('\0'), 'is malformed'],
  [['image_data'], isText, 'must be a data URI'],
  [['image_data'], (value) => value === '' || DATA_IMAGE_RE.test(String(value)), 'must be a data:image/... URI'],
  [['has_screenshot', 'is_section_header', 'photo_removed'], isFlag, 'must be true or false'],
  [['blur_strokes'], Array.isArray, 'must be a list'],
];

function checkCrop(step: PlainRecord, where: string): string | null {
  if (failing(step, ['crop_hint'], isRecord)) return `${where}: crop_hint must be an object`;
  // `Number.isFinite` converts nothing, so '1' fails just as NaN does. There is no range: x 2 and
  // y -1 pass.
  const key = isRecord(step.crop_hint) && failing(step.crop_hint, ['x', 'y', 'width', 'height'], Number.isFinite);
  return key ? `${where}: crop_hint.${key} must be a finite number` : null;
}

function checkEditedStep(step: PlainRecord, where: string, storedMarks: unknown): string | null {
  for (const [keys, test, demand] of STEP_RULES) {
    const key = failing(step, keys, test);
    if (key) return `${where}: ${key} ${demand}`;
  }
  // `??` goes on to the crop only when the marks gave null, which keeps the answer to one problem.
  return checkMarks(step.annotations, `${where}: annotations`, storedMarks) ?? checkCrop(step, where);
}

/**
 * Steps are counted from 1 in the message, so a null at index 1 is reported as 'step 2 is not an
 * object'. The check runs only on records and can read fields freely.
 */
function firstStepProblem(steps: unknown[], check: (step: PlainRecord, where: string) => string | null) {
  for (const [index, step] of steps.entries()) {
    const where = `step ${index + 1}`;
    const problem = isRecord(step) ? check(step, where) : `${where} is not an object`;
    if (problem) return problem;
  }
  return null;
}

/** `storedMarks` holds each step's marks by its id; what is already stored passes, whoever made it. */
export function validateEditPayload(data: unknown, storedMarks?: ReadonlyMap<unknown, unknown>): string | null {
  if (!isRecord(data)) return `${NOT_SAVED}: the edit was malformed.`;
  if (failing(data, ['title', 'overview'], isText)) return `${NOT_SAVED}: a text field was malformed.`;
  const notAList = failing(data, ['tags', 'warnings'], Array.isArray);
  if (notAList) return `${NOT_SAVED}: ${notAList} must be a list.`;
  if (failing(data, ['meta'], isRecord)) return `${NOT_SAVED}: its details were malformed.`;
  if (failing(data, ['steps'], Array.isArray)) return `${NOT_SAVED}: its steps were malformed.`;

  // An edit may leave its steps out; they then count as an empty list.
  const steps = listOf(data.steps);
  if (steps.length > MAX_STEPS) return `${NOT_SAVED}: too many steps.`;
  const problem = firstStepProblem(steps, (step, where) => checkEditedStep(step, where, storedMarks?.get(step.id)));
  // A null problem passes through `&&` unchanged and is the sign that the edit may go ahead.
  return problem && `${NOT_SAVED} (${problem}).`;
}

/**
 * Stricter than an edit in one point, as the steps list must be there, and looser in another: of
 * each step only frame_path and the crop are tested.
 */
export function validateNewDocument(document: unknown): string | null {
  if (!isRecord(document)) return 'No document was assembled.';
  if (!Array.isArray(document.steps)) return 'The assembled document has no steps list.';
  if (document.steps.length > MAX_STEPS) return 'The assembled document has too many steps.';
  const problem = firstStepProblem(document.steps, (step, where) =>
    failing(step, ['frame_path'], isText) ? `${where}: frame_path` : checkCrop(step, where),
  );
  if (problem) return `The assembled document is malformed (${problem}).`;
  // Holds the name of the failing key or undefined, and serves only as a yes or no.
  const hasBadFrames = failing(document, ['original_frames'], Array.isArray);
  return hasBadFrames ? 'The assembled document has a malformed frame list.' : null;
}
