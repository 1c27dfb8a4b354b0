// Has the model write about a session's screenshots: in one request, or for a long session in parts, each of which
// sees what was written before it, and then once more for the title and the overview.

import { codedError, errorCode } from '../../shared/errors.ts';
import { fieldsOf, textOr } from '../../shared/plain.ts';
import type { PromptKind } from '../../shared/prompt-kinds.ts';
import type { LogLine } from '../kit/log-file.ts';
import type { ContentBlock } from '../shell/ai/ai-messages.ts';
import { type Asker, askModel } from '../shell/ai/ask-model.ts';
import { extractJsonValue } from '../shell/ai/json-value.ts';
import {
  isWritten,
  type ModelDetails,
  type ModelSop,
  type ModelStep,
  type ReadStep,
  readModelSop,
  type ToldStep,
} from '../shell/ai/model-sop.ts';
import { forNumbers, withNumbers } from '../shell/ai/named-pieces.ts';
import {
  firstPartInstruction,
  laterPartInstruction,
  overviewInstruction,
  wholeSessionInstruction,
} from './prompts/instructions.ts';
import { type FrameSpan, pairSteps } from './reconcile.ts';

const VISION_CHUNK_FRAMES = 12;
const MAX_TOKENS = Object.freeze({ screenshots: 8192, overview: 1024 } satisfies Partial<Record<PromptKind, number>>);

/** A screenshot as the model gets it. */
export interface Shown {
  jpeg: Buffer;
  label: string;
  /** What somebody typed beside it, in numbered pieces. */
  typed: string;
}

export interface WrittenStep extends ReadStep {
  /** The place of its screenshot; null for one that the model wrote beyond them. */
  frame: number | null;
}

export interface WriteUp {
  details: ModelDetails;
  analysis: string;
  /** Each screenshot has one, if only without words. */
  steps: WrittenStep[];
}

export interface Writer {
  client: Asker;
  system: string;
  /** "reprocess" for pictures that have their steps: a reply that doesn't write exactly one for each has failed. */
  kind: 'screenshots' | 'reprocess';
  log: LogLine;
  signal?: AbortSignal;
}

export const UNWRITTEN: Readonly<ModelStep> = Object.freeze({ instruction: '', notes: '', image_caption: '' });
const NO_WORDS: Readonly<ReadStep> = Object.freeze({ ...UNWRITTEN, number: null, from: [] });

const REWRITE_SENTENCES = Object.freeze({
  EAIREFUSAL: 'The AI produced no step text — kept the current version unchanged.',
  EAIOVERFLOW: 'The AI’s answer was cut off — kept the current version unchanged. Try again in a moment.',
  EAICOUNT:
    'The AI did not write exactly one text for each photo — kept the current version unchanged. Try again in a moment.',
});

const sentencesFor = ({ kind }: Writer, context: string | undefined) =>
  kind === 'reprocess'
    ? REWRITE_SENTENCES
    : {
        EAIREFUSAL: `The AI did not write this ${context ? `part (${context})` : 'SOP'}. Your captures have been kept, so you can try again or build it yourself.`,
        EAIOVERFLOW: `The AI write-up was too long to finish${context ? ` (${context})` : ''}. This happens when a session has a lot of screenshots. Your captures have been kept — try again, or split the session into two shorter SOPs.`,
      };

const OF_THE_WHOLE = ['title', 'overview', 'category', 'subcategory', 'tags'];
type Kind = Writer['kind'] | 'overview' | 'pieces';

async function ask(writer: Writer, kind: Kind, content: string | ContentBlock[], context?: string) {
  const { client, system, signal } = writer;
  const maxTokens = kind === 'overview' ? MAX_TOKENS.overview : MAX_TOKENS.screenshots;
  const sentences = sentencesFor(writer, context);
  return extractJsonValue(await askModel(client, { kind, system, content, maxTokens, sentences, signal }));
}

/** Without its message: a service may quote the request, and with it a window's title. */
const forLog = (error: unknown) => errorCode(error) ?? `status ${fieldsOf(error).status ?? 'none'}`;

/** An answer that names no piece is asked for the numbers once. Without them all that was typed is put back. */
async function numberedSteps(writer: Writer, shown: readonly Shown[], sop: ModelSop): Promise<ReadStep[]> {
  const steps = sop.steps ?? [];
  const source = shown.flatMap(({ typed }) => typed || []).join('\n');
  if (source === '' || steps.some(({ from }) => from.length > 0)) return steps;
  const { system, content } = forNumbers(source, steps);
  const answer = await ask({ ...writer, system }, 'pieces', content).catch((error: unknown) => {
    writer.signal?.throwIfAborted();
    writer.log(`processSession: no numbers for what was typed (${forLog(error)})`);
  });
  return withNumbers(sop, answer).steps ?? steps;
}

async function askForSteps(
  writer: Writer,
  shown: Shown[],
  span: FrameSpan,
  instruction: string,
  context?: string,
): Promise<WriteUp> {
  const blocks = shown.flatMap(({ jpeg, label }): ContentBlock[] => [
    { type: 'image', source: { type: 'base64', media_type: 'image/jpeg', data: jpeg.toString('base64') } },
    { type: 'text', text: label },
  ]);
  const value = await ask(writer, writer.kind, [...blocks, { type: 'text', text: instruction }], context);
  const sop = readModelSop(value);
  if (!sop.steps?.some(isWritten)) throw codedError('EAIREFUSAL', sentencesFor(writer, context).EAIREFUSAL);
  if (writer.kind === 'reprocess' && sop.steps.length !== span.count) {
    throw codedError('EAICOUNT', REWRITE_SENTENCES.EAICOUNT);
  }
  const steps = await numberedSteps(writer, shown, sop);
  const analysis = textOr(sop.record.procedure_analysis).trim();
  const pairings = pairSteps(steps, span, context !== undefined);
  const paired = pairings.map(({ step, frame }) => ({ ...(steps[step ?? -1] ?? NO_WORDS), frame }));
  return { details: sop.details, analysis, steps: paired };
}

/** What a document says beside its finished steps; `title` is that of its beginning. Empty when the model doesn't tell. */
export async function detailsFor(writer: Writer, steps: readonly ToldStep[], title = ''): Promise<ModelDetails> {
  if (!steps.some(isWritten)) return {};
  try {
    const answer = await ask(writer, 'overview', overviewInstruction(steps, title), 'overview');
    writer.log('processSession: overview finalized from the complete step list');
    const found = Object.entries(readModelSop(answer).details);
    return Object.fromEntries(found.filter(([field, value]) => OF_THE_WHOLE.includes(field) && value.length > 0));
  } catch (error) {
    writer.signal?.throwIfAborted();
    writer.log(`processSession: overview finalize skipped (${forLog(error)}) — provisional text kept`);
    return {};
  }
}

/**
 * Answers exactly one step for each screenshot. A part that fails leaves its screenshots without words; a rewrite fails
 * with it.
 */
async function writeInParts(writer: Writer, shown: Shown[]): Promise<WriteUp> {
  const parts = Math.ceil(shown.length / VISION_CHUNK_FRAMES);
  const whole: WriteUp = { details: {}, analysis: '', steps: [] };
  const failures: unknown[] = [];
  writer.log(`processSession: ${shown.length} frames > ${VISION_CHUNK_FRAMES} — building in ${parts} batch(es)`);

  for (let part = 1; part <= parts; part++) {
    const own = shown.slice(whole.steps.length, whole.steps.length + VISION_CHUNK_FRAMES);
    const span = { first: whole.steps.length + 1, count: own.length };
    const instruction =
      part === 1 ? firstPartInstruction(span) : laterPartInstruction(span, whole.analysis, whole.steps);
    const written = await askForSteps(writer, own, span, instruction, `part ${part} of ${parts}`).catch((error) => {
      writer.signal?.throwIfAborted();
      if (writer.kind === 'reprocess') throw error;
      failures.push(error);
      writer.log(`processSession part ${part}/${parts} failed: ${forLog(error)}`);
      return null;
    });
    const warnings = [...new Set([whole.details.warnings ?? [], written?.details.warnings ?? []].flat())];
    if (part === 1 && written) Object.assign(whole, { details: written.details, analysis: written.analysis });
    whole.details.warnings = warnings;
    const stepOf = (frame: number) => written?.steps.find((step) => step.frame === frame) ?? NO_WORDS;
    whole.steps.push(...own.map((_, at) => ({ ...stepOf(at), frame: span.first - 1 + at })));
  }
  if (failures.length === parts) throw failures[0];
  Object.assign(whole.details, await detailsFor(writer, whole.steps, whole.details.title));
  return whole;
}

export function writeUp(writer: Writer, shown: Shown[]): Promise<WriteUp> {
  if (shown.length > VISION_CHUNK_FRAMES) return writeInParts(writer, shown);
  const span = { first: 1, count: shown.length };
  return askForSteps(writer, shown, span, wholeSessionInstruction(span));
}
