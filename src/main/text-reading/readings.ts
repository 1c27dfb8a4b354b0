// Readings as they come from another process, and those that stand for a failure.

import { fieldsOf, finiteOrNull, integerOrNull, isOneOf, listOf, textOr, textOrNull } from '../../shared/plain.ts';
import type { ScreenClarity, ScreenReading, TextLine, TextWord } from '../../shared/reading.ts';
import { isBox } from '../../shared/rects.ts';
import { stopIfCancelled } from '../kit/cancelled.ts';

const MAX_ERROR_LENGTH = 120;

/** Runs `work`; a cancel meanwhile calls `stop`, which makes the work end, and then fails the call. */
export async function cancellable<T>(signal: AbortSignal | undefined, stop: () => void, work: () => Promise<T>) {
  // A signal that was aborted earlier doesn't fire again, so without this look the work would run
  // to its end.
  stopIfCancelled(signal);
  signal?.addEventListener('abort', stop);
  // The listener goes whether the work succeeds or fails; otherwise a signal used for many reads
  // would gather them.
  const result = await work().finally(() => signal?.removeEventListener('abort', stop));
  // A cancel wins over a result that still arrived.
  stopIfCancelled(signal);
  return result;
}

export function failedReading(reason: string): ScreenReading {
  // Cuts the whole sentence, so a long reason in `downReading` loses its end and the closing
  // bracket.
  const error = reason.slice(0, MAX_ERROR_LENGTH);
  return { lines: [], clarity: { clear: false, error }, error };
}

export function downReading(reason: string): ScreenReading {
  return { ...failedReading(`the text reader could not start (${reason || 'no reason given'})`), down: true };
}

const numberOf = (value: unknown) => finiteOrNull(value) ?? undefined;

/**
 * Gives a list of one or none, so that `flatMap` drops a bad word and keeps the rest of its line.
 */
function readWord(value: unknown): TextWord[] {
  const { text, at, conf, box, cover } = fieldsOf<TextWord>(value);
  if (!textOrNull(text) || !isBox(box)) return [];
  const placed = { at: integerOrNull(at) ?? undefined, box, cover: isBox(cover) ? cover : undefined };
  return [{ text: textOr(text), conf: numberOf(conf), ...placed }];
}

export function readLines(value: unknown): TextLine[] {
  return listOf(value).flatMap((line): TextLine[] => {
    const { text, box, words, conf, engine, sharp } = fieldsOf<TextLine>(line);
    if (!textOr(text).trim() || !isBox(box)) return [];
    const measures = { conf: numberOf(conf), sharp: numberOf(sharp) };
    const read = { text: textOr(text), box, words: listOf(words).flatMap(readWord) };
    // Whatever doesn't name `ppocr` counts as `vision`, also a line that names no engine, as in
    // the replies of the Mac's program.
    return [{ ...read, ...measures, engine: engine === 'ppocr' ? engine : 'vision' }];
  });
}

function readClarity(value: unknown): ScreenClarity {
  // Nothing here is taken on faith: `clear` must be exactly true, and an unknown `by` is left out.
  const { clear, by, lines, foggyShare, error } = fieldsOf<ScreenClarity>(value);
  return {
    clear: clear === true,
    by: isOneOf(['sharpness', 'no-detector', 'unreadable'], by) ? by : undefined,
    lines: numberOf(lines),
    foggyShare: finiteOrNull(foggyShare),
    error: textOrNull(error) ?? undefined,
  };
}

export function readReading(value: unknown): ScreenReading {
  const { w, h, lines, clarity, reuse } = fieldsOf<ScreenReading>(value);
  const { crops, reused } = fieldsOf(reuse);
  // Without `reuse` the field stays undefined, which differs from zero crops. A count that is no
  // finite number becomes 0.
  return {
    w: numberOf(w),
    h: numberOf(h),
    lines: readLines(lines),
    clarity: readClarity(clarity),
    reuse: reuse ? { crops: numberOf(crops) ?? 0, reused: numberOf(reused) ?? 0 } : undefined,
  };
}
