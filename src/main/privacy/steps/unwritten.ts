// The blurs of the SOP in the editor, by its id, until they are written into its file. Only a crash leaves any here, and
// the next edit of that SOP begins with them.

import type { SavedBlur } from '../../../shared/blurs.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { createStateFile } from '../../kit/state-file.ts';

export type UnwrittenBlurs = ReturnType<typeof createUnwrittenBlurs>;

export function createUnwrittenBlurs(file: string) {
  const record = createStateFile<Map<string, unknown>>(file, {
    read: (stored) => new Map(Object.entries(fieldsOf(stored))),
    write: (blurs) => Object.fromEntries(blurs),
    mode: 0o600,
  });
  let lastChange: Promise<unknown> = Promise.resolve();

  return {
    find: (isOne: (sop: string) => boolean): unknown =>
      record
        .get()
        .entries()
        .find(([sop]) => isOne(sop))?.[1],
    of: (sop: string): unknown => record.get().get(sop),
    /** With none, nothing of the SOP is kept. Ends when the disk holds this change and all before it. */
    async keep(sop: string, blurs: readonly SavedBlur[]): Promise<void> {
      if (blurs.length > 0 || record.get().has(sop)) {
        const next = new Map(record.get());
        if (blurs.length > 0) next.set(sop, blurs);
        else next.delete(sop);
        lastChange = next.size > 0 ? record.set(next) : record.remove();
      }
      await lastChange;
    },
  };
}
