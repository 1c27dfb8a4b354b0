// Since when something has been the case with a library's proof. These times outlive a restart.

import path from 'node:path';
import { fieldsOf, finiteOrNull } from '../../../shared/plain.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { type ByLibrary, readByLibrary, without } from './by-library.ts';

interface Marks {
  /** The open folder was first seen not to match. */
  since: ByLibrary<number>;
  /** The service asked for a fresh sign-in, right after one. */
  refused: ByLibrary<number>;
  /** An add began, after which the proof is to be replaced by one of this computer. */
  owed: ByLibrary<number>;
}

function readMarks(stored: unknown): Marks {
  const read = (kind: keyof Marks) => readByLibrary(fieldsOf(stored).v === 1 && fieldsOf(stored)[kind], finiteOrNull);
  return { since: read('since'), refused: read('refused'), owed: read('owed') };
}

export type ProofMarks = ReturnType<typeof createProofMarks>;

export function createProofMarks(stateDir: string) {
  const file = createStateFile(path.join(stateDir, 'state.json'), {
    read: readMarks,
    write: (marks) => ({ v: 1, ...marks }),
  });
  const get = (kind: keyof Marks, id: string): number | undefined => file.get()[kind][id];

  return {
    get,
    async set(kind: keyof Marks, id: string, at: number): Promise<void> {
      if (get(kind, id) !== at) await file.set({ ...file.get(), [kind]: { ...file.get()[kind], [id]: at } });
    },
    async clear(kind: keyof Marks, id: string): Promise<void> {
      if (get(kind, id) !== undefined) await file.set({ ...file.get(), [kind]: without(file.get()[kind], id) });
    },
  };
}
