// From the start of a process until its page has painted, and the memory it then holds: a bare browser window,
// the runtime with the same one-line page, and the whole program with its first screen.

import { type Line, median } from './line.ts';
import { paintedAt } from './support/in-page.ts';
import { openStage, type Subject } from './support/subjects.ts';

const ROUNDS = 11;
const SUBJECTS: Subject[] = ['bare', 'runtime', 'program'];

export async function measure(): Promise<Line[]> {
  const stage = await openStage();
  const results: { subject: Subject; ms: number; MB: number }[] = [];
  try {
    // In turns, so that a busy moment hits all alike. The first round makes the profiles and does not count.
    for (let round = 0; round <= ROUNDS; round++) {
      for (const subject of SUBJECTS) {
        const { page, startedAt, megabytes, stop } = await stage.start(subject);
        const ms = (await page.evaluate(paintedAt)) - startedAt;
        if (round > 0) results.push({ subject, ms, MB: megabytes() });
        await stop();
      }
    }
  } finally {
    stage.close();
  }

  function line(name: string, subject: Subject, unit: 'ms' | 'MB', aim?: number): Line {
    const of = (which: Subject) => median(results.filter((it) => it.subject === which).map((it) => it[unit]));
    return { name, ours: of(subject), limit: of('bare'), against: 'a bare browser window', unit, aim };
  }
  return [
    line('start to paint, the runtime', 'runtime', 'ms', 1.5),
    line('start to paint, the whole program', 'program', 'ms', 1.5),
    line('memory, the runtime', 'runtime', 'MB'),
    line('memory, the whole program', 'program', 'MB'),
  ].filter(({ limit }) => limit > 0);
}
