// The review's lines with figures in them.

import { counted } from '../../../shared/counted.ts';
import type { ReviewPlace } from '../../../shared/privacy-review.ts';
import type { ScanProgress } from '../../../shared/video-import.ts';
import { dotted, percentOf, timeLeftLabel } from '../video/clocks.ts';
import type { ReviewRow, ReviewView, ScreenTrust, StripMark } from './view.ts';

/**
 * An empty `shown` means that nothing was left visible. Without rows the text promises no blurs at
 * all, so the counts are not looked at.
 */
export function blurSummary({ rows, places, shown }: ReviewView['totals']) {
  if (rows === 0) return { text: 'What you see is what gets sent.', shown: '' };
  return {
    text: `${counted(rows, 'blur')}, blurring ${counted(places, 'spot')}`,
    shown: shown > 0 ? `${counted(shown, 'spot')} left visible, sent as is` : '',
  };
}

export function hereSummary(places: readonly ReviewPlace[]) {
  const blurred = places.filter(({ on }) => on).length;
  return {
    text: blurred > 0 ? `${counted(blurred, 'spot')} blurred here` : 'Nothing blurred here',
    shown: blurred < places.length ? `${places.length - blurred} left visible` : '',
  };
}

export const rowCountsText = ({ screens, said }: ReviewRow): string =>
  dotted(
    screens.length > 0 && counted(screens.length, 'screen'),
    said.length > 0 && (said.length === 1 ? 'said once' : `said ${said.length}×`),
  );

/**
 * A screen that isn't in the list has index -1, which becomes 0 and so a dash: for screens 3 and
 * 7, time 7 gives "2 of 2" and time 5 gives "– of 2".
 */
export const rowScreenPosition = (screens: readonly number[], t: number): string =>
  `${screens.indexOf(t) + 1 || '–'} of ${screens.length}`;

/**
 * `i` is a screen's index among all frames, not a position in `marks`. With marks on 2 and 5,
 * index 5 gives "2 of 2" and index 3 gives "2 with blurs".
 */
export function markPosition(marks: readonly StripMark[], i: number): string {
  const at = marks.findIndex((mark) => mark.i === i);
  return at < 0 ? `${marks.length} with blurs` : `${at + 1} of ${marks.length}`;
}

function unreadWarning(count: number, total: number, partly: boolean): string {
  // A single screen keeps the "1 screen couldn’t" form, since "None of the 1 screens" would read
  // badly.
  const isAll = count >= total && total > 1;
  const subject = isAll ? `None of the ${total} screens could` : `${counted(count, 'screen')} couldn’t`;
  const them = count === 1 ? 'it' : 'them';
  const outcome = partly
    ? 'be fully read, so your blurs may miss small text there'
    : `be read, so your blurs aren’t matched on ${them}`;
  return `${subject} ${outcome}. Look at ${isAll ? 'each one' : them} yourself before you continue.`;
}

/** `trusts` has an entry for each screen. Only the page's own copy says that all is read: it also knows what failed. */
export function scanStatus(
  scan: Pick<ScanProgress, 'pct' | 'etaMs'> | null | undefined,
  trusts: readonly ScreenTrust[],
) {
  const count = (...kinds: ScreenTrust[]) => trusts.filter((trust) => kinds.includes(trust)).length;
  const total = trusts.length;
  if (count('waiting') > 0) {
    // The scan's own figure wins, even when it is 0. Without one, it is the share of screens no
    // longer waiting: one of three gives 33.
    const pct = scan?.pct ?? percentOf(total - count('waiting'), total);
    const text = dotted(`Reading screens · ${pct}%`, timeLeftLabel(scan?.etaMs));
    return { done: false, warn: false, pct, text };
  }
  // Quick and unclear screens were read in part. A single one sets the milder wording for the
  // whole warning, whose count still includes the unread screens.
  const partly = count('quick', 'unclear');
  const doubted = count('unread') + partly;
  const text = doubted > 0 ? unreadWarning(doubted, total, partly > 0) : `Matching on all ${counted(total, 'screen')}`;
  return { done: true, warn: doubted > 0, pct: 100, text };
}

export function notAddedSentence(count: number, error: string): string {
  const them = count === 1 ? 'it' : 'them';
  return (
    `${counted(count, 'blur')} could not be added (${error}), so nothing has been sent. ` +
    `Try again, or click ${them} to take ${them} away.`
  );
}
