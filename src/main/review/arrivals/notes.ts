// A sentence for the reviewer about a draft that needs a closer look. Notes stay on the computer that made them.

import { fieldsOf, textOr } from '../../../shared/plain.ts';
import type { ArrivalItem, ArrivalNote } from '../../../shared/requests/review.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { isValidDocId } from '../../packages/ids.ts';

/**
 * Keeps a short code and a sentence for each draft id in a state file, up to a fixed number. The
 * same check runs on what is loaded, stored and handed out, so a malformed note drops out wherever
 * it turns up. Each change hands the state file a new map instead of altering the current one.
 */
export type ArrivalNotes = ReturnType<typeof createArrivalNotes>;

export const MAX_NOTES = 500;
const NOTICE_MAX = 200;
const CODE_RE = /^[a-z][a-z0-9-]{0,40}$/;

type Stored = [id: string, note: ArrivalNote & { at: string }];

function checked(note: unknown): ArrivalNote | null {
  const { code, notice } = fieldsOf<ArrivalNote>(note);
  // Only the code is required. The result has just these two fields, so the stored time never
  // leaves with a note.
  return CODE_RE.test(textOr(code)) ? { code: textOr(code), notice: textOr(notice).slice(0, NOTICE_MAX) } : null;
}

function readNotes(stored: unknown): Map<Stored[0], Stored[1]> {
  const entries = Object.entries(fieldsOf(stored)).flatMap(([id, given]): Stored[] => {
    const note = checked(given);
    // A missing time becomes empty text, which sorts first and so is dropped first.
    return note && isValidDocId(id) ? [[id, { ...note, at: textOr(fieldsOf(given).at) }]] : [];
  });
  return new Map(entries);
}

export function createArrivalNotes({ file, now = Date.now }: { file: string; now?: () => number }) {
  const state = createStateFile(file, { read: readNotes, write: (notes) => Object.fromEntries(notes) });
  const get = (id: string): ArrivalNote | null => checked(state.get().get(id));
  const allBut = (id: string) => [...state.get()].filter(([other]) => other !== id);

  return {
    get,
    /** Answers whether it was stored; never fails. */
    async set(id: string, given: ArrivalNote): Promise<boolean> {
      const note = checked(given);
      if (!note || !isValidDocId(id)) return false;
      const all: Stored[] = [...allBut(id), [id, { ...note, at: new Date(now()).toISOString() }]];
      // ISO times sort as text in order of time. With 500 other notes stored, a new one makes 501
      // and the oldest goes.
      return state.set(new Map(all.sort(([, a], [, b]) => a.at.localeCompare(b.at)).slice(-MAX_NOTES)));
    },
    async remove(id: string): Promise<void> {
      if (state.get().has(id)) await state.set(new Map(allBut(id)));
    },
    annotate: (items: ArrivalItem[]): ArrivalItem[] =>
      items.map((item) => {
        const review = get(item.id);
        return review ? { ...item, review } : item;
      }),
  };
}
