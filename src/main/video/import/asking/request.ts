// A request of a video import to the AI model, and asking again when its reply cannot be used.

import { fieldsOf, type PlainRecord } from '../../../../shared/plain.ts';
import type { VideoPromptKind } from '../../../../shared/prompt-kinds.ts';
import type { ContentBlock } from '../../../shell/ai/ai-messages.ts';

export const ASK_AGAIN_NOTE =
  'Your last answer could not be read. Answer again with ONLY the JSON described, nothing before or after it.';
const ATTEMPTS = 3;

/** What a request is counted and named as. */
export type CallKind = 'triage' | 'gap' | 'split' | 'hint' | 'gen' | 'clarity' | 'title';

export interface VideoAiRequest {
  kind: CallKind;
  prompt: VideoPromptKind;
  system: string;
  content: ContentBlock[];
  maxTokens: number;
  outputConfig?: PlainRecord;
  /** The request that this one asks again, in other words. */
  repeats?: VideoAiRequest;
}

/** Answers the text of the reply. */
export type ModelCall = (request: VideoAiRequest) => Promise<string>;

export interface VideoAsker {
  call: ModelCall;
  onReject(kind: string, reason: string): void;
}

export class UnusableReplyError extends Error {
  readonly kind: CallKind;
  readonly request: VideoAiRequest;

  constructor(request: VideoAiRequest, what: string) {
    super(`the ${what} could not be read after ${ATTEMPTS} tries`);
    this.kind = request.kind;
    this.request = request;
  }
}

/** For `catch`, where an import can do without the reply. */
export function nullIfUnusable(error: unknown): null {
  if (error instanceof UnusableReplyError) return null;
  throw error;
}

export const textBlock = (text: string): ContentBlock => ({ type: 'text', text });

/** A copy with its first text changed. */
export function reworded(request: VideoAiRequest, change: (text: string) => string): VideoAiRequest {
  const at = request.content.findIndex(({ type }) => type === 'text');
  const block = request.content[at];
  return block?.type === 'text'
    ? { ...request, content: request.content.with(at, textBlock(change(block.text))) }
    : request;
}

export const withAskAgainNote = (request: VideoAiRequest, note = ASK_AGAIN_NOTE): VideoAiRequest =>
  reworded(request, (text) => `${note}\n${text}`);

export interface Asking {
  /** Names the reply in the error. */
  what: string;
  /** Is given the first request each time, so that notes never pile up. */
  revise?(request: VideoAiRequest): VideoAiRequest;
}

export async function askUntilUsable<T>(
  call: ModelCall,
  request: VideoAiRequest,
  parse: (reply: string) => T | null,
  { what, revise = withAskAgainNote }: Asking,
): Promise<T> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    const value = parse(await call(attempt === 1 ? request : { ...revise(request), repeats: request }));
    if (value !== null) return value;
  }
  throw new UnusableReplyError(request, what);
}

/** A model's text as one line; empty for anything else. */
export const cleanLine = (value: unknown, limit = Number.POSITIVE_INFINITY): string =>
  typeof value === 'string' ? value.replace(/\s+/g, ' ').trim().slice(0, limit) : '';

/** Models write some numbers as texts. NaN for anything else. */
export function numberIn(value: unknown): number {
  if (typeof value === 'string') return value.trim() === '' ? Number.NaN : Number(value);
  return typeof value === 'number' ? value : Number.NaN;
}

export const rangeIn = (entry: unknown) => ({
  start: numberIn(fieldsOf(entry).start),
  end: numberIn(fieldsOf(entry).end),
});
