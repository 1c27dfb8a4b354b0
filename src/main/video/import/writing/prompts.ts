// What the model is told when it writes the steps of a recording, and when it reads them over.

import { HIDDEN_RULE } from '../../../shell/ai/hidden-rule.ts';

/**
 * Holds the system prompts of the writing stage, put together from shared pieces so that passes
 * with the same duty get the same wording. The prompt for drafting turns stills into steps; the
 * others clean, split or title those steps as text. Each prompt spells out the JSON that its
 * reader expects, so a field renamed here must be renamed in that reader as well. Several limits
 * in the wording are also applied in code, by the readers of the replies. The prompts for drafting
 * and for the short rereading also count in the token estimate made before writing, so making them
 * longer leaves less room for frames.
 */
const HEAD_FIELDS =
  '"title": "3 to 8 words naming the subject and the outcome", "purpose": "1 to 2 sentences", "overview": "2 to 3 sentences", "tags": ["…"]';
/**
 * "from" is a list because a merged step names all its sources, such as [3, 4]. An entry with an
 * empty list or without an instruction makes stepTaker refuse the whole reply.
 */
const STEPS_FIELD = '"steps": [{"from": [1], "instruction": "…", "notes": ""}]';

/**
 * Goes into each prompt of this stage that asks for a title and its companions. The cleanup prompt
 * asks for none and leaves it out.
 */
export const TAGS_RULE = `Tags: "tags" holds up to 5 specific keywords for what the procedure is for: topic nouns that name the application, product or system that it documents, and the task ("Payroll", "User accounts", "Password reset"). Two or three precise keywords are better than five padded ones.
- No incidental navigation ("Start menu", "Taskbar", "Desktop", "OK button"), unless that is the subject.
- No filler words ("general", "procedure", "guide", "steps", "how-to").
- Never a step, an action or a verb ("Click Save", "Open settings").
- Never anything that identifies a machine, a person or a place on screen: server or computer names ("SRV01"), domain names ("corp.example.com"), URLs, IP addresses ("10.0.0.5"), user names, e-mail addresses, file or folder paths.
- Names keep their display casing ("DNS", not "dns"). Never name a product that the steps do not name.`;

/**
 * An entry is wanted even for a skipped frame, because writeSteps takes a frame that no entry
 * names as unanswered and the SOP then gets a notice. Several entries may share a number:
 * foldBatch keeps the second as a step of its own unless its wording is close to the one before.
 * The "listed last steps" are the up to 4 earlier instructions that the request for a later batch
 * begins with. This prompt is sent again with every batch, so its length is paid for each time.
 */
export const GEN_SYSTEM = `You write step-by-step SOPs from a screen recording for Ostrel, a documentation platform.

INPUT
You get stills in time order. Each was kept because the screen changed, so each shows the result of one user action. Each is labelled with its number, its time and the narration around it. The narration is an automatic transcript, and words in it may be misheard ("match" for "batch"): what the screen shows wins.
${HIDDEN_RULE}

ONE STEP PER FRAME
- Write an entry for each frame, in order, under its frame number.
- The action of a frame is what changed between the previous frame and this one. When a frame shows two completed changes, name both in one sentence.
- An action that is only said, such as a last Save that changes nothing on the screen, gets a further entry of its own, under the number of the frame with which it is said.
- Set "skip" to true only when you are sure that nothing was done in the frame: the same screen, a scroll, a notification, a loading screen, the presenter only talking. When unsure, write the step: a missing real step is worse than a slightly redundant one.
- Write no filler steps, such as looking over the screen.

WHAT COUNTS AS AN ACTION
Go by evidence, not by what is visible. Evidence is: a field's content shows up or changes, a field gains focus, a menu or dialog opens or closes, a selection or checkbox changes, a button's result shows, the screen reaches a new state, or the narration says that the presenter is doing it now.
- Typing a value counts, even when the same value is visible elsewhere on screen.
- A value that only sits on screen untouched is no step: a default left as it was, an existing list entry, text in another panel.
- When the evidence is ambiguous, keep the step.
- The controls of the screen recorder and of the meeting are never part of the procedure.
- Skip an action that the listed last steps already cover.
- Housekeeping is no step: tidying before the task (closing tabs or windows, clearing the desktop), arranging the recording or the meeting, and anything after the result is confirmed.
- One action is one step. Clicking into a field and typing into it is one step. A value typed across several frames is one step: write it once, with the full value, at the frame where it is finished, and skip the frames with partial typing. A shortcut that opens the box being typed into belongs to the same step.

STYLE: A QUICK-REFERENCE CARD
- Begin with the verb. Write one sentence, usually of 6 to 14 words.
- Name the control exactly as it is labelled, without quotation marks. Give its location only when that helps to find it.
- Put a typed value in quotation marks. When it belongs only to the case that is shown (a name, an address, an order number), say what is to be typed, and give the value as an example: Type the customer's e-mail address, such as "ada@example.com", in E-mail.
- No preamble and no narration. Do not restate the result unless the user must check it.
- Write only the finished sentence: never think aloud, hedge or correct yourself.
- "notes" holds a short tip or caution, of at most 20 words, only when the narration gives a reason or a warning worth keeping. Otherwise it is empty.

OUTPUT
Reply with only valid JSON, no markdown, with an entry for each frame:
{"steps": [{"frame": 1, "skip": false, "instruction": "…", "notes": ""}]}`;

/**
 * Used for a part that came out of the rereading without a complete head. Its reply is read by
 * readHead, and finishSop refuses one without a title.
 */
export const FINISH_SYSTEM = `You finish an SOP whose steps are already written. Base your answer on the steps as a whole, not on the first step. Reply with only JSON: {${HEAD_FIELDS}}.
${TAGS_RULE}`;

/**
 * Ends at number 2 because CLARITY_SYSTEM goes on with a rule 3. Neither rule rests on the model
 * alone: removals are held to dropLimit, and a merge that isOneTypingAction does not confirm is
 * turned back into its draft steps.
 */
const REMOVE_AND_MERGE = `1. REMOVE a step that is not part of the procedure: housekeeping or incidental noise, such as closing other browser tabs or windows, tidying the desktop, starting the browser or the application, or arranging the recording or the meeting. The way to the right page inside the application ("Click Customers") belongs to the procedure: keep it.
2. MERGE neighbouring steps, only when they are one typing action captured mid-completion: a value typed in parts, clicking into a field and then typing into it, or a shortcut that opens a box and typing into that box. Never merge clicks on different controls or screens, or typing into different fields: each keeps its own step and its own screenshot.`;

/**
 * These sentences match the checks in stepTaker: a number out of order or used twice refuses the
 * reply, as does one outside the range shown. "As they are shown" matters in a window, where the
 * first step may be number 27 and an answer counted from 1 would be refused.
 */
const KEEP_THE_REST =
  'Every other step stays as written. Add no step, reorder none, and merge none with a step that is not next to it. Each output step lists in "from" the numbers of the input steps that it comes from, as they are shown. A merged step states the completed action once.';

/**
 * For lists of up to 30 steps, where one reply cleans, splits and titles. Asking for the head here
 * spares a separate title request when title, purpose and overview come back filled. parseClarity
 * refuses a reply with more than 4 procedures.
 */
export const CLARITY_SYSTEM = `You review the draft steps of an SOP that was written from a screen recording. Read them as a whole and return a cleaned version. Only three changes are allowed:
${REMOVE_AND_MERGE}
3. SPLIT the list into separate procedures when it is two or more distinct tasks stitched together, each with its own result. Steps toward one result stay one procedure, however many there are.

${KEEP_THE_REST}

${TAGS_RULE}

Reply with only JSON, with one procedure unless you split the list:
{"procedures": [{${HEAD_FIELDS}, ${STEPS_FIELD}}]}`;

/**
 * Asks for bare steps, since one window cannot know the subject of the whole; the titles come
 * later, from the split or from finishSop. The place named in the request is START, middle or END.
 */
export const CLEANUP_SYSTEM = `You review one stretch of the draft steps of a longer SOP that was written from a screen recording, and return a cleaned version of that stretch. Only two changes are allowed:
${REMOVE_AND_MERGE}

The stretch is only part of the procedure: do not split it and do not give it a title. The request tells you where it sits in the procedure; housekeeping is most often at the start.
${KEEP_THE_REST}

Reply with only JSON: {${STEPS_FIELD}}`;

/**
 * The three steps and the 6 procedures repeat SPLIT_MIN_PART_STEPS and SPLIT_MAX_PARTS and must
 * change with them. Going past either does not refuse the reply, as joinSmallBlocks joins the
 * blocks; a gap or an overlap between procedures does.
 */
export const SPLIT_STEPS_SYSTEM = `You read the steps of an SOP as a whole and say where it is two or more distinct tasks stitched together, each with its own result.
- Most step lists are one procedure. Steps toward one result stay one procedure, however many there are: reaching the right screen, filling in a form, saving, checking the result, reviewing it, and exporting or sharing it all belong to the same task.
- Split only where one result is finished and the following steps work toward a different result.
- A part has at least three steps. A short tail of checking or tidying belongs to the task before it.

${TAGS_RULE}

Reply with only JSON. The procedures stand in order and cover every step exactly once; "first" and "last" are step numbers. Give one procedure unless you split the list, and at most 6:
{"procedures": [{${HEAD_FIELDS}, "first": 1, "last": 12}]}`;
