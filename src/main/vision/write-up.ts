// Has the model write about a session's screenshots: in one request, or for a long session in parts, each of which
// sees what was written before it, and then once more for the title and the overview.

import { codedError, errorCode } from '../../shared/errors.ts';
import { fieldsOf, isRecord, listOf, textOr } from '../../shared/plain.ts';
import type { PromptKind } from '../../shared/prompt-kinds.ts';
import type { LogLine } from '../kit/log-file.ts';
import type { AiClient } from '../shell/ai/ai-client.ts';
import {
  type ContentBlock,
  type MessageReply,
  responseText,
  SOP_MODEL,
  thinkingOffFor,
} from '../shell/ai/ai-messages.ts';
import { extractJsonValue } from '../shell/ai/json-value.ts';
import { type ModelDetails, type ModelStep, readModelDetails, readModelStep } from '../shell/ai/model-sop.ts';
import {
  type Details,
  firstPartInstruction,
  isWritten,
  laterPartInstruction,
  overviewInstruction,
  wholeSessionInstruction,
} from './prompts/instructions.ts';

const VISION_CHUNK_FRAMES = 12;
const MAX_TOKENS = Object.freeze({ screenshots: 8192, overview: 1024 } satisfies Partial<Record<PromptKind, number>>);

/** A screenshot as the model gets it. */
export interface Shown {
  jpeg: Buffer;
  label: string;
}

export interface WrittenStep extends ModelStep {
  proposedCrop?: unknown;
}

export interface WriteUp {
  details: ModelDetails;
  analysis: string;
  steps: WrittenStep[];
}

export interface Writer {
  client: Pick<AiClient, 'messages'>;
  system: string;
  /** Takes the place of "screenshots" for a caller whose steps no rule may write. */
  kind?: PromptKind;
  details: Details;
  log: LogLine;
  signal?: AbortSignal;
}

export const UNWRITTEN: Readonly<WrittenStep> = Object.freeze({ instruction: '', notes: '', image_caption: '' });

function parseModelResponse(reply: MessageReply, context?: string): unknown {
  if (reply.stop_reason === 'max_tokens') {
    throw codedError(
      'EAIOVERFLOW',
      `The AI write-up was too long to finish${context ? ` (${context})` : ''}. This happens when a session has a lot of screenshots. Your captures have been kept — try again, or split the session into two shorter SOPs.`,
    );
  }
  const value = reply.stop_reason === 'refusal' ? undefined : extractJsonValue(responseText(reply));
  if (typeof value === 'object') return value;
  throw codedError(
    'EAIREFUSAL',
    `The AI did not write this ${context ? `part (${context})` : 'SOP'}. Your captures have been kept, so you can try again or build it yourself.`,
  );
}

async function ask(
  { client, system, kind: callersKind, signal }: Writer,
  kind: keyof typeof MAX_TOKENS,
  content: ContentBlock[],
  context?: string,
) {
  const settings = { model: SOP_MODEL, thinking: thinkingOffFor(SOP_MODEL), max_tokens: MAX_TOKENS[kind], system };
  const reply = await client.messages.create(
    { ...settings, messages: [{ role: 'user', content }] },
    { kind: kind === 'screenshots' ? (callersKind ?? kind) : kind, signal },
  );
  return parseModelResponse(reply, context);
}

async function askForSteps(writer: Writer, shown: Shown[], instruction: string, context?: string): Promise<WriteUp> {
  const blocks = shown.flatMap(({ jpeg, label }): ContentBlock[] => [
    { type: 'image', source: { type: 'base64', media_type: 'image/jpeg', data: jpeg.toString('base64') } },
    { type: 'text', text: label },
  ]);
  const value = await ask(writer, 'screenshots', [...blocks, { type: 'text', text: instruction }], context);
  const { steps, procedure_analysis } = fieldsOf(Array.isArray(value) ? { steps: value } : value);
  return {
    details: readModelDetails(value),
    analysis: textOr(procedure_analysis).trim(),
    // An entry that is no record keeps its place, so that the later steps stay with their screenshots.
    steps: listOf(steps).map((entry) =>
      isRecord(entry) ? { ...readModelStep(entry), proposedCrop: entry.crop_hint } : UNWRITTEN,
    ),
  };
}

/** Without its message: a service may quote the request, and with it a window's title. */
const forLog = (error: unknown) => errorCode(error) ?? `status ${fieldsOf(error).status ?? 'none'}`;

async function finalizeOverview(writer: Writer, { details, steps }: WriteUp): Promise<void> {
  if (!steps.some(isWritten)) return;
  try {
    const final = readModelDetails(
      await ask(writer, 'overview', [{ type: 'text', text: overviewInstruction(steps) }], 'overview'),
    );
    for (const field of ['title', 'overview', 'category', 'subcategory'] as const) {
      if (final[field]) details[field] = final[field];
    }
    writer.log('processSession: overview finalized from the complete step list');
  } catch (error) {
    writer.signal?.throwIfAborted();
    writer.log(`processSession: overview finalize skipped (${forLog(error)}) — provisional text kept`);
  }
}

/** A part that fails leaves its screenshots without words. Answers exactly one step for each screenshot. */
async function writeInParts(writer: Writer, shown: Shown[]): Promise<WriteUp> {
  const parts = Math.ceil(shown.length / VISION_CHUNK_FRAMES);
  const whole: WriteUp = { details: {}, analysis: '', steps: [] };
  const failures: unknown[] = [];
  writer.log(`processSession: ${shown.length} frames > ${VISION_CHUNK_FRAMES} — building in ${parts} batch(es)`);

  for (let part = 1; part <= parts; part++) {
    const own = shown.slice(whole.steps.length, whole.steps.length + VISION_CHUNK_FRAMES);
    const span = { first: whole.steps.length + 1, count: own.length };
    const instruction =
      part === 1 ? firstPartInstruction(span, writer.details) : laterPartInstruction(span, whole.analysis, whole.steps);
    const written = await askForSteps(writer, own, instruction, `part ${part} of ${parts}`).catch((error) => {
      writer.signal?.throwIfAborted();
      failures.push(error);
      writer.log(`processSession part ${part}/${parts} failed: ${forLog(error)}`);
      return null;
    });
    if (part === 1 && written) Object.assign(whole, { details: written.details, analysis: written.analysis });
    whole.steps.push(...own.map((_, at) => written?.steps[at] ?? UNWRITTEN));
  }
  if (failures.length === parts) throw failures[0];
  await finalizeOverview(writer, whole);
  return whole;
}

export function writeUp(writer: Writer, shown: Shown[]): Promise<WriteUp> {
  if (shown.length > VISION_CHUNK_FRAMES) return writeInParts(writer, shown);
  return askForSteps(writer, shown, wholeSessionInstruction(shown.length, writer.details));
}
