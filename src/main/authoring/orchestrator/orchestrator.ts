// Turns one raw text into an SOP through the AI model. A short text takes one request. A large one is written out
// portion by portion, what the model passed over is asked for again, and a last request writes the details.

import { codedError, errorMessage } from '../../../shared/errors.ts';
import { localDay } from '../../../shared/local-day.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { isRecord, type PlainRecord, textOrNull } from '../../../shared/plain.ts';
import type { PromptKind } from '../../../shared/prompt-kinds.ts';
import { SOURCE_MARKS } from '../../../shared/source-text.ts';
import type { LogLine } from '../../kit/log-file.ts';
import type { AiClient } from '../../shell/ai/ai-client.ts';
import { type MessageReply, responseText, SOP_MODEL, thinkingOffFor } from '../../shell/ai/ai-messages.ts';
import { extractJsonValue } from '../../shell/ai/json-value.ts';
import { type ModelStep, readModelDetails, readModelSop, readModelStep } from '../../shell/ai/model-sop.ts';
import { findMissedParts, withoutDoubles, withoutRepeats, withRecovered } from './coverage.ts';
import { splitIntoPortions } from './portions.ts';
import * as prompts from './prompts.ts';
import { rawTextSteps } from './raw-steps.ts';

export interface Orchestration extends prompts.Style, prompts.Details {
  client: Pick<AiClient, 'messages'>;
  /** Progress, for the console: it names no word of the text. */
  print: LogLine;
  signal?: AbortSignal;
}

const CHUNK_SIZE = 6000;
const LARGE = Object.freeze({ steps: 40, characters: 15_000 });
const MAX_TOKENS = Object.freeze({ steps: 8192, details: 2048 });

const REFUSED = 'The AI did not turn this into steps. Try again, or build the SOP yourself.';
const CUT_OFF = 'The AI’s answer was cut off. Try again with less text at a time.';
const NO_DETAILS = 'The AI did not return the document details. Please try again.';

/** Each count begins at the last line break before its number, so that blank lines cost nothing. */
export const estimateStepCount = (text: string): number =>
  text.match(/(?:^|\n)[^\S\n]*(?:step\s*)?\d{1,3}[.):\s]/gi)?.length ?? 1;

/** A failed request ends the run, so the client reports it to the page just once. */
function ask(run: Orchestration, kind: PromptKind, content: string): Promise<MessageReply> {
  return run.client.messages.create(
    {
      model: SOP_MODEL,
      max_tokens: kind === 'details' ? MAX_TOKENS.details : MAX_TOKENS.steps,
      thinking: thinkingOffFor(SOP_MODEL),
      system: kind === 'portion' ? prompts.portionSystemText(run) : prompts.documentSystemText(run),
      messages: [{ role: 'user', content }],
    },
    { kind, signal: run.signal },
  );
}

/** A cut-off reply may still hold some complete list or record, which is not the document. */
function recordIn(reply: MessageReply, otherwise: string): PlainRecord {
  if (reply.stop_reason === 'refusal') throw codedError('EAIREFUSAL', REFUSED);
  if (reply.stop_reason === 'max_tokens') throw new Error(CUT_OFF);
  const value = extractJsonValue(responseText(reply));
  if (!isRecord(value)) throw new Error(otherwise);
  return value;
}

function sourceHistoryIn(run: Orchestration, record: PlainRecord): StoredManifest {
  const history = run.detectChangelog ? textOrNull(record.source_changelog_raw) : null;
  return history === null ? {} : { source_changelog_raw: history };
}

/** Null when the reply holds no list. */
async function askPortion(run: Orchestration, text: string, label: string, startNumber: number) {
  const reply = await ask(run, 'portion', prompts.portionMessage(text, label, startNumber));
  try {
    const value = extractJsonValue(responseText(reply));
    if (Array.isArray(value)) return withoutDoubles(value.filter(isRecord).map(readModelStep), text);
    run.print(`  ${label}: unexpected response type ${typeof value}`);
  } catch (error) {
    run.print(`  ${label}: JSON parse error: ${errorMessage(error)}`);
  }
  return null;
}

async function stepsOfPortion(run: Orchestration, portion: string, label: string, startNumber: number) {
  let steps = await askPortion(run, portion, label, startNumber);
  if (!steps) {
    run.print(`  Chunk ${label}: kept as original text`);
    return rawTextSteps(portion);
  }
  for (const missed of findMissedParts(portion, steps).reverse()) {
    const reply = await askPortion(run, missed.text, label + SOURCE_MARKS.missed, startNumber);
    const recovered: ModelStep[] = reply ? withoutRepeats(reply, steps) : rawTextSteps(missed.text);
    steps = withRecovered(portion, steps, recovered, missed.firstLine);
    run.print(`  Chunk ${label}: ${missed.lineCount} missed line(s) re-asked, ${recovered.length} step(s) recovered`);
  }
  return steps;
}

async function processLargeDocument(text: string, run: Orchestration): Promise<StoredManifest> {
  const portions = splitIntoPortions(text, CHUNK_SIZE).filter((portion) => portion.trim() !== '');
  run.print(`Large document detected: ${text.length} chars. Processing ${portions.length} chunk(s) for steps...`);
  const steps: ModelStep[] = [];
  for (const [at, portion] of portions.entries()) {
    steps.push(...(await stepsOfPortion(run, portion, `${at + 1}/${portions.length}`, steps.length + 1)));
  }
  if (steps.length === 0) throw new Error(REFUSED);

  const instructions = steps.map(({ instruction }) => instruction);
  const details = recordIn(await ask(run, 'details', prompts.detailsMessage(text, instructions, run)), NO_DETAILS);
  run.print(`Large document processing complete: ${steps.length} total steps`);
  return {
    ...readModelDetails(details),
    ...sourceHistoryIn(run, details),
    steps: steps.map((step, at) => ({ step_number: at + 1, ...step })),
    version: '1.0',
    changelog: [{ version: '1.0', date: localDay(run.createdAt), change: 'Initial document created.' }],
  };
}

/** Fails with a sentence, or with the client's error. */
export async function processDocument(text: string, run: Orchestration): Promise<StoredManifest> {
  if (text.length > LARGE.characters || estimateStepCount(text) > LARGE.steps) return processLargeDocument(text, run);
  const record = recordIn(await ask(run, 'document', prompts.documentMessage(text, run)), REFUSED);
  const sop = readModelSop(record);
  if (sop.steps.length === 0) throw new Error(REFUSED);
  return { ...sop, ...sourceHistoryIn(run, record) };
}
