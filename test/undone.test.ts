// A random hand in the editor, on a real library: it types, deletes, moves, adds and removes photos and holds words back,
// while the SOP is being saved. Undo and redo always give back exactly what was there.

import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { createEditSession } from '../src/pages/state/open-sop/edit-session.ts';
import { createOpenSop } from '../src/pages/state/open-sop/open-sop.ts';
import { createSaver } from '../src/pages/state/open-sop/saver.ts';
import { type EditorDoc, type EditorStep, newPhotoPatch, type StepKind } from '../src/pages/state/open-sop/steps.ts';
import { fakeClock } from './support/fake-clock.ts';
import { seededDice } from './support/seeded.ts';
import { sopInRoom } from './support/sop-in-room.ts';
import { pngPicture } from './support/sop-package.ts';

const RUNS = 40;
const MOVES = 60;

/**
 * Photos from disk and photos still in memory take this same form, so a save that moves a photo
 * into a file leaves the comparison in `seen` unchanged.
 */
const dataUrlOf = (png: Uint8Array) => `data:image/png;base64,${Buffer.from(png).toString('base64')}`;

async function createWorld(seed: number) {
  // Every choice comes from this dice, so the seed named by a failure brings back the same
  // choices.
  const dice = seededDice(seed);
  const pick = <T>(choices: readonly T[]) => choices[dice.below(choices.length)] as T;
  const steps = [1, 2, 3].map((n) => ({ instruction: `step ${n}`, picture: pngPicture(8 + n) }));
  const { room, view, id } = await sopInRoom({ steps });
  const openSop = createOpenSop();
  const clock = fakeClock();
  const blurs = { held: new Map<string, string[]>() };

  function pictureIn(step: EditorStep): string | null {
    // A photo not yet saved lies in `image_data` and wins over the files. Otherwise the edited
    // file or the original frame is read from the working folder.
    const file = step.image_edited ? step.edited_path : step.frame_path;
    return step.image_data || (file ? dataUrlOf(readFileSync(path.resolve(room.workingDir, file))) : null);
  }
  const editor = createEditSession({
    openSop,
    holds: { get: () => blurs, setHeld: (held) => Object.assign(blurs, { held }) },
    clock,
    copyPicture: async (step) => pictureIn(step),
  });
  const saver = createSaver({
    openSop,
    clock,
    writer: {
      saveDocument: (slug, data, finalize, basedOn) => room.ask('document-save', { slug, data, finalize, basedOn }),
    },
    // Any message to the user counts as a fault, so a save that is refused fails the run.
    toast: (message) => faults.push(message),
    writeBlurs: async () => ({ refusal: null, notice: '' }),
    onStored: editor.followSave,
    refreshLibrary() {},
    scheduleLibraryRefresh() {},
  });
  const faults: string[] = [];
  openSop.openRecord(id, view);
  // Bound to the number of this opening, so it has to come after `openRecord`.
  const edit = editor.operations(openSop.get().openNo);
  const doc = () => openSop.get().activeDoc as EditorDoc;

  /** All that the user sees. */
  const seen = ({ title, overview, warnings, tags, steps: shown } = doc()) =>
    JSON.stringify({
      title,
      overview,
      warnings,
      tags,
      held: [...blurs.held],
      steps: shown.map((step) => [
        step.id,
        step.is_section_header,
        step.instruction,
        step.notes,
        step.annotations,
        step.turns ?? 0,
        pictureIn(step)?.slice(-60),
      ]),
    });

  // Shared by texts and new photos and never reset, so a repeated word cannot make two different
  // states look alike.
  let words = 0;
  const word = () => `.${++words}`;
  // Empty once no steps are left; the operations must then cope with an id that matches nothing.
  const stepId = () => pick(doc().steps)?.id ?? '';
  // Each answers whether it changed anything, and `run` adds a state to `past` only if so. A
  // change that reports this wrongly puts `past` out of step with the editor's history.
  const changes = [
    () => edit.patchDoc({ title: word() }),
    () => edit.patchDoc(({ warnings }) => ({ warnings: [...warnings, word()] })),
    () => edit.patchStep(stepId(), ({ instruction }) => ({ instruction: instruction + word() })),
    () => edit.patchStep(stepId(), { notes: '' }),
    () => edit.deleteStep(stepId()),
    () => edit.moveStep(stepId(), dice.below(doc().steps.length)),
    () => edit.insertHere(dice.below(doc().steps.length + 1) - 1, pick<StepKind>(['text', 'image', 'section'])),
    () => edit.patchStep(stepId(), newPhotoPatch(dataUrlOf(pngPicture(20 + ++words)))),
    // A turned photo, as the picture editor hands it over.
    () =>
      edit.patchStep(stepId(), ({ turns = 0 }) => ({
        image_data: dataUrlOf(pngPicture(20 + ++words)),
        has_screenshot: true,
        photo_removed: false,
        replaces_photo: true,
        turns: (turns + 1) % 4,
      })),
    () => edit.deletePhoto(stepId()),
    () => edit.hold(new Map([[word(), ['title']]])),
  ];
  /** What was seen before each change and after the last, and which of them is seen now. */
  const past = [seen()];
  let now = 0;

  return async function run(): Promise<string[]> {
    for (let move = 0; move < MOVES && faults.length === 0; move++) {
      // Of ten numbers, 0 to 4 change something, 5 to 7 undo or redo, 8 waits for a save, and 9
      // starts one that runs on during the next moves.
      const what = dice.below(10);
      if (what < 5) {
        // A new change drops the states that redo could have reached. With five states and `now`
        // at 2, the last two go, the new one is put at 3, and four remain.
        if (pick(changes)()) past.splice(++now, Number.POSITIVE_INFINITY, seen());
      } else if (what < 8) {
        const way = pick(['undo', 'undo', 'redo'] as const);
        const to = now + (way === 'undo' ? -1 : 1);
        // `in` binds tighter than `!==`: the answer must be true exactly when `past` has an entry
        // at `to`. Undo at 0 and redo at the end must therefore answer false.
        if (edit[way]() !== to in past) faults.push(`${way} did not go`);
        if (to in past) now = to;
      } else if (what === 8) await saver.save();
      else void saver.save();
      // Checked after saves as well, which must leave what the user sees as it was.
      if (seen() !== past[now]) faults.push(`after move ${move} (${what}): ${seen()} and not ${past[now]}`);
    }
    // Saves started without waiting may still be running, and the stored document is compared
    // next.
    await saver.settle();
    const stored = await room.open(openSop.get().activeId ?? '');
    // Turns are taken over from the editor's steps by id, so this last comparison says nothing
    // about whether they were stored. The same goes for held words, which `seen` reads from
    // `blurs`.
    const turns = new Map(doc().steps.map((step) => [step.id, step.turns]));
    const steps = stored.steps.map((step) => ({ ...step, turns: turns.get(step.id) }));
    if (seen({ ...stored, steps }) !== past[now]) faults.push(`stored: ${seen(stored)} and not ${past[now]}`);
    return faults;
  };
}

test('undo and redo give back exactly what was there, whatever was saved meanwhile', async () => {
  // Each seed gets a room and an editor of its own, one after the other, and the first that
  // reports a fault ends the test.
  for (let seed = 1; seed <= RUNS; seed++) expect(await (await createWorld(seed))(), `seed ${seed}`).toEqual([]);
});
