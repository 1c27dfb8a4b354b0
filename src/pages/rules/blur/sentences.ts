// What the user is told when pictures were not read, and while a capture is held back.

import { counted } from '../../../shared/counted.ts';
import type { BlurGateReply, StepBlurView } from '../../../shared/requests/step-blur.ts';

const NUMBERS_NAMED = 8;

/**
 * A picture without a number may give null or undefined. `readerNote` then counts the pictures
 * instead of naming them.
 */
export type NumberOf = (key: string) => number | null | undefined;

/**
 * Names at most eight: ten numbers give the first eight `and 2 more`, while 1, 2, 3 give `1, 2 and
 * 3`. An empty list gives an empty text.
 */
export function listNumbers(numbers: readonly number[]): string {
  const rest = numbers.length - NUMBERS_NAMED;
  if (rest > 0) return `${numbers.slice(0, NUMBERS_NAMED).join(', ')} and ${rest} more`;
  return numbers.length > 1 ? `${numbers.slice(0, -1).join(', ')} and ${numbers.at(-1)}` : numbers.join();
}

/** Null while all is well, or reading still goes on. `word` is what one picture is called. */
export function readerNote(view: StepBlurView | null, word: string, numberOf?: NumberOf): string | null {
  if (!view || view.unread.length === 0) return null;
  const noneRead = view.unread.length >= view.total;
  // Stands before the test for loading, because a reader that is down with nothing read is worth
  // telling at once.
  if (view.down && noneRead) return `Couldn’t read the ${word}s, so a blur covers only where you draw it.`;
  if (view.loading || view.reading) return null;
  // A single picture goes on to the sentence below, which can name it.
  if (noneRead && view.total > 1) {
    return `None of the ${view.total} ${word}s could be read, so your blurs aren’t matched on them.`;
  }

  const isOne = view.unread.length === 1;
  // A key that isn't in `view.keys` has index -1, so its number is 0, and `|| []` drops it as it
  // does null.
  const numbers = view.unread.flatMap((key) => (numberOf ? numberOf(key) : view.keys.indexOf(key) + 1) || []);
  const named = `${word.charAt(0).toUpperCase()}${word.slice(1)}${isOne ? '' : 's'} ${listNumbers(numbers)}`;
  // Numbers are named only when every unread picture has one. With three unread and two numbers, a
  // list would hide the third, so the sentence gives the count.
  const subject = numbers.length === view.unread.length ? named : counted(view.unread.length, word);
  return [
    view.down && 'The text reader stopped partway.',
    `${subject} ${isOne ? 'wasn’t' : 'weren’t'} read, so your blurs aren’t matched on ${isOne ? 'it' : 'them'}.`,
    !noneRead && `What was found on the other ${word}s stays blurred.`,
  ]
    .filter(Boolean)
    .join(' ');
}

export type GateCase = 'blurring' | 'unread' | 'unread-failed' | 'damaged';

/** `asked`: this very request asked for a new reading. `tried`: any did. */
export function blurGateStep(reply: BlurGateReply, { asked = false, tried = false } = {}) {
  // The order of the tests decides. A failed reply is asked for again and never counts as clear.
  if (!reply.ok) return 'poll';
  if (reply.state === 'clear') return 'send';
  if (reply.state === 'damaged') return 'damaged';
  // Applies whatever state is left by now: a new reading that was asked for but not begun is a
  // failure, not a reason to go on polling.
  if (asked && !reply.reread?.ok) return 'unread-failed';
  // After one try, pictures that are still unread end in `unread-failed`, so the same offer isn't
  // made over and over.
  if (reply.state === 'unread') return tried ? 'unread-failed' : 'unread';
  return 'poll';
}

const GATE_MESSAGES = {
  blurring: [
    'Still blurring',
    'Ostrel is still blurring your screenshots. If you send now, some blurs may not be on yet.',
  ],
  'blurring, waiting': ['Still blurring', 'Ostrel is still blurring your screenshots. It sends when it’s done.'],
  unread: [
    'Some screenshots couldn’t be checked',
    'Ostrel couldn’t read the text on some of your screenshots, so your blurs may not cover them yet. Wait to try again, or send them as they are.',
  ],
  'unread, waiting': [
    'Checking your screenshots again',
    'Ostrel is reading those screenshots again. It sends when it’s done.',
  ],
  'unread-failed': [
    'Some screenshots still couldn’t be checked',
    'Ostrel still couldn’t read the text on some of your screenshots, so your blurs may not cover them. Nothing was sent. You can send anyway, or cancel and check them yourself.',
  ],
  damaged: [
    'Some blurs couldn’t be read back',
    'This capture’s saved blurs are damaged, so Ostrel can’t tell everything you had blurred. Nothing was sent. Discard the ones that are lost, check your screenshots, and blur again what you need. Covers already made stay.',
  ],
} as const;

export function blurGateMessage(shown: GateCase, waiting: boolean): { title: string; text: string } {
  // While waiting, `unread` has words of its own, and every other case takes those for blurring.
  const [title, text] = GATE_MESSAGES[waiting ? (shown === 'unread' ? 'unread, waiting' : 'blurring, waiting') : shown];
  return { title, text };
}
