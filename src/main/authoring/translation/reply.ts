// Reads the model's translation strictly: it must be the payload that was sent, whole, in other words.

import { isOneOf, isRecord, type PlainRecord } from '../../../shared/plain.ts';
import { STEP_TEXTS } from '../../../shared/step-texts.ts';
import { entriesByPlace, hasContent, type IndexedEntry, TOP_TEXTS, type TranslationPayload } from './payload.ts';

/**
 * `assertComplete` walks these three keys, and together with `TOP_TEXTS` they are the whole set of
 * top-level keys a reply may have. A key missing here is refused as unexpected before its content
 * is looked at.
 */
const LISTS = ['steps', 'warnings', 'changelog'] as const;
const ALLOWED_TOP_KEYS = [...TOP_TEXTS, ...LISTS];
const FENCE = '```';

/**
 * Cuts from the first opening brace to the last closing one, which also drops prose around the
 * object. When words come before the fence the pattern does not match, and the cut by braces does
 * the work instead. Without such a pair the text goes on whole, so `["Ventil"]` still parses and
 * is refused by `validateShape`.
 */
function extractJsonObject(text: string): string {
  const opened = text.trim().replace(/^```(?:json)?\s*/i, '');
  const stripped = opened.endsWith(FENCE) ? opened.slice(0, -FENCE.length).trimEnd() : opened;
  const [first, last] = [stripped.indexOf('{'), stripped.lastIndexOf('}')];
  return first === -1 || last < first ? stripped : stripped.slice(first, last + 1);
}

function validateIndexedArray(list: unknown, label: string, allowedKeys: readonly string[]): IndexedEntry[] {
  if (!Array.isArray(list)) throw new Error(`"${label}" is present but not an array`);
  return list.map((entry: unknown) => {
    if (!isRecord(entry)) throw new Error(`a ${label} entry is not an object`);
    if (typeof entry.i !== 'number') throw new Error(`a ${label} entry has a non-numeric "i"`);
    // One foreign key fails the whole reply instead of being dropped, so a field that is not for
    // translation, such as `frame_path`, cannot come back changed.
    const stray = Object.keys(entry).find((key) => key !== 'i' && !allowedKeys.includes(key));
    if (stray !== undefined) throw new Error(`a ${label} entry has an unexpected key "${stray}"`);
    // The spread alone would leave `i` typed as unknown; naming it again carries over the number
    // that was checked above.
    return { ...entry, i: entry.i };
  });
}

/**
 * An absent key is allowed here, and `assertComplete` decides later whether it was needed. A null
 * is not absent and throws.
 */
function topText(parsed: PlainRecord, key: string): string | undefined {
  const value = parsed[key];
  if (value === undefined || typeof value === 'string') return value;
  throw new Error(`"${key}" is present but not a string`);
}

function validateShape(parsed: unknown): TranslationPayload {
  if (!isRecord(parsed)) throw new Error('translation is not a JSON object');
  const stray = Object.keys(parsed).find((key) => !isOneOf(ALLOWED_TOP_KEYS, key));
  if (stray !== undefined) throw new Error(`unexpected top-level key "${stray}"`);
  // The two names are bound by position, so they are right only while `TOP_TEXTS` lists the title
  // before the overview.
  const [title, overview] = TOP_TEXTS.map((key) => topText(parsed, key));
  const { steps, warnings, changelog } = parsed;
  // Steps are the one list that a reply must have, even if empty. Absent warnings or changelog
  // pass, and their keys are then left off the result.
  if (!Array.isArray(steps)) throw new Error('"steps" is missing or not an array');
  return {
    steps: validateIndexedArray(steps, 'steps', STEP_TEXTS),
    ...(title !== undefined && { title }),
    ...(overview !== undefined && { overview }),
    ...(warnings !== undefined && { warnings: validateIndexedArray(warnings, 'warnings', ['text']) }),
    ...(changelog !== undefined && { changelog: validateIndexedArray(changelog, 'changelog', ['change']) }),
  };
}

/** Half a translation would leave under the name of a whole one. */
function assertComplete(translated: TranslationPayload, sent: TranslationPayload): void {
  // Only what was sent is demanded. An overview that was not sent may be missing from the reply.
  const lacking = TOP_TEXTS.find((key) => sent[key] !== undefined && !hasContent(translated[key]));
  if (lacking) throw new Error(`"${lacking}" is missing or empty`);
  for (const label of LISTS) {
    const answers = entriesByPlace(translated[label]);
    // Entries are paired by `i`, not by their order in the reply. One that was sent with no texts
    // demands nothing, while each text that was sent needs an answer with content under the same
    // key.
    for (const { i, ...texts } of sent[label] ?? []) {
      const field = Object.keys(texts).find((key) => !hasContent(answers.get(i)?.[key]));
      if (field) throw new Error(`"${field}" of the ${label} entry ${i} is missing or empty`);
    }
  }
}

/**
 * Throws on text that does not parse, on a wrong shape and on a gap, in that order.
 * `translateDocument` puts the message into its second request, so it has to say what is wrong.
 */
export function parseAndValidate(text: string, sent: TranslationPayload): TranslationPayload {
  const translated = validateShape(JSON.parse(extractJsonObject(text)));
  assertComplete(translated, sent);
  return translated;
}

/**
 * Gives back the character itself only for punctuation of JSON and the backtick; a letter is
 * reported as `text`, so none of the reply's words reach the log.
 */
function charKind(char: string | undefined): string {
  if (char === undefined) return 'nothing';
  if ('{}[]"`,:'.includes(char)) return char;
  if (/\s/.test(char)) return 'space';
  return /\d/.test(char) ? 'digit' : 'text';
}

function failureKind(message: string): string {
  // Takes just the number, since a parser's message can quote the reply. It counts within the text
  // that `extractJsonObject` cut out, whereas `length` below is that of the whole trimmed reply.
  const position = /\bposition (\d+)/.exec(message)?.[1];
  if (position !== undefined) return `not JSON at character ${position}`;
  return message.includes('JSON') ? 'not JSON' : 'the wrong shape';
}

/** For the log: what an unusable reply looked like, without a word of it. */
export function describeFailure(reply: string, errorMessage: string): string {
  const text = reply.trim();
  const count = (char: string) => text.split(char).length - 1;
  return [
    failureKind(errorMessage),
    `length=${text.length}`,
    `starts=${charKind(text.at(0))}`,
    `ends=${charKind(text.at(-1))}`,
    `fenced=${text.startsWith(FENCE)}`,
    `braces=${count('{')}/${count('}')}`,
    `brackets=${count('[')}/${count(']')}`,
  ].join(' ');
}
