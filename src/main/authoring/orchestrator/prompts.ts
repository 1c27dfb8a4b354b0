// What the model is told when it writes an SOP from a text.

import { generationDirective, noHintsDirective } from '../../../shared/languages.ts';
import { writeNumbered } from '../../../shared/numbered-source.ts';
import { numbersOf, type SourceLine } from '../../../shared/source-lines.ts';
import { HEADINGS_BETWEEN, SOURCE_MARKS } from '../../../shared/source-text.ts';
import { HIDDEN_RULE } from '../../shell/ai/hidden-rule.ts';
import type { KnownFacts, ModelStep } from '../../shell/ai/model-sop.ts';
import { PIECES_RULE } from '../../shell/ai/named-pieces.ts';
import type { Portion } from './portions.ts';
import type { Aimed, Written } from './put-together.ts';
import template from './template_a.json' with { type: 'json' };

/**
 * What each request is told about the form of its answer. `systemText` reads all three fields, so
 * a change here reaches the system text of whole documents, portions, missing pieces and details
 * alike. `forPortion` and `forMissing` take nothing more than this, while `forDocument` and
 * `forDetails` also need the facts in `Writing`, because they ask for a title, an author and an
 * overview.
 */
export interface Style {
  language: string;
  /**
   * False does not just leave the tips out: `noHintsDirective()` then takes the place of
   * `TIPS_DIRECTIVE`.
   */
  generateHints: boolean;
  /** The source's own revision history goes into `source_changelog_raw`, not into steps. */
  detectChangelog: boolean;
}

/**
 * One request to the model. `system` holds the standing rules and depends on the `Style` alone, so
 * all portions of a run share it. What differs from request to request stands in `content`: the
 * source lines, the start number, the steps written so far, the schema and the facts.
 */
export interface Prompt {
  system: string;
  content: string;
}

/** What a run knows about the document that it writes. */
type Writing = Style & KnownFacts & Pick<Aimed, 'isAddition'>;

/**
 * Counted in characters of the lines' own text, without the piece numbers that `writeNumbered`
 * adds. It limits the beginning that `forDetails` shows, not the cautions and named pieces, which
 * are shown however far down they stand.
 */
const SOURCE_SHOWN_FOR_DETAILS = 3000;

/** For every request that writes steps. */
const PLACES_RULES = `- What tells nobody to do anything is no step, and needs none: why something is done, how a thing works, where it lies, definitions, footnotes, the entries of a menu. When it helps with one step, it stands in the notes of that step, also when it comes from another section.
- A top-level list "headings" holds the pieces that only head a section, marked with "#" or not: {"number": 7, "text": "Checking the seal"}. They stay above the steps of their sections by themselves: repeat them in no step. There are three exceptions: the heading that became the title belongs to "elsewhere"; one that is itself an instruction, with nothing under it that says how, is a step; and where you move the whole text of a section to another place, its heading goes there too, into the text ("Where the filters are: shelf B4") and with its number.
- What the source numbers as one step stays one, with the parts that it letters.
- A caution stands in the notes of the step that it is about. What it tells to do before that step ("Let it cool for an hour") is a step of its own, and then the notes tell only the danger.
- Where the text means another step by its number ("repeat 2 to 4", "start again with step 1 of the preparation"), a mark takes the place of that number, in every field: it holds the number and the piece in which that step begins, as in "repeat [STEP 2 {14}] to [STEP 4 {17}]". The reader sees that step's own words there, in quotes. Only a step whose piece you are not shown keeps its bare number, or the mark that the text has there already.
- A piece that stands in several places is named in each. A greeting, thanks, a page number, the links of a web page or the name of a file ("--- pump.docx ---") say nothing about the procedure: leave them out, and name them in a list "omitted".
- ${HIDDEN_RULE}`;

/**
 * Used by `forDocument` and, for the metadata alone, by `forDetails`, whose content then asks for
 * an empty "steps" list. `PIECES_RULE` and `PLACES_RULES` also stand in `EXTRACTOR_RULES`, so that
 * a document read in portions names its pieces in the same way as one read whole. The promise that
 * unnamed pieces are added to the overview is kept by `putTogether`, which joins `kept.beside` to
 * it. Change the names of these lists only together with the code that reads them.
 */
const SYSTEM_PROMPT = `You are the orchestrator of Ostrel, a documentation platform. You turn raw input into a structured JSON document that matches the given schema exactly.

Rules:
- Reply with valid JSON alone: no explanations, no markdown, no code blocks. When you have to decline, reply {"steps": []}: no step holds your own words to the user.
- Leave out no required field.
- Number the steps 1, 2, 3 and so on, in order.
- Keep every step of the source. Never summarise, combine or skip: a source with 50 steps yields 50, one with 100 yields 100. Every distinct action or instruction that really stands in the source becomes a step of its own.
- Be faithful. Use only what the input gives. Invent no steps, sub-steps, actions or details. Never expand one instruction into a sub-procedure. Add no setup, navigation, verification or clean-up steps that were not given. Never treat the input as a starting point for a procedure that you imagine.
- Keep proportion. The number of steps follows the amount of content: a short note or a single instruction becomes about one step that carries it. For example, "Update the password in the password manager" is one step, not a walk through opening, finding, editing, saving and confirming. This is no licence to merge real steps: several distinct actions stay separate steps. Cover the input faithfully, neither inflating nor collapsing it.
- The input may hold "[SCREENSHOT N]" markers for embedded pictures. Each picture usually goes with a distinct step. Keep each marker exactly as written, such as "[SCREENSHOT 5]", in that step's notes. Never drop a step because the text around its picture is brief: the picture is the step's content.
- Keep instructions short without leaving anything out.
- Whatever the source says beside an instruction stands in the "notes" of its step, word for word and line by line (translated as closely when the input is in another language): commands, sample text, tables, values and cautions, with any marker in the same notes.
${PIECES_RULE}
${PLACES_RULES}
- All else that is no step belongs to the overview, each section under its own name ("Spare parts: …"). Only tables and forms to fill in read badly there: put their numbers into "explains", and write nothing. They stay where they are, under their heading and word for word.
- "elsewhere" holds the numbers of the title, of the author and other facts about the document, of what the overview tells, and of the cautions among the "warnings". Name a piece there only when nothing of it is left out: what you name nowhere is added to the overview as it is written.
- Give the top-level "warnings" list one to three short cautions for the whole procedure (risky permissions, irreversible actions, data that cannot be brought back), carrying over the source's own cautions; leave it empty only when there truly are none. None of this permits invented steps or details.
- The overview tells the purpose and the scope in one to three sentences, and then whatever else the source says about the whole procedure, however long that is. Infer a fitting title and overview from the context when the input does not state them. "author" and "department" are as given; when they are not given, whoever the input names as its author or owner, and their department, else an empty string. When others are given than the input names, the overview tells whom it names.
- "tags" holds at most 5 specific keywords tied to the subject and purpose of the document: the main software, system or task that it documents. Take them from the title, the overview and the goal, not from interface elements met in passing. Good keywords name applications, products, systems and the particular action or workflow. Leave out incidental interface and navigation elements (the start menu, the task bar, the desktop, a file browser used only to get somewhere, generic buttons, dialogs and menus, other shell elements) unless one of them is itself the subject. For example, a procedure for a vendor's driver-update tool gets the tool's name and "driver updates", not the start menu from which it is opened. No duplicates. Names keep their natural display casing. Do not pad the list to 5: two or three precise keywords beat five padded ones. Avoid filler such as general, document, procedure, guide, steps, tutorial or how-to.`;

/**
 * The last clause keeps the tips within the rule to be faithful: a tip draws out what the source
 * holds and adds no knowledge from elsewhere.
 */
const TIPS_DIRECTIVE = `Where a reader could go wrong, add a one-sentence tip to the step's notes (a default to keep, a value to write down, the consequence of a choice), taken from what the source says or makes plain.`;

/** For a portion in both passes. */
const EXTRACTOR_RULES = `You are the step extractor of Ostrel. You receive one portion of a larger document, and answer with its steps: {"steps": […], "headings": […], "explains": […], "omitted": […], "elsewhere": […], "warnings": […]}.

Rules:
- Each step is a record with "step_number" (integer), "instruction" (text), "notes" (text, may be empty) and "from" (list of integers).
- Reply with the JSON record alone: no explanations, no markdown, no code blocks.
${PIECES_RULE}
${PLACES_RULES}
- What is no step and helps with none of this portion needs no words of yours: put its numbers into "explains". It stays where it is, under its heading and word for word. Use that only for text in the language that you write in.
- Be faithful. Write only the actions present in the portion, and invent or expand nothing: a brief instruction is one step. A portion that only explains has none: then "steps" is an empty list.
- "warnings" repeats, each in a short sentence, the portion's cautions about what is dangerous or can't be undone. Mostly it is an empty list.
- Whatever the portion says beside an instruction stands in the notes of its step, word for word and line by line (translated as closely when the input is in another language): commands, sample text, tables, values and cautions.
- The text may hold "[SCREENSHOT N]" markers. Each picture usually goes with a distinct step: put the marker into that step's notes. A short instruction followed by a picture is a complete step and is never skipped for being brief.
- Number from the given "START_NUMBER".`;

/**
 * Follows `EXTRACTOR_RULES` in `forPortion`. "elsewhere" is narrower here than in `SYSTEM_PROMPT`,
 * because a portion writes no title or overview: the numbers named here let `forDetails` show
 * those pieces later, even when they lie beyond the beginning of the source. The line about
 * headings takes its wording from `SOURCE_MARKS.under`, the constant that `underLine` writes, so
 * that the rule and the line it speaks of can't drift apart.
 */
const FIRST_PASS_RULES = `- Keep every step. Never summarise or combine. Every distinct action that really stands in the portion gets a record of its own.
- "elsewhere" holds only the numbers of what speaks about the whole document, such as its title, author, purpose and scope: the overview tells that.
- A line "${SOURCE_MARKS.under}…" names the headings under which the portion goes on. They tell what its first lines are about, and are no steps.
- Extract every step through to the portion's last line, including any later section that it holds, such as a removal, uninstall or troubleshooting procedure. A step without a marker counts the same as one with a marker.`;

/**
 * Takes the place of `FIRST_PASS_RULES` in `forMissing`. The two must not be sent together: the
 * first pass asks for every step of the portion, and the model would write the listed ones again.
 * An empty "steps" list is a proper answer here, since a missing piece may be a mere explanation.
 */
const SECOND_PASS_RULES = `- Most steps have been written already, and are listed first. Some pieces were left out of them: their numbers are given. Write only the steps that these pieces tell. A missing piece that tells nobody to do anything needs no step: it will stand in the notes as it is. When none of them is a step, "steps" is an empty list.`;

/**
 * Asks for the numbers of the pieces and not for a copy, so the history reaches
 * `source_changelog_raw` in the source's own words: `putTogether` looks the lines up by these
 * numbers. When it is not sent, a history that is found anyway goes into the overview.
 */
const HISTORY_DIRECTIVE = `THE IMPORTED DOCUMENT'S CHANGE HISTORY
- The source may hold its own change log, version or revision history or document-control section: a list of earlier versions, each with a version or revision number, a date and a description of the change, often a table with a title such as Revision History, Change Log, Document History or Rev.
- When there is one, turn it into no steps and fold it into neither the overview nor any step. Put the numbers of its pieces, its title among them, into a top-level list "history".
- When there is none, leave "history" out. Never take ordinary numbered procedure steps for a change history.
- Be cautious: only a clearly marked history of earlier versions counts. When in doubt, treat the text as ordinary content rather than risk losing a real step.`;

/**
 * Both entries are present in each request. They come after the rules, since they say in which
 * language and with what additions the rules are to be carried out.
 */
const directives = ({ language, generateHints }: Style) => [
  generationDirective(language),
  generateHints ? TIPS_DIRECTIVE : noHintsDirective(),
];

/**
 * The order of `rules` counts: the rules of a pass begin with "- " and carry on the list with
 * which `EXTRACTOR_RULES` ends. For a portion with `detectChangelog` the text has five parts: the
 * extractor's rules, those of the first pass, the language, the hints and the history. Without it
 * the last part is missing, and no empty line is left in its place.
 */
const systemText = (style: Style, ...rules: string[]): string =>
  [...rules, ...directives(style), ...(style.detectChangelog ? [HISTORY_DIRECTIVE] : [])].join('\n');

/**
 * Loosens the demand in `SYSTEM_PROMPT` for an overview of one to three sentences. Without it the
 * model would describe the input as a document of its own, and `putTogether` would add that to the
 * SOP's details.
 */
const ADDITION =
  'The steps join a document that has its own title and overview: "overview" holds only what this input says beside its steps. Mostly it is an empty string.';

/** Only what the user has set: the document may say more about itself. */
function schemaAndFacts({ author, department, assumed = [], isAddition }: Writing): string {
  // An author or department listed in `assumed` is not shown as given, which leaves the model free
  // to take the one that the source names. With author "A", department "B" and `assumed` holding
  // "author", the message says only "DEPARTMENT: B". Empty values are left out as well, and a
  // missing `assumed` counts as an empty list.
  const facts = [
    ...(author && !assumed.includes('author') ? [`AUTHOR: ${author}`] : []),
    ...(department && !assumed.includes('department') ? [`DEPARTMENT: ${department}`] : []),
    ...(isAddition ? [ADDITION] : []),
  ];
  // The schema is always there. The facts stand below it, one to a line after a blank line, and
  // when there are none that block is dropped altogether.
  return [`SCHEMA:\n${JSON.stringify(template, null, 2)}`, ...(facts.length > 0 ? [facts.join('\n')] : [])].join(
    '\n\n',
  );
}

/**
 * Numbers the steps by their position, not by any number they carry, and leaves out their notes.
 * Line breaks and runs of spaces shrink to one space, so that each step keeps to one line: a first
 * step "Open\n  the lid" becomes "1. Open the lid". `forMissing` relies on this count when it
 * starts at `written.length + 1`.
 */
const listed = (steps: readonly ModelStep[]) =>
  steps.map(({ instruction }, at) => `${at + 1}. ${instruction.replace(/\s+/g, ' ').trim()}`).join('\n');

/**
 * For a source that fits into one request: steps and details come back in the same answer. The
 * numbers that `writeNumbered` puts before the pieces are the ones that the model names in its
 * lists. What the answer must look like is said once more below the source, where a long input
 * can't bury it.
 */
export const forDocument = (lines: readonly SourceLine[], run: Writing): Prompt => ({
  system: systemText(run, SYSTEM_PROMPT),
  content: `Convert the following input into a JSON document that matches the schema.

${schemaAndFacts(run)}

${SOURCE_MARKS.input}
${writeNumbered(lines)}

${SOURCE_MARKS.closing}: no preamble, explanation or code fences. However short or unusual the input is (a single line, a link, an e-mail address), still return a valid document that carries the text in at least one step.`,
});

/**
 * Each heading is numbered by itself and all are joined on one line, so they don't look like lines
 * of the portion. The line break at the end belongs to the result: with or without headings, one
 * blank line stands before the portion's mark.
 */
const underLine = (under: readonly SourceLine[]) =>
  under.length > 0 ? `${SOURCE_MARKS.under}${under.map((line) => writeNumbered([line])).join(HEADINGS_BETWEEN)}\n` : '';

/** `label` tells its place: "2/5". */
export const forPortion = (
  { lines, under, label, startNumber }: Portion & { label: string; startNumber: number },
  style: Style,
): Prompt => ({
  system: systemText(style, EXTRACTOR_RULES, FIRST_PASS_RULES),
  content: `START_NUMBER: ${startNumber}
${underLine(under)}
${SOURCE_MARKS.portion}${label}) — extract every step of it, from its first line to its last:
${writeNumbered(lines)}`,
});

/** `written` are the steps that name all other pieces. */
export const forMissing = (
  { lines, under, written, missing }: Portion & { written: readonly ModelStep[]; missing: readonly number[] },
  style: Style,
): Prompt => ({
  system: systemText(style, EXTRACTOR_RULES, SECOND_PASS_RULES),
  content: `START_NUMBER: ${written.length + 1}

These steps have been written already:
${listed(written)}

${SOURCE_MARKS.missing}${missing.join(', ')}
${underLine(under)}
${SOURCE_MARKS.portion}the whole of it, of which only the missing pieces are to be written):
${writeNumbered(lines)}`,
});

/** Shows the beginning of the source, and what else speaks about the whole document. */
export function forDetails(
  lines: readonly SourceLine[],
  { elsewhere, steps, warnings }: Pick<Written, 'elsewhere' | 'steps' | 'warnings'>,
  run: Writing,
): Prompt {
  // These are the numbers that the passes over the portions put into "elsewhere".
  const named = new Set(elsewhere);
  let length = 0;
  // The filter keeps a running total, so it depends on seeing the lines in the order of the
  // source. What is shown keeps that order too.
  const shown = lines.filter((line) => {
    // Each line is counted before the limit is checked, also one that is shown for another reason.
    // Lines of 2000, 900 and 200 characters bring the total to 2000, 2900 and 3100: the first two
    // are shown, the third only when it is about the whole. The total never falls, so no later
    // line gets in by being short.
    length += line.text.length;
    // A line may carry several piece numbers, and one of them in "elsewhere" is enough to show all
    // of it.
    const isAboutAll = line.kind === 'warning' || numbersOf(line).some((number) => named.has(number));
    return isAboutAll || length <= SOURCE_SHOWN_FOR_DETAILS;
  });
  // The system text is that of `forDocument`, so the content has to take back parts of it: no
  // steps, and empty lists for pieces that the steps have placed already. The steps are listed
  // without notes, which is why their cautions are passed separately; "(none)" tells the model
  // that there are none, where a bare heading could look cut off.
  return {
    system: systemText(run, SYSTEM_PROMPT),
    content: `All steps of a large document have been written and are listed below. Write only the document metadata (every field of the schema but the steps) for the whole procedure, with an overview that covers every part of it, from the first step to the last.

Return a JSON object that matches the schema but has an empty steps list. Most pieces below have their place in the steps already: name in "elsewhere" only those that your own fields tell, and leave "headings", "explains" and "omitted" empty.

${schemaAndFacts(run)}

${SOURCE_MARKS.writtenSteps}${steps.length}):
${listed(steps)}

THE CAUTIONS AT THESE STEPS, of which the gravest belong to "warnings":
${warnings.map((warning) => `- ${warning}`).join('\n') || '(none)'}

${SOURCE_MARKS.beginning}, and what else speaks about the whole of it, for its title, its purpose, its cautions and any revision history:
${writeNumbered(shown)}`,
  };
}
