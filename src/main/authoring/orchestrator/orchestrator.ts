// Turns one raw text into an SOP through the AI model. A short text takes one request. A large one is written out
// portion by portion, and a last request writes the details. What the model passed over is asked for again, and what is
// lost even then is put back.

import { errorCode, errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import type { PromptKind } from '../../../shared/prompt-kinds.ts';
import { SOURCE_MARKS } from '../../../shared/source-text.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { type Asker, askModel, isNoAnswer } from '../../shell/ai/ask-model.ts';
import { extractJsonValue } from '../../shell/ai/json-value.ts';
import { isWritten, type ModelSop, type ModelStep, readModelSop } from '../../shell/ai/model-sop.ts';
import { findMissedParts, withoutDoubles, withoutRepeats, withRecovered } from './coverage.ts';
import { halvesOf, headingsBefore, splitIntoPortions, withoutScans } from './portions.ts';
import * as prompts from './prompts.ts';
import { type Aimed, putTogether, type WrittenPortion } from './put-together.ts';

export interface Orchestration extends prompts.Style, Aimed {
  client: Asker;
  /** Progress, for the console: it names no word of the text. */
  print: LogLine;
  signal?: AbortSignal;
}

const CHUNK_SIZE = 6000;
const SMALLEST_PORTION = 1000;
const LARGE = Object.freeze({ steps: 40, characters: 15_000 });
const MAX_TOKENS = Object.freeze({ steps: 8192, details: 2048 });

const REFUSED = 'The AI did not turn this into steps. Try again, or build the SOP yourself.';
const SENTENCES = Object.freeze({
  EAIREFUSAL: REFUSED,
  EAIOVERFLOW: 'The AI’s answer was cut off. Try again with less text at a time.',
});
const NO_DETAILS = 'The AI did not return the document details. Please try again.';

/** Each count begins at the last line break before its number, so that blank lines cost nothing. */
export const estimateStepCount = (text: string): number =>
  text.match(/(?:^|\n)[^\S\n]*(?:step\s*)?\d{1,3}[.):\s]/gi)?.length ?? 1;

/** A failed request ends the run, so the client reports it to the page just once. */
async function ask({ client, signal }: Orchestration, kind: PromptKind, prompt: prompts.Prompt): Promise<ModelSop> {
  const maxTokens = kind === 'details' ? MAX_TOKENS.details : MAX_TOKENS.steps;
  return readModelSop(
    extractJsonValue(await askModel(client, { ...prompt, kind, maxTokens, signal, sentences: SENTENCES })),
  );
}

/** Null when the reply holds no steps. An empty list is one only for `mayBeNone`. */
async function stepsIn(run: Orchestration, asked: Promise<ModelSop>, label: string, mayBeNone: boolean) {
  try {
    const { steps } = await asked;
    const written = steps?.filter(isWritten) ?? [];
    if (written.length > 0 || (mayBeNone && steps?.length === 0)) return written;
    run.print(`  ${label}: the answer holds no steps`);
  } catch (error) {
    if (errorCode(error) === 'EAIOVERFLOW' || !isNoAnswer(error)) throw error;
    run.print(`  ${label}: ${errorMessage(error)}`);
  }
  return null;
}

/**
 * `earlier` is the text before the portion. Nothing when the answer holds no steps: the portion is put back as it was
 * written.
 */
async function firstPass(
  run: Orchestration,
  portion: prompts.Portion,
  earlier: readonly string[],
): Promise<ModelStep[]> {
  const text = withoutScans(portion.text);
  if (text.trim() === '') return [];
  try {
    const under = headingsBefore(earlier, text);
    const asked = ask(run, 'portion', prompts.forPortion({ ...portion, text, under }, run));
    return withoutDoubles((await stepsIn(run, asked, portion.label, false)) ?? [], text);
  } catch (error) {
    if (errorCode(error) !== 'EAIOVERFLOW' || text.length < 2 * SMALLEST_PORTION) throw error;
  }
  // Some languages need many more tokens for as many characters.
  const [half, rest] = halvesOf(text);
  const steps = await firstPass(run, { ...portion, text: half }, earlier);
  const startNumber = portion.startNumber + steps.length;
  return [...steps, ...(await firstPass(run, { ...portion, text: rest, startNumber }, [...earlier, half]))];
}

/** The steps with those that a second asking brings for what they lack. */
async function secondPass(run: Orchestration, { text, label, steps: first }: WrittenPortion, startNumber: number) {
  let steps = first;
  for (const missed of steps.length > 0 ? findMissedParts(text, steps).reverse() : []) {
    const missing = { text: missed.text, label: label + SOURCE_MARKS.missed, startNumber, written: first };
    const asked = ask(run, 'portion', prompts.forMissedPart(missing, run));
    const reply = await stepsIn(run, asked, missing.label, true);
    const recovered = withoutRepeats(withoutDoubles(reply ?? [], missed.text), steps);
    steps = withRecovered(text, steps, recovered, missed.firstLine);
    run.print(`  Chunk ${label}: ${missed.lineCount} missed line(s) re-asked, ${recovered.length} step(s) recovered`);
  }
  return steps;
}

async function processLargeDocument(text: string, run: Orchestration): Promise<StoredManifest> {
  const texts = splitIntoPortions(text, CHUNK_SIZE).filter((portion) => portion.trim() !== '');
  run.print(`Large document detected: ${text.length} chars. Processing ${texts.length} chunk(s) for steps...`);
  const portions: WrittenPortion[] = [];
  for (const [at, piece] of texts.entries()) {
    const startNumber = portions.reduce((sum, { steps }) => sum + steps.length, 1);
    const portion = { text: piece, label: `${at + 1}/${texts.length}` };
    const steps = await firstPass(run, { ...portion, startNumber }, texts.slice(0, at));
    portions.push({ ...portion, steps: await secondPass(run, { ...portion, steps }, startNumber) });
  }

  const instructions = portions.flatMap(({ steps }) => steps.map(({ instruction }) => instruction));
  const details = await ask(run, 'details', prompts.forDetails(text, instructions, run));
  if (Object.keys(details.details).length === 0) throw new Error(NO_DETAILS);
  run.print(`Large document processing complete: ${instructions.length} total steps`);
  return putTogether(run, portions, details);
}

/** Fails with a sentence, or with the client's error. */
export async function processDocument(text: string, run: Orchestration): Promise<StoredManifest> {
  if (text.length > LARGE.characters || estimateStepCount(text) > LARGE.steps) return processLargeDocument(text, run);
  const sop = await ask(run, 'document', prompts.forDocument(withoutScans(text), run)).catch((error: unknown) => {
    if (errorCode(error) === 'EAIOVERFLOW') return null;
    throw error;
  });
  if (!sop) return processLargeDocument(text, run);
  const written = sop.steps?.filter(isWritten) ?? [];
  if (written.length === 0) throw new Error(REFUSED);
  const portion = { text, label: '1/1', steps: withoutDoubles(written, text) };
  return putTogether(run, [{ ...portion, steps: await secondPass(run, portion, written.length + 1) }], sop);
}
