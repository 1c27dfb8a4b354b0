/*
 * Checks that edits of the open SOP, their undo history and the photos of its steps agree with one
 * another. A test opens a sample record, changes it through operations tied to that opening, and
 * then reads the document, the undo entries or the save status. Edits take effect at once, but
 * photos come through promises, so those have to settle before the outcome is read.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { fakeSop } from '../../../../test/support/pages/sample-library.ts';
import { createEditSession } from './edit-session.ts';
import { createOpenSop } from './open-sop.ts';
import { type EditorDoc, newPhotoPatch } from './steps.ts';

const KEPT = 'data:image/png;base64,kept';
const NEW = 'data:image/png;base64,new';
const NO_HOLDS = { get: () => ({ held: new Map() }), setHeld() {} };

/**
 * The record is opened before the operations are made, because they are bound to the opening
 * number read at that moment. Copying a picture succeeds here and gives KEPT.
 */
function session(steps: NonNullable<Parameters<typeof fakeSop>[2]>['steps'] = ['a', 'b', 'c']) {
  const openSop = createOpenSop();
  const clock = fakeClock();
  const editor = createEditSession({ openSop, holds: NO_HOLDS, clock, copyPicture: async () => KEPT });
  const { doc: loaded } = fakeSop('vat', 'Vat', { steps });
  openSop.openRecord('vat', loaded);
  const doc = (): EditorDoc => openSop.get().activeDoc ?? loaded;
  return {
    openSop,
    clock,
    doc,
    loaded,
    edit: editor.operations(openSop.get().openNo),
    undoCount: () => editor.get().undo.length,
    outline: () => doc().steps.map((step) => `${step.step_number || '§'}${step.instruction}`),
  };
}

test('steps are numbered around sections, and each change is undone by itself', () => {
  const { edit, outline } = session();
  edit.insertHere(0, 'section');
  edit.moveStep('step-1', 2);
  edit.insertHere(-1, 'text');
  edit.deleteStep('step-2');
  // Read from the bottom up, the expected list retells the edits: a section after a, a moved to
  // index 2, a text step on top, b deleted.
  const seen = [outline()];
  while (edit.undo()) seen.push(outline());
  expect(seen.map((steps) => steps.join(' '))).toEqual([
    '1 § 2a 3c',
    '1 § 2b 3a 4c',
    '§ 1b 2a 3c',
    '1a § 2b 3c',
    '1a 2b 3c',
  ]);
});

// Covers moves to the step's own place and past either end, and an unknown id whose hint 0 must
// not delete the step that stands there.
test('what changes nothing records nothing', () => {
  const { edit, undoCount, openSop } = session();
  const results = [
    edit.moveStep('step-1', 0),
    edit.moveStep('step-1', -1),
    edit.moveStep('step-3', 3),
    edit.deleteStep('gone', 0),
    edit.patchStep('step-1', () => null),
    edit.patchDoc(() => null),
  ];
  expect([results.includes(true), undoCount(), openSop.get().docStatus]).toEqual([false, 0, 'saved']);
});

// "O" and "Ot" share the entry that holds "Vat". The overview edit ends that run and so does the
// undo, which is why "Otter" goes back to "Ot" and not further. "Ot" comes twice because one undo
// takes back the overview alone.
test('changes of one run are undone together, unless something came between them', () => {
  const { edit, doc } = session();
  const type = (title: string) => edit.patchDoc({ title }, 'typing');
  type('O');
  type('Ot');
  edit.patchDoc({ overview: 'New.' });
  type('Oth');
  edit.undo();
  type('Ott');
  type('Otter');
  const titles = [doc().title];
  while (edit.undo()) titles.push(doc().title);
  expect(titles).toEqual(['Otter', 'Ot', 'Ot', 'Vat']);
});

test('undo leaves what belongs to the file as it is now', () => {
  const { edit, openSop, doc } = session();
  edit.patchDoc({ title: 'Other' });
  openSop.markSaved({ ...doc(), version_pending: true, updated_at: 'later' });
  edit.undo();
  expect(doc()).toMatchObject({ title: 'Vat', version_pending: true, updated_at: 'later' });
});

const ADDED = { edited_path: '/added.png', image_edited: true };

test.for([
  ['deleteStep', { frame_path: '/a.png' }],
  ['deletePhoto', { frame_path: '/a.png' }],
  ['deleteStep', ADDED],
  ['deletePhoto', ADDED],
] as const)('after %s the photo %j comes back, however far one undoes', async ([remove, photo]) => {
  const { edit, clock, doc } = session([photo, 'b']);
  // Makes an older history entry that shows the photo too, so the copy has to reach both entries.
  edit.patchStep('step-2', { instruction: 'typed' });
  edit[remove]('step-1');
  // Lets the copy of the picture arrive in the history before the undo reads it.
  await clock.advance(0);
  edit.undo();
  edit.undo();
  expect(doc().steps).toMatchObject([{ image_data: KEPT, replaces_photo: true }, { instruction: 'b' }]);
  expect(doc().steps[0]?.photo_removed).toBeFalsy();
});

test('undoing a new photo tells the save to remove it', () => {
  const { edit, doc } = session();
  edit.patchStep('step-1', newPhotoPatch(NEW));
  edit.undo();
  expect(doc().steps[0]).toMatchObject({ image_data: null, frame_path: '', photo_removed: true });
});

test('a photo that follows a removal takes nothing over from the old one', async () => {
  const marks = [{ type: 'text' as const, x: 1, y: 1, text: 'old' }];
  const { edit, doc } = session([{ frame_path: '/secret.png', crop_hint: { width: 0.5 }, annotations: marks }]);
  edit.deletePhoto('step-1');
  await edit.putPhoto('step-1', Promise.resolve(NEW));
  const fresh = {
    image_data: NEW,
    replaces_photo: true,
    photo_removed: false,
    crop_hint: { width: 1 },
    annotations: [],
  };
  expect(doc().steps[0]).toMatchObject(fresh);
});

test('a slow photo still lands while its SOP is being left, but never in the next SOP', async () => {
  const { edit, openSop, doc, loaded } = session();
  const [first, second] = [Promise.withResolvers<string>(), Promise.withResolvers<string>()];
  const puts = [edit.putPhoto('step-1', first.promise), edit.putPhoto('step-2', second.promise)];
  // From here new edits are refused, but a photo given earlier is checked against its opening
  // alone and still goes in.
  const endSettling = openSop.beginSettling();
  expect(edit.patchDoc({ title: 'late' })).toBe(false);
  first.resolve(NEW);
  expect(await puts[0]).toBe(true);

  // The next SOP is opened from the same record and has a step-2 as well, so it is the opening
  // number, not a missing step, that keeps the second photo out.
  openSop.openRecord('other', loaded);
  endSettling();
  second.resolve(NEW);
  expect(await puts[1]).toBe(false);
  expect(doc()).toBe(loaded);
});
