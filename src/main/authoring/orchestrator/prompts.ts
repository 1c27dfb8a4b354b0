// What the model is told when it writes an SOP from a text.

import { generationDirective, noHintsDirective } from '../../../shared/languages.ts';
import { HEADINGS_BETWEEN, SOURCE_MARKS } from '../../../shared/source-text.ts';
import type { KnownFacts, ModelStep } from '../../shell/ai/model-sop.ts';
import template from './template_a.json' with { type: 'json' };

export interface Style {
  language: string;
  generateHints: boolean;
  /** The source's own revision history goes into `source_changelog_raw`, not into steps. */
  detectChangelog: boolean;
}

export interface Prompt {
  system: string;
  content: string;
}

/** What a run knows about the document that it writes. */
type Writing = Style & KnownFacts;

export interface Portion {
  text: string;
  /** "2/5" */
  label: string;
  startNumber: number;
  /** The headings under which it goes on. */
  under?: readonly string[];
}

const SOURCE_SHOWN_FOR_DETAILS = 3000;

const SYSTEM_PROMPT = `You are the orchestrator of Ostrel, a documentation platform. You turn raw input into a structured JSON document that matches the given schema exactly.

Rules:
- Reply with valid JSON alone: no explanations, no markdown, no code blocks.
- Leave out no required field.
- Number the steps 1, 2, 3 and so on, in order.
- Keep every step of the source. Never summarise, combine or skip: a source with 50 steps yields 50, one with 100 yields 100. Every distinct action or instruction that really stands in the source becomes a step of its own.
- Be faithful. Use only what the input gives. Invent no steps, sub-steps, actions or details. Never expand one instruction into a sub-procedure. Add no setup, navigation, verification or clean-up steps that were not given. Never treat the input as a starting point for a procedure that you imagine.
- Keep proportion. The number of steps follows the amount of content: a short note or a single instruction becomes about one step that carries it. For example, "Update the password in the password manager" is one step, not a walk through opening, finding, editing, saving and confirming. This is no licence to merge real steps: several distinct actions stay separate steps. Cover the input faithfully, neither inflating nor collapsing it.
- The input may hold "[SCREENSHOT N]" markers for embedded pictures. Each picture usually goes with a distinct step. Keep each marker exactly as written, such as "[SCREENSHOT 5]", in that step's notes. Never drop a step because the text around its picture is brief: the picture is the step's content.
- Keep instructions short without leaving anything out.
- Whatever the source says beside an instruction stands in the "notes" of its step, word for word and line by line: commands, sample text, tables, values and cautions, with any marker in the same notes.
- Give the top-level "warnings" list one to three short cautions for the whole procedure (risky permissions, irreversible actions, data that cannot be brought back), carrying over the source's own cautions; leave it empty only when there truly are none. None of this permits invented steps or details.
- Infer a fitting title and overview from the context when the input does not state them. "author" and "department" are as given; when they are not given, whoever the input names as its author or owner, and their department, else an empty string.
- "tags" holds at most 5 specific keywords tied to the subject and purpose of the document: the main software, system or task that it documents. Take them from the title, the overview and the goal, not from interface elements met in passing. Good keywords name applications, products, systems and the particular action or workflow. Leave out incidental interface and navigation elements (the start menu, the task bar, the desktop, a file browser used only to get somewhere, generic buttons, dialogs and menus, other shell elements) unless one of them is itself the subject. For example, a procedure for a vendor's driver-update tool gets the tool's name and "driver updates", not the start menu from which it is opened. No duplicates. Names keep their natural display casing. Do not pad the list to 5: two or three precise keywords beat five padded ones. Avoid filler such as general, document, procedure, guide, steps, tutorial or how-to.`;

const TIPS_DIRECTIVE = `Where a reader could go wrong, add a one-sentence tip to the step's notes (a default to keep, a value to write down, the consequence of a choice), taken from what the source says or makes plain.`;

/** For a portion in both passes. */
const EXTRACTOR_RULES = `You are the step extractor of Ostrel. You receive one portion of a larger document, and answer with a JSON list of its steps.

Rules:
- Each record has "step_number" (integer), "instruction" (text) and "notes" (text, may be empty).
- Reply with the JSON list alone: no explanations, no markdown, no code blocks.
- Be faithful. Write only the actions present in the portion, and invent or expand nothing: a brief instruction is one step.
- Whatever the portion says beside an instruction stands in the notes of its step, word for word and line by line: commands, sample text, tables, values and cautions.
- Explanations, definitions, footnotes, headings and the entries of a menu are no steps.
- The text may hold "[SCREENSHOT N]" markers. Each picture usually goes with a distinct step: put the marker into that step's notes. A short instruction followed by a picture is a complete step and is never skipped for being brief.
- Number from the given "START_NUMBER".`;

const FIRST_PASS_RULES = `- Keep every step. Never summarise or combine. Every distinct action that really stands in the portion gets a record of its own.
- A line "${SOURCE_MARKS.under}…" names the headings under which the portion goes on. They tell what its first lines are about, and are no steps.
- Extract every step through to the portion's last line, including any later section that it holds, such as a removal, uninstall or troubleshooting procedure. A step without a marker counts the same as one with a marker.`;

const SECOND_PASS_RULES = `- Most steps have been written already, and are listed first. Answer with only those of the portion that the list lacks, in whatever words. When it has them all, which is the usual case, the answer is an empty list: [].`;

const CHUNK_CHANGELOG_SKIP_DIRECTIVE = `When a portion is the document's own change log, version history, revision history or document-control table (a list of earlier versions with dates and descriptions of what changed, such as "1.2 | 2024-03-14 | Added the rinse step"), write no steps for it and skip it whole: it is metadata, not a step of the procedure.`;

const CHANGELOG_DETECTION_DIRECTIVE = `THE IMPORTED DOCUMENT'S CHANGE HISTORY
- The source may hold its own change log, version or revision history or document-control section: a list of earlier versions, each with a version or revision number, a date and a description of the change, often a table with a title such as Revision History, Change Log, Document History or Rev.
- When there is one, turn it into no steps and fold it into neither the overview nor any step. Copy its text verbatim into a top-level text field "source_changelog_raw".
- When there is none, leave "source_changelog_raw" out or set it to null. Never invent, summarise or compose one, and never take ordinary numbered procedure steps for a change history.
- Be cautious: only a clearly marked history of earlier versions counts. When in doubt, leave the text as ordinary content rather than risk losing a real step.`;

const directives = ({ language, generateHints }: Style) => [
  generationDirective(language),
  generateHints ? TIPS_DIRECTIVE : noHintsDirective(),
];

const documentSystemText = (style: Style): string =>
  [SYSTEM_PROMPT, ...directives(style), ...(style.detectChangelog ? [CHANGELOG_DETECTION_DIRECTIVE] : [])].join('\n');

const portionSystemText = (style: Style, isSecondPass: boolean): string =>
  [
    EXTRACTOR_RULES,
    isSecondPass ? SECOND_PASS_RULES : FIRST_PASS_RULES,
    ...(style.detectChangelog ? [CHUNK_CHANGELOG_SKIP_DIRECTIVE] : []),
    ...directives(style),
  ].join('\n');

/** Only what the user has set: the document may say more about itself. */
function schemaAndFacts({ author, department, assumed = [] }: KnownFacts): string {
  const facts = [
    ...(author && !assumed.includes('author') ? [`AUTHOR: ${author}`] : []),
    ...(department && !assumed.includes('department') ? [`DEPARTMENT: ${department}`] : []),
  ];
  return [`SCHEMA:\n${JSON.stringify(template, null, 2)}`, ...(facts.length > 0 ? [facts.join('\n')] : [])].join(
    '\n\n',
  );
}

const numbered = (instructions: readonly string[]) =>
  instructions.map((instruction, at) => `${at + 1}. ${instruction.replace(/\s+/g, ' ').trim()}`).join('\n');

export const forDocument = (text: string, run: Writing): Prompt => ({
  system: documentSystemText(run),
  content: `Convert the following input into a JSON document that matches the schema.

${schemaAndFacts(run)}

${SOURCE_MARKS.input}
${text}

${SOURCE_MARKS.closing}: no preamble, explanation or code fences. However short or unusual the input is (a single line, a link, an e-mail address), still return a valid document that carries the text in at least one step.`,
});

export const forPortion = ({ text, label, startNumber, under = [] }: Portion, style: Style): Prompt => ({
  system: portionSystemText(style, false),
  content: `START_NUMBER: ${startNumber}
${under.length > 0 ? `${SOURCE_MARKS.under}${under.join(HEADINGS_BETWEEN)}\n` : ''}
${SOURCE_MARKS.portion}${label}) — extract every step of it, from its first line to its last:
${text}`,
});

/** `written` are the steps that the first pass made of the whole portion. */
export const forMissedPart = (missed: Portion & { written: readonly ModelStep[] }, style: Style): Prompt => ({
  system: portionSystemText(style, true),
  content: `START_NUMBER: ${missed.startNumber}

These steps have been written already:
${numbered(missed.written.map(({ instruction }) => instruction))}

Which steps of this part of their source are not among them?

${SOURCE_MARKS.portion}${missed.label}):
${missed.text}`,
});

export const forDetails = (text: string, instructions: readonly string[], run: Writing): Prompt => ({
  system: documentSystemText(run),
  content: `All steps of a large document have been written and are listed below. Write only the document metadata (title, overview, department, tags, warnings) for the whole procedure, with an overview that covers every part of it, from the first step to the last.

Return a JSON object that matches the schema but has an empty steps list.

${schemaAndFacts(run)}

${SOURCE_MARKS.writtenSteps}${instructions.length}):
${numbered(instructions)}

${SOURCE_MARKS.beginning}, for its title, its purpose and any revision history:
${text.slice(0, SOURCE_SHOWN_FOR_DETAILS)}`,
});
