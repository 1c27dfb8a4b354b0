// The Review place in the top bar.

import { counted } from '../../../shared/counted.ts';

/**
 * The plural is spelled out because an added “s” would not do here.
 */
export const countedProcesses = (count: number): string => counted(count, 'process', 'processes');

export function reviewTabModel(sops: number, { processes = 0 } = {}) {
  // `|| 0` catches `NaN` and `Math.max` catches negative counts, so a badge is never below zero.
  const [badge, procBadge] = [Math.max(sops || 0, 0), Math.max(processes || 0, 0)];
  const waiting = [badge > 0 && counted(badge, 'SOP'), procBadge > 0 && countedProcesses(procBadge)];
  // A count of zero left `false` in the list, and `flatMap` drops it.
  const title = waiting.flatMap((what) => (what ? `${what} waiting for review` : [])).join(' · ');
  return { label: 'Review', badge, procBadge, title: title || 'SOPs and processes waiting for review appear here' };
}
