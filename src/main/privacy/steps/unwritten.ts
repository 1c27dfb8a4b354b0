// The blurs of the SOP in the editor, by its id, until they are written into its file. Only a crash leaves any here, and
// the next edit of that SOP begins with them.

import { fieldsOf, listOf } from '../../../shared/plain.ts';
import { createStateFile } from '../../kit/state-file.ts';
import type { StepBlur } from '../session/session.ts';

export type UnwrittenBlurs = ReturnType<typeof createUnwrittenBlurs>;

export function createUnwrittenBlurs(file: string) {
  const record = createStateFile<Map<string, unknown>>(file, {
    read: (stored) => new Map(Object.entries(fieldsOf(stored))),
    write: (blurs) => Object.fromEntries(blurs),
    mode: 0o600,
  });
  let lastChange: Promise<unknown> = Promise.resolve();

  /** With null, nothing of the SOP is kept. Ends when the disk holds this change and all before it. */
  async function keep(sop: string, left: unknown): Promise<void> {
    if (left || record.get().has(sop)) {
      const next = new Map(record.get());
      if (left) next.set(sop, left);
      else next.delete(sop);
      lastChange = next.size > 0 ? record.set(next) : record.remove();
    }
    await lastChange;
  }

  return {
    keep,
    keepOf: (sop: string, session: StepBlur) =>
      keep(sop, session.count() > 0 ? { blurs: session.snapshot(), turned: session.turned() } : null),
    find: (isOne: (sop: string) => boolean): unknown =>
      record
        .get()
        .entries()
        .find(([sop]) => isOne(sop))?.[1],
    /** For the session that goes on with them. An older release kept the list alone. */
    of(sop: string) {
      const left = record.get().get(sop);
      const { blurs = left, turned } = fieldsOf(left);
      return { restore: blurs, turned: new Map(listOf(turned) as [string, number][]) };
    },
  };
}
