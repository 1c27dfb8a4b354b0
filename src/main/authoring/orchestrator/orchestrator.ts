// Turns one raw text into an SOP through the AI model, which names the numbered pieces that each step was written from.
// A short text takes one request. A large one is written out portion by portion, and a last request writes the details.
// The pieces that nobody named are asked for again, and what is left out even then is put back.

import { errorCode, errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { writeNumbered } from '../../../shared/numbered-source.ts';
import type { PromptKind } from '../../../shared/prompt-kinds.ts';
import { numbersOf, readSourceLines, type SourceLine } from '../../../shared/source-lines.ts';
import { withStepMarks } from '../../../shared/step-marks.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { type Asker, askModel, isNoAnswer } from '../../shell/ai/ask-model.ts';
import { extractJsonValue } from '../../shell/ai/json-value.ts';
import { isWritten, type ModelSop, type ReadStep, readModelSop } from '../../shell/ai/model-sop.ts';
import { forNumbers, pieceAt, withNumbers } from '../../shell/ai/named-pieces.ts';
import { joined, type NumberedStep, stepsByRule } from './keep-source.ts';
import { lengthOf, type Portion, splitIntoPortions, withoutScans } from './portions.ts';
import * as prompts from './prompts.ts';
import { type Aimed, putTogether, type Written } from './put-together.ts';

export interface Orchestration extends prompts.Style, Aimed {
  client: Asker;
  /** Progress, for the console: it names no word of the text. */
  print: LogLine;
  signal?: AbortSignal;
}

const CHUNK_SIZE = 6000;
const SMALLEST_PORTION = 1000;
/** A little more, or there would be three of them. */
const HALF = 0.55;
const LARGE = Object.freeze({ steps: 40, characters: 15_000 });
const MAX_TOKENS = Object.freeze({ steps: 8192, details: 2048 });
/** What may be a step. All else has its own place. */
const ASKED_AGAIN = ['step', 'item', 'text', 'code'];

const REFUSED = 'The AI did not turn this into steps. Try again, or build the SOP yourself.';
const SENTENCES = Object.freeze({
  EAIREFUSAL: REFUSED,
  EAIOVERFLOW: 'The AI’s answer was cut off. Try again with less text at a time.',
});
const NO_DETAILS = 'The AI did not return the document details. Please try again.';
const NO_NUMBERS = 'The AI did not say from which lines it wrote its steps. Please try again.';

/** Each count begins at the last line break before its number, so that blank lines cost nothing. */
export const estimateStepCount = (text: string): number =>
  text.match(/(?:^|\n)[^\S\n]*(?:step\s*)?\d{1,3}[.):\s]/gi)?.length ?? 1;

/** A failed request ends the run, so the client reports it to the page just once. */
async function ask({ client, signal }: Orchestration, kind: PromptKind, prompt: prompts.Prompt): Promise<unknown> {
  const maxTokens = kind === 'details' ? MAX_TOKENS.details : MAX_TOKENS.steps;
  const answer = await askModel(client, { ...prompt, kind, maxTokens, signal, sentences: SENTENCES });
  return extractJsonValue(answer);
}

/** What the answer says of these lines. Of steps that are alike in words and numbers, one was written twice. */
function stepsFrom(lines: readonly SourceLine[], { steps }: ModelSop): ReadStep[] {
  const known = new Set(lines.flatMap(numbersOf));
  const key = ({ instruction, notes, from }: ReadStep) => JSON.stringify([instruction, notes, from]);
  return (steps ?? [])
    .filter(isWritten)
    .map((step) => ({ ...step, from: step.from.filter((number) => known.has(number)) }))
    .filter((step, at, all) => {
      const before = all[at - 1];
      return step.from.length === 0 || !before || key(before) !== key(step);
    });
}

/**
 * An answer whose steps have no numbers is asked for them, once. A step that has none even then was written from
 * nothing.
 */
async function withOwnNumbers(run: Orchestration, lines: readonly SourceLine[], answer: ModelSop): Promise<ModelSop> {
  const steps = stepsFrom(lines, answer);
  if (steps.every(({ from }) => from.length > 0)) return { ...answer, steps };
  const asked = await ask(run, 'pieces', forNumbers(writeNumbered(lines), steps));
  const sop = withNumbers({ ...answer, steps }, asked);
  const numbered = stepsFrom(lines, sop).filter(({ from }) => from.length > 0);
  if (numbered.length === 0) throw new Error(NO_NUMBERS);
  return { ...sop, steps: numbered };
}

/** Each goes after the step that stands before it in the source. */
function withRecovered(steps: readonly NumberedStep[], recovered: readonly NumberedStep[], missing: Set<number>) {
  const all = [...steps];
  for (const step of recovered) {
    const piece = step.from.find((number) => missing.has(number)) ?? 0;
    const places = all.map(pieceAt);
    const nearest = Math.max(0, ...places.filter((place) => place <= piece));
    all.splice(places.lastIndexOf(nearest) + 1, 0, step);
  }
  return all;
}

/** Null when the answer holds no steps. An empty list is one. */
async function stepsIn(run: Orchestration, asked: Promise<unknown>, label: string): Promise<ModelSop | null> {
  try {
    const sop = readModelSop(await asked);
    if (sop.steps?.some(isWritten) || sop.steps?.length === 0) return sop;
    run.print(`  ${label}: the answer holds no steps`);
  } catch (error) {
    if (errorCode(error) === 'EAIOVERFLOW' || !isNoAnswer(error)) throw error;
    run.print(`  ${label}: ${errorMessage(error)}`);
  }
  return null;
}

const nothing = (): Written => ({
  steps: [],
  warnings: [],
  elsewhere: [],
  explains: [],
  omitted: [],
  headings: [],
  history: [],
});

/** Undefined when the answer was cut off. */
const unlessCutOff = <Answer>(asked: Promise<Answer>): Promise<Answer | undefined> =>
  asked.catch((error: unknown) => {
    if (errorCode(error) === 'EAIOVERFLOW') return undefined;
    throw error;
  });

/** With the steps that a second question brings for the pieces that nobody named. */
async function secondPass(run: Orchestration, { lines, under }: Portion, sop: ModelSop): Promise<Written> {
  const written = sop.steps ?? [];
  const { elsewhere, explains, omitted, headings, history } = sop;
  const { warnings = [] } = sop.details;
  const inSteps = written.flatMap(({ from }) => from);
  const heads = headings.map(({ piece }) => piece);
  const named = new Set([inSteps, elsewhere, explains, omitted, heads, history].flat());
  const left = lines.filter(({ kind }) => ASKED_AGAIN.includes(kind));
  const missing = new Set(left.flatMap(numbersOf)).difference(named);
  if (missing.size === 0) return { ...sop, warnings, steps: written };
  const prompt = prompts.forMissing({ lines, under, written, missing: [...missing] }, run);
  const answer = await unlessCutOff(stepsIn(run, ask(run, 'portion', prompt), 'the missing pieces'));
  const whole = left.filter((line) => numbersOf(line).every((number) => missing.has(number)));
  const recovered = answer ? stepsFrom(lines, answer) : stepsByRule(whole);
  const added = recovered.filter(({ from }) => from.some((number) => missing.has(number)));
  run.print(`  ${missing.size} missing piece(s) asked for again, ${added.length} step(s) recovered`);
  const steps = withRecovered(written, added, missing);
  return { ...sop, warnings, steps, explains: [...explains, ...(answer?.explains ?? [])] };
}

/** A portion without any answer becomes steps by the form of its lines. */
async function writePortion(
  run: Orchestration,
  portion: Portion,
  label: string,
  startNumber: number,
): Promise<Written> {
  const { lines, under } = portion;
  const asked = stepsIn(run, ask(run, 'portion', prompts.forPortion({ ...portion, label, startNumber }, run)), label);
  const canBeCut = lines.length > 1 && lengthOf(lines) >= 2 * SMALLEST_PORTION;
  const answer = canBeCut ? await unlessCutOff(asked) : await asked;
  if (answer === undefined) {
    // Some languages need many more tokens for as many characters.
    const halves = splitIntoPortions(lines, Math.ceil(lengthOf(lines) * HALF), under);
    return writePortions(run, halves, `${label}, part `, startNumber);
  }
  if (answer === null) return { ...nothing(), steps: stepsByRule(lines) };
  return secondPass(run, portion, await withOwnNumbers(run, [...under, ...lines], answer));
}

/** The step of a numbered heading that goes on in the next portion is one. */
function joinSteps(before: NumberedStep[], [first, ...others]: readonly NumberedStep[], under: Portion['under']): void {
  const last = before.at(-1);
  const heading = under.at(-1)?.first ?? 0;
  const goesOn =
    [last, first].every((step) => step?.from.includes(heading)) && first?.instruction === last?.instruction;
  if (first && last && goesOn) {
    last.notes = joined(last.notes, first.notes);
    last.from = [...last.from, ...first.from];
  } else if (first) before.push(first);
  before.push(...others);
}

async function writePortions(run: Orchestration, portions: readonly Portion[], label: string, startNumber: number) {
  const all = nothing();
  for (const [at, portion] of portions.entries()) {
    const place = `${label}${at + 1}/${portions.length}`;
    const written = await writePortion(run, portion, place, startNumber + all.steps.length);
    joinSteps(all.steps, written.steps, portion.under);
    for (const list of ['elsewhere', 'explains', 'omitted', 'history'] as const) all[list].push(...written[list]);
    all.headings.push(...written.headings);
    all.warnings.push(...written.warnings);
    run.print(`  Chunk ${place}: ${written.steps.length} step(s)`);
  }
  return all;
}

async function processLargeDocument(lines: readonly SourceLine[], run: Orchestration): Promise<StoredManifest> {
  // A portion does not show the steps of the others.
  const marked = withStepMarks(lines);
  const portions = splitIntoPortions(withoutScans(marked), CHUNK_SIZE);
  run.print(`Large document detected: ${lengthOf(lines)} chars. Processing ${portions.length} chunk(s) for steps...`);
  const written = await writePortions(run, portions, '', 1);
  const { steps } = written;

  const details = readModelSop(await ask(run, 'details', prompts.forDetails(marked, written, run)));
  if (Object.keys(details.details).length === 0) throw new Error(NO_DETAILS);
  run.print(`Large document processing complete: ${steps.length} total steps`);
  const history = [...details.history, ...written.history];
  // What the overview tells is known only now.
  return putTogether(run, lines, { ...written, elsewhere: details.elsewhere, history }, details.details);
}

/** Fails with a sentence, or with the client's error. */
export async function processDocument(text: string, run: Orchestration): Promise<StoredManifest> {
  const lines = readSourceLines(text);
  const steps = estimateStepCount(lines.map((line) => line.text).join('\n'));
  if (text.length > LARGE.characters || steps > LARGE.steps) return processLargeDocument(lines, run);
  const shown = withoutScans(lines);
  const answer = await unlessCutOff(ask(run, 'document', prompts.forDocument(shown, run)));
  if (answer === undefined) return processLargeDocument(lines, run);
  const sop = readModelSop(answer);
  if (!sop.steps?.some(isWritten)) throw new Error(REFUSED);
  const numbered = await withOwnNumbers(run, shown, sop);
  return putTogether(run, lines, await secondPass(run, { lines: shown, under: [] }, numbered), sop.details);
}
