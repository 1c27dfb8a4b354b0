// Asking the model where, in a stretch of activity, a procedure is performed, and reading what it says.

import { fieldsOf, listOf, type PlainRecord } from '../../../../shared/plain.ts';
import { VIDEO_MARKS } from '../../../../shared/prompt-kinds.ts';
import type { TimeRange } from '../../../../shared/recording.ts';
import { parseJsonObject } from '../asking/json-reply.ts';
import { cleanLine, numberIn, rangeIn, reworded, textBlock, type VideoAiRequest } from '../asking/request.ts';
import {
  GAP_RULE,
  jsonFormat,
  REGION_RULE,
  regionsTriageSchema,
  TRIAGE_MULTI_SYSTEM,
  TRIAGE_SCHEMA,
  TRIAGE_SYSTEM,
} from './prompts.ts';

export const MAX_TITLE = 120;
/**
 * Measured after the range is cut to its stretch, and lowered for stretches under 30 s.
 */
const MIN_PROCEDURE_SECONDS = 15;
/**
 * The allowance for one stretch; a joint request gets a multiple of it, up to four.
 */
const REPLY_TOKENS = 2048;
const EXCERPT_KEY = /^excerpt_\d+$/;

export interface Region extends TimeRange {
  /** How often the screen came to a new state. */
  events: number;
}

export interface Excerpt {
  region: Region;
  transcript: string;
}

export interface Procedure extends TimeRange {
  /**
   * Empty when the model gave no usable title; those who show it supply their own wording.
   */
  title: string;
  /** Found in a stretch that the first look had left out. */
  gap?: true;
}

/**
 * Two empty lists are a valid result, that nothing was found. A reply that could not be read is
 * null instead.
 */
export interface Triage {
  procedures: Procedure[];
  detours: TimeRange[];
}

export const spanText = ({ start, end }: TimeRange): string => `${Math.round(start)}-${Math.round(end)} s`;

/**
 * 9 events in 90 s give 6.0 a minute. A stretch shorter than one second counts as a full second,
 * which avoids a division by zero and absurd rates.
 */
function rateSentence({ start, end, events }: Region): string {
  if (events === 0) return 'The screen shows nothing here that it has not shown in the minutes before.';
  const rate = ((60 * events) / Math.max(1, end - start)).toFixed(1);
  return `The screen changed to a new state ${events} times here (${rate} a minute), so something is being done on screen.`;
}

export function buildRegionTriageRequest({ region, transcript }: Excerpt, duration: number): VideoAiRequest {
  // Without events, the wording must not claim new activity, as rateSentence says in the same line
  // that nothing new is shown.
  const activity = region.events > 0 ? 'the screen shows sustained new activity' : 'somebody works on screen';
  const where = `${VIDEO_MARKS.region}${spanText(region)}) is where ${activity}.`;
  const lines = [`${where} ${rateSentence(region)} ${REGION_RULE}`, `Duration: ${Math.round(duration)} s.`];
  return {
    kind: 'triage',
    prompt: 'video-region',
    system: TRIAGE_SYSTEM,
    content: [textBlock([...lines, 'Transcript:', transcript].join('\n'))],
    maxTokens: REPLY_TOKENS,
    outputConfig: jsonFormat(TRIAGE_SCHEMA),
  };
}

const nameOf = ({ title, start, end }: Procedure) => `"${title || 'untitled'}" (${spanText({ start, end })})`;

/** `marked` are all procedures that the recording is known to hold: what shows one of them again is none. */
export function buildGapTriageRequest(gap: Excerpt, duration: number, marked: Procedure[]): VideoAiRequest {
  const known = marked.length > 0 ? `\nMarked already: ${marked.map(nameOf).join('; ')}.` : '';
  // Only the text is changed. System prompt, schema and token limit stay those of a single
  // stretch, so the reply has the form that parseTriage reads.
  const request = reworded(buildRegionTriageRequest(gap, duration), (text) => `${GAP_RULE}${known}\n${text}`);
  return { ...request, kind: 'gap', prompt: 'video-gap' };
}

/** No like task in another program is lost by it: that would have shown new states. */
const ONCE_MORE = 'This excerpt alone is judged beside the others: mark only a task that none of them shows.';

/**
 * Excerpts are numbered by position. parseRegionsTriageParts must be given the regions in this
 * same order, or findings land on the wrong stretch.
 */
export function buildRegionsTriageRequest(excerpts: Excerpt[], duration: number): VideoAiRequest {
  const head = `${REGION_RULE} Apply this to each excerpt.\nDuration of the recording: ${Math.round(duration)} s.`;
  const blocks = excerpts.map(({ region, transcript }, at) => {
    const about = `${VIDEO_MARKS.excerpt}${at + 1} (${spanText(region)}). ${rateSentence(region)}`;
    return [region.events > 0 ? about : `${about} ${ONCE_MORE}`, 'Transcript:', transcript].join('\n');
  });
  // The token limit grows with the batch up to four excerpts: 3 give 6144, and 4 or 40 give 8192.
  return {
    kind: 'triage',
    prompt: 'video-regions',
    system: TRIAGE_MULTI_SYSTEM,
    content: [textBlock([head, ...blocks].join('\n\n'))],
    maxTokens: REPLY_TOKENS * Math.min(4, excerpts.length),
    outputConfig: jsonFormat(regionsTriageSchema(excerpts.length)),
  };
}

/** The model also sees some speech around the stretch; what it marks there is cut off. */
function clamped(entry: unknown, bounds: TimeRange): TimeRange[] {
  // The given times are tested for being finite, not the cut ones, because Math.min would turn an
  // endless range into one that ends at the bound. The result is a list of one or none, so that
  // flatMap drops what is unusable.
  const given = rangeIn(entry);
  const range = { start: Math.max(given.start, bounds.start), end: Math.min(given.end, bounds.end) };
  return Number.isFinite(given.start + given.end) && range.end > range.start ? [range] : [];
}

function readTriage(entry: unknown, bounds: TimeRange): Triage | null {
  const { procedures, detours } = fieldsOf(entry);
  // A missing procedures list makes the entry no answer, so the stretch can be asked about again.
  // Detours are optional: without a list of them there are simply none.
  if (!Array.isArray(procedures)) return null;
  // A whole recording may be that short.
  const shortest = Math.min(MIN_PROCEDURE_SECONDS, (bounds.end - bounds.start) / 2);
  // Length is checked after cutting: 90–112 within 100–200 keeps 12 s and is dropped, though 22 s
  // were marked. In a stretch of 20 s, 10 s are enough. Detours have no least length.
  return {
    procedures: procedures.flatMap((found) =>
      clamped(found, bounds)
        .filter(({ start, end }) => end - start >= shortest)
        .map((range) => ({ title: cleanLine(fieldsOf(found).title, MAX_TITLE), ...range })),
    ),
    detours: listOf(detours).flatMap((detour) => clamped(detour, bounds)),
  };
}

export const parseTriage = (reply: string, bounds: TimeRange): Triage | null =>
  readTriage(parseJsonObject(reply), bounds);

/** Null when the reply is unreadable; a null in the list for a region that it leaves out. */
export function parseRegionsTriageParts(reply: string, regions: TimeRange[]): (Triage | null)[] | null {
  // An unreadable reply becomes an empty object, which has neither form of entries and so ends in
  // the null below.
  const answer = parseJsonObject(reply) ?? {};
  const isKeyed = Object.keys(answer).some((key) => EXCERPT_KEY.test(key));
  // Entries may be keyed or stand in a numbered list; if a single key fits, the list is ignored. A
  // bare procedures list gives null, since nothing says which excerpt it belongs to.
  if (!isKeyed && !Array.isArray(answer.excerpts)) return null;
  const entryOf = (n: number) =>
    isKeyed ? answer[`excerpt_${n}`] : listOf(answer.excerpts).find((entry) => numberIn(fieldsOf(entry).excerpt) === n);
  return regions.map((region, at) => readTriage(entryOf(at + 1), region));
}

/**
 * Gives a length or the name of a type, never the value, because the result goes into the log.
 */
function sizeOf(value: unknown): string | number {
  if (Array.isArray(value)) return value.length;
  if (value === undefined) return 'missing';
  return value === null ? 'null' : typeof value;
}

function excerptsShape(answer: PlainRecord): string[] {
  // Reads as excerpt number, then number of procedures: "1:2 2:missing" means two for the first
  // and no list for the second. A number that is zero or unreadable shows as a question mark.
  const count = (number: number, entry: unknown) => `${number || '?'}:${sizeOf(fieldsOf(entry).procedures)}`;
  const listed = listOf(answer.excerpts).map((entry) => count(numberIn(fieldsOf(entry).excerpt), entry));
  const keyed = Object.entries(answer)
    .filter(([key]) => EXCERPT_KEY.test(key))
    .map(([key, entry]) => count(Number(key.slice('excerpt_'.length)), entry));
  return [listed, keyed].filter((all) => all.length > 0).map((all) => `excerpts ${all.slice(0, 20).join(' ')}`);
}

/** For the log, which must hold nothing that was said. */
export function replyShape(reply: string): string {
  const answer = parseJsonObject(reply);
  if (!answer) return `no JSON object (${reply.length} chars)`;
  // A key is the model's text too and could hold speech, so only short plain names are kept.
  // excerpt_1 contains a digit and shows as a question mark; excerptsShape reports those entries
  // by number.
  const keys = Object.keys(answer).map((key) => (/^[A-Za-z_]{1,24}$/.test(key) ? key : '?'));
  const procedures = Array.isArray(answer.procedures) ? [`procedures ${answer.procedures.length}`] : [];
  const parts = [`keys ${keys.slice(0, 12).join(',') || 'none'}`, ...excerptsShape(answer), ...procedures];
  // For {"procedures": []} this gives "keys procedures · procedures 0 (18 chars)".
  return `${parts.join(' · ')} (${reply.length} chars)`;
}
