// What is said in each request: the label after a screenshot, and the instruction with which the request ends.

import { LABEL_MARKS } from '../../../shared/prompt-kinds.ts';
import { isWritten, type ToldStep } from '../../shell/ai/model-sop.ts';
import type { FrameSpan } from '../reconcile.ts';
import type { SubmitFrame } from '../submit-frames.ts';
import { GENERATION_SCHEMA } from './generation-schema.ts';

/**
 * Counts UTF-16 units of the trimmed note. It limits only the copy that later requests are told;
 * the step itself keeps its full note.
 */
const NOTE_MAX = 160;
/**
 * Needed when the first part failed or its reply had no "procedure_analysis", for then
 * `whole.analysis` is still empty.
 */
const FALLBACK_ANALYSIS = 'The procedure is a sequence of steps in one application.';
const STEP_RULES = `- Every step has a non-empty instruction about its own screenshot, result and confirmation screens included.
- Every step has a "crop_hint".
- Include no picture data or other content that is not text.`;

/**
 * `number` is passed apart from `frame.index`, which has gaps when a frame without a picture was
 * left out. It has to follow the count used in the spans, because pairSteps matches the reply by
 * those numbers. A window title is told only after an application name.
 */
export function frameLabel(frame: SubmitFrame, number: number): string {
  const { app_name, window_title, mouse_x, mouse_y = 0, described, annotation } = frame;
  const marked = (mark: string, text?: string) => (text ? mark + text : '');
  // The pointer is tested against undefined, not for truth, so that a cursor at the left edge, x =
  // 0, is still told.
  return [
    LABEL_MARKS.start + number,
    app_name ? LABEL_MARKS.app + app_name + marked(LABEL_MARKS.title, window_title) : '',
    mouse_x === undefined ? '' : `${LABEL_MARKS.pointer}${mouse_x}, ${mouse_y})`,
    marked(LABEL_MARKS.described, described),
    marked(LABEL_MARKS.note, annotation),
  ].join('');
}

/**
 * Goes only into the requests that ask for a whole document. Later parts describe their smaller
 * reply in words.
 */
const SCHEMA = `Convert them into a JSON document that matches this schema exactly:
${JSON.stringify(GENERATION_SCHEMA, null, 2)}`;

/**
 * Both ends are included: first 13 and count 12 give "13 to 24".
 */
const rangeOf = ({ first, count }: FrameSpan) => `${first} to ${first + count - 1}`;

/**
 * The numbers asked for here are what pairByNumber subtracts `first` from. When they repeat or
 * fall outside the span, pairSteps has to place the steps by order alone.
 */
const countRule = (span: FrameSpan) =>
  `- Write exactly ${span.count} step(s), one per screenshot, in order, with "step_number" from ${rangeOf(span)}. Never merge steps, not even for screenshots that are nearly identical.`;

export function wholeSessionInstruction(span: FrameSpan): string {
  return `The ${span.count} screenshot(s) above show one procedure, in sequence. ${SCHEMA}

- Read all ${span.count} screenshot(s), emit "procedure_analysis" first, and then "steps".
${countRule(span)}
${STEP_RULES}
- "category" and "subcategory" stand at the root of the document.`;
}

/**
 * What this part says of the whole is used again: writeInParts hands its analysis to each later
 * part, and its title to the overview request.
 */
export function firstPartInstruction(span: FrameSpan): string {
  return `The screenshots above are the first part of one procedure; more follow in later parts. ${SCHEMA}

- Emit "procedure_analysis" first, and then "steps". It describes the whole procedure, although you see only ${span.count} screenshots: do not imply that it ends here.
- "title", "category" and "subcategory" stand at the root and describe the whole procedure.
- The ${span.count} screenshots above are steps ${rangeOf(span)}.
${countRule(span)}
${STEP_RULES}`;
}

/**
 * `written` must hold one entry for each earlier screenshot, failed parts included, since the list
 * is numbered by position. With 12 entries the span therefore starts at 13. Of the document's own
 * fields, writeInParts takes only the warnings from this reply.
 */
export function laterPartInstruction(span: FrameSpan, analysis: string, written: readonly ToldStep[]): string {
  return `PROCEDURE OVERVIEW
${analysis || FALLBACK_ANALYSIS}

STEPS ALREADY WRITTEN (context only; do not repeat them)
${renderPriorSteps(written)}

YOUR TASK
The ${span.count} screenshot(s) above are new. They are steps ${rangeOf(span)} and appear nowhere in the context. Write only those.
${countRule(span)}
- Do not re-emit, renumber, reword, summarise or blend in any step that is already written; those stay as they are. Begin at step ${span.first}.
- Continue as one procedure: do not introduce the task again or repeat its set-up, and refer back as a writer would.
${STEP_RULES}
- Write no "title", "overview", "category", "subcategory" or "procedure_analysis".
Reply with a JSON object that holds "steps", with ${span.count} object(s) of "step_number", "instruction", "notes", "from", "image_caption" and "crop_hint", and "warnings", a list of the cautions that these screenshots add, which is mostly empty.`;
}

export function overviewInstruction(steps: readonly ToldStep[], title: string): string {
  // An empty title makes the `&&` yield an empty text, so the sentence about the earlier title
  // disappears.
  return `What follows is the complete, finished list of the ${steps.length} steps of one procedure. No screenshots are included; the steps are final and must not change.

${renderPriorSteps(steps)}

Now that the whole procedure is known, write the fields of the document itself. Reply with a JSON object with exactly the keys "title", "overview", "category", "subcategory" and "tags", and nothing else. The overview says what the whole procedure accomplishes and the state in which it ends.${title && ` After its beginning alone it was called “${title}”: keep that where it names the whole, and else find a better title.`} Return no steps.`;
}

/** One line for a written step, and one for each run of steps that are only a picture. */
function renderPriorSteps(steps: readonly ToldStep[]): string {
  const written = steps.map(isWritten);
  const lines = steps.flatMap(({ instruction, notes }, at) => {
    if (written[at]) {
      const note = notes.trim();
      // The cut can fall inside a surrogate pair; toWellFormed replaces the half that is left, so
      // the request holds valid text.
      const shown = note.length > NOTE_MAX ? `${note.slice(0, NOTE_MAX).toWellFormed()}…` : note;
      return [`${at + 1}. ${instruction.trim()}`, ...(note ? [`   Note: ${shown}`] : [])];
    }
    // Only the last step of an unwritten run prints a line. The comparison is with false because
    // the place after the end is undefined, and a run at the end must still be closed.
    if (written[at + 1] === false) return [];
    // The run starts after the last written step, or at 0 when lastIndexOf gives -1. For written,
    // not, not, written, the second step prints nothing and the third finds `from` = 1 and prints
    // "2-3.".
    const from = written.lastIndexOf(true, at) + 1;
    return from === at
      ? `${at + 1}. (not written — screenshot only)`
      : `${from + 1}-${at + 1}. (not written — screenshots only)`;
  });
  return lines.join('\n');
}
