// Notices a page that has stopped answering. It counts our own ticks, not the clock, so that neither a busy main
// process nor a computer waking from sleep makes a sound page look hung.

import type { Target } from '../browser/targets.ts';
import type { PageHost } from '../pages/page.ts';

export interface PulseTimes {
  tickMs: number;
  /** Missed ticks until the program is told, and until the user is. */
  unresponsive: number;
  stuck: number;
}

export const PULSE: PulseTimes = Object.freeze({ tickMs: 1000, unresponsive: 5, stuck: 20 });

export function watchPulse({ events, target }: PageHost, onStuck: () => void, times = PULSE): void {
  let missed = 0;
  let timer: NodeJS.Timeout | undefined;

  function answered(): void {
    if (missed > times.unresponsive) events.emit('responsive');
    missed = 0;
  }

  function tick({ session }: Target): void {
    if (missed === 0) session.send('Runtime.evaluate', { expression: '0' }).then(answered, answered);
    if (missed === times.unresponsive) events.emit('unresponsive');
    if (missed > 0 && missed % times.stuck === 0) onStuck();
    missed++;
  }

  events.on('loaded', () => {
    answered();
    timer ??= setInterval(() => void target.then(tick), times.tickMs).unref();
  });
  for (const end of ['gone', 'destroyed'] as const) {
    events.on(end, () => {
      clearInterval(timer);
      timer = undefined;
      missed = 0;
    });
  }
}
