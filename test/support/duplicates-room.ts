// The duplicates room beside a computer's documents, with a model that needs no window.

import { onTestFinished, vi } from 'vitest';
import { createDuplicates } from '../../src/main/duplicates/duplicates.ts';
import { EXPECTED_DIM, readVector } from '../../src/main/duplicates/embedding/vector.ts';
import type { ModelAnswer } from '../../src/main/models/models.ts';
import type { LibraryChange } from '../../src/main/storage/watcher/burst.ts';
import { systemClock } from '../../src/shared/clock.ts';
import { startRoom } from './documents-room.ts';
import { type SopDraft, writeSop } from './sop-package.ts';
import { tempFolder } from './temp-folder.ts';

/** Points in a direction: two vectors' similarity is the cosine of the angle between them. */
export function vectorAt(degrees: number): number[] {
  // The first two numbers are cosine and sine and the rest are zero, so the length is 1. 0 and 60
  // degrees have a similarity of 0.5, 0 and 90 degrees one of about 0.
  const angle = (degrees * Math.PI) / 180;
  return [Math.cos(angle), Math.sin(angle), ...Array.from({ length: EXPECTED_DIM - 2 }, () => 0)];
}

/** The model reads the direction from the text, where it stands as "at 30". No pause takes time; no retry comes. */
export async function startDuplicatesRoom(home = tempFolder(), user = 'Ann') {
  const room = await startRoom({ home, user });
  const model = {
    answer: { ok: true, folder: '' } as ModelAnswer,
    asked: 0,
    embedded: [] as string[],
    // Awaited before the vector is given, after the text has been added to `embedded`. A test can
    // hold an embedding back here or make it fail.
    beforeText: async (_text: string) => {},
  };
  // Counts walks through the library and lists the manifests read, so a test can tell whether work
  // was repeated.
  const seen = { walks: 0, reads: [] as string[] };
  // The clock splits pauses at 10 000: a shorter one runs with no delay on the system clock, while
  // one of 10 000 or more is dropped and gets a cancel function that does nothing.
  const duplicates = createDuplicates({
    ...room.given,
    documents: room.documents,
    clock: { ...systemClock, after: (ms, run) => (ms < 10_000 ? systemClock.after(0, run) : () => {}) },
    library: {
      probe: room.library.probe,
      listedSops(since) {
        seen.walks++;
        return room.library.listedSops(since);
      },
    },
    packages: {
      readManifest(file) {
        seen.reads.push(file);
        return room.packages.readManifest(file);
      },
    },
    pictures: { sanitizeImage: async (bytes) => Buffer.from(bytes) },
    ai: { messages: { create: (request) => room.set.model(request) } },
    models: {
      onChange: () => () => {},
      status: async () => model.answer,
      async ask() {
        model.asked++;
        return model.answer;
      },
    },
    async embed(text) {
      model.embedded.push(text);
      await model.beforeText(text);
      // The first match counts, in whole digits: "Point at 30." gives 30. The pattern has no word
      // boundary, so "that 5" would match as well. Without a match the number is NaN.
      const vector = readVector(vectorAt(Number(/at (\d+)/.exec(text)?.[1])));
      if (!vector) throw new Error('no direction');
      return { vector };
    },
  });
  // From here on the documents and versions reach this room through the switch, for merges,
  // deletions and blurs.
  room.set.duplicates = duplicates;
  // Vitest accepts this only while a test runs, so the room must be started inside a test.
  onTestFinished(duplicates.stop);

  const fileOf = (name: string) => `${room.root}/${name}.ostrel`;

  /** Waits for a sweep that has something to embed. */
  async function sweep(change?: LibraryChange): Promise<void> {
    // A sweep is recognised by its log line. Changing the wording of that line makes this wait run
    // into its timeout.
    const sweeps = () => room.lines.filter((line) => line.startsWith('[embed] sweep(')).length;
    // Counted before scheduling, so that an earlier sweep does not end the wait.
    const before = sweeps();
    duplicates.scheduleSweep('test', 0, change);
    await vi.waitUntil(() => sweeps() > before, { interval: 5 });
  }

  async function audit(request = {}) {
    const reply = await room.ask('dup-audit', request);
    if (!reply.ok) throw new Error(`no audit: ${reply.error}`);
    return reply;
  }

  return {
    ...room,
    home,
    duplicates,
    model,
    seen,
    fileOf,
    sweep,
    audit,
    async put(name: string, degrees: number, draft: SopDraft = {}) {
      // The default step carries the words the model reads its direction from. Steps in `draft`
      // replace it, and `degrees` then has no effect.
      const sop = await writeSop(fileOf(name), { steps: [`Point at ${degrees}.`], ...draft });
      // The file was written behind the library's back, so the index has to be read again before
      // the SOP is listed.
      await room.library.index.refresh();
      return sop;
    },
    pairs: async (request = {}) => (await audit(request)).pairs.map(({ a, b }) => `${a.title}+${b.title}`),
  };
}
