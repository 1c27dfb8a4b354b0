// What the model is told when it looks for procedures in what was said, and the forms of its replies.

import type { PlainRecord } from '../../../../shared/plain.ts';

/**
 * Opens both triage prompts, for one stretch and for several, so a change here reaches both.
 */
const TASK =
  'You read the timestamped transcript of a screen recording and mark where a procedure is performed on screen, so that it can be written up as step-by-step SOPs. The transcript is automatic, and words in it may be misheard ("match" for "batch"): go by what makes sense.';

/**
 * These key names must match FINDINGS below and what readTriage looks up. The reason is asked for,
 * but the reader takes only start and end from a detour.
 */
const ENTRY =
  '"procedures": [{"title": "the task", "start": seconds, "end": seconds}], "detours": [{"start": seconds, "end": seconds, "reason": "a few words"}]';

/**
 * Shared by the triage rules and the split prompt, so that both draw the line between two tasks in
 * the same place.
 */
const NEW_TASK_EXAMPLE = 'Example: creating a user, then creating a group and adding that user to it, are two tasks.';

/**
 * Transcript lines carry only the time at which they begin, hence the last rule: if a task's last
 * line begins at 52 and the next at 60, the task ends at 60. Without it the model would tend to
 * give 52 and lose what happens during that line.
 */
const RULES = `Procedures:
- Give one range for each task, not for each phase. A task is one goal that the presenter works toward. All its phases belong to one range, from the first move toward it to the confirmed result. Never split one task.
- A task that is shown twice is one task: mark only the showing that is more complete, and leave out the other.
- Return several ranges only for clearly separate tasks with different goals. A new task starts when the presenter finishes one result and starts on another ("one other thing", "now let's also", "next we'll"), even in the same tool and even when the second task uses what the first one made. ${NEW_TASK_EXAMPLE}
- Be inclusive at the edges. But tidying up beforehand (closing other tabs or windows, clearing the desktop, getting the meeting or the recording ready) is not a move toward the task.
- Leave out only greetings, asking whether the screen is visible, scheduling, signing off, and long talk with no work on screen.

Detours:
- A detour is a stretch inside a task where the presenter wanders off: opens or looks at something unrelated, checks something and changes nothing, or says that it is not needed.
- It is a detour only if the task would be complete and correct without it. When unsure, it is not a detour: a missing real step is worse than an extra one.
- Questions and tangents while the screen does nothing are not detours, and may stay inside the range.

Use only times from the transcript. Each is that at which its line begins: a task ends where the line after its last one begins, or with the excerpt.`;

/**
 * For one stretch, with the findings at the top level of the reply, where parseTriage expects
 * them. The request for a left-out stretch is built on the same one.
 */
export const TRIAGE_SYSTEM = `${TASK}
Reply with only JSON: {${ENTRY}, "notes": "one sentence"}.

${RULES}`;

/**
 * The excerpt_1 form of the keys has to agree with regionsTriageSchema and with the pattern by
 * which the reply is read. Judging each excerpt on its own is the general rule; for one without
 * new screen states, the request text adds an exception.
 */
export const TRIAGE_MULTI_SYSTEM = `${TASK}
You are given several excerpts of one recording, each where the screen shows sustained new activity. Judge each on its own, as if there were no other; a procedure never runs from one excerpt into another.
Reply with only JSON that has one entry for every excerpt, keyed excerpt_1, excerpt_2 and so on: {"excerpt_1": {${ENTRY}}, "notes": "one sentence"}.

${RULES}`;

/**
 * Sent in the message and not in the system prompt. With several excerpts it stands once, ahead of
 * them. It leans toward finding something: an empty list needs clear narration.
 */
export const REGION_RULE =
  'A procedure is any sequence of actions in an application that another person could follow as steps, including a demonstration of how to use a product or tool, whatever it is about and whatever was announced earlier. Mark the procedure or procedures performed here, and trim the talk before and after. Return an empty procedures list only if the narration makes clear that no one is carrying out actions in an application, for example while presenting or walking through slides.';

/**
 * Put in front of the ordinary request text, which still contains REGION_RULE. This one leans the
 * other way, so doubt gives an empty list, and that is read as a valid finding of nothing rather
 * than as a failed reply.
 */
export const GAP_RULE =
  'This stretch lies inside a longer excerpt whose procedures were already marked, and it was left out. Mark a procedure here only if someone clearly carries out a task in an application in this stretch, with real actions toward a result that can be named. If it shows once more a task that is marked already, however it is worded, or if it is talk, a demonstration of something already done, getting ready or a detour, or if you are unsure, return an empty procedures list: that is the right answer whenever it is not clearly a procedure.';

/**
 * Added to the same joint request for its second and last try.
 */
export const ASK_AGAIN_EACH =
  'Your last answer could not be read, or left an excerpt without an entry. Answer again with ONLY the JSON object described: one entry, with its "procedures" list (empty if none), for EVERY excerpt.';

/**
 * One task must still come back as one entry, because parseSplit takes an empty list for no answer
 * at all. Time order is asked for, but the reader sorts anyway.
 */
export const SPLIT_SYSTEM = `You check whether one stretch of a screen recording, given as its timestamped transcript, covers more than one task.
A task is the work toward one result. Everything toward the same result is one task, however long it is: opening the tool, finding the setting, filling in the form, confirming it.
Showing the same task once more is no new task. A new task starts when that result is done and the presenter starts working toward a different result, even in the same tool and even when the new result uses the first. ${NEW_TASK_EXAMPLE}
Reply with only JSON: {"tasks": [{"title": "the result, in 3 to 8 words", "start": seconds, "end": seconds}]}, in time order, with one entry if it is one task. Use only times from the transcript.`;

/**
 * The numbers are those that buildHintRequest writes before the titles, from 1. Choosing none
 * should come back as an empty match list, which parseHint keeps apart from an unreadable reply.
 */
export const HINT_SYSTEM = `You match a request against the procedures that were found in a screen recording.
The person asked for part of the recording in their own words. Each procedure has a number, a title, its time range and what was said during it.
What was said is an automatic transcript, and words in it may be misheard ("match" for "batch").
Choose the procedures that the request asks for: every one that it covers, and only those. A request for one task matches that task and not its neighbours.
If no procedure is what the request asks for, choose none. Never pick the closest one just to pick something.
Reply with only JSON: {"match": [the chosen numbers], "why": "one short sentence"}.`;

// The schemas set no bounds: every limit is applied by the code that reads the reply.
const TEXT = { type: 'string' };
const NUMBER = { type: 'number' };
/**
 * Describes a list in a schema. The listOf that the readers import from plain.ts is another
 * function, which works on values.
 */
const listOf = (items: PlainRecord) => ({ type: 'array', items });
/**
 * Whatever is passed in becomes required, and other keys are ruled out. A field added to a schema
 * must therefore also be asked for in its prompt, or the two contradict each other.
 */
const obj = (properties: PlainRecord) => ({
  type: 'object',
  additionalProperties: false,
  required: Object.keys(properties),
  properties,
});

const PROCEDURE = obj({ title: TEXT, start: NUMBER, end: NUMBER });
const FINDINGS = { procedures: listOf(PROCEDURE), detours: listOf(obj({ start: NUMBER, end: NUMBER, reason: TEXT })) };

export const TRIAGE_SCHEMA = obj({ ...FINDINGS, notes: TEXT });
export const SPLIT_SCHEMA = obj({ tasks: listOf(PROCEDURE) });
export const HINT_SCHEMA = obj({ match: listOf({ type: 'integer' }), why: TEXT });

/**
 * Names each excerpt as a required key instead of using a list, so leaving one out breaks the
 * schema. A count of 2 requires excerpt_1, excerpt_2 and notes.
 */
export function regionsTriageSchema(count: number): PlainRecord {
  const excerpts = Array.from({ length: count }, (_, at) => [`excerpt_${at + 1}`, obj(FINDINGS)]);
  return obj({ ...Object.fromEntries(excerpts), notes: TEXT });
}

export const jsonFormat = (schema: PlainRecord): PlainRecord => ({ format: { type: 'json_schema', schema } });
