/*
 * Drives the picture editor's state functions directly, without rendering a page. An edit begins
 * in startEdit and is handed from call to call, with small helpers standing in for the pointer and
 * the typing. Outcomes are judged partly on the edit itself and partly on the patch a save would
 * send, where null means that nothing differs from the base. The last table checks separately when
 * two versions of a step count as showing the same picture.
 */
import { expect, test } from 'vitest';
import { fakeStep } from '../../../../../test/support/pages/sample-library.ts';
import { seeded } from '../../../../../test/support/seeded.ts';
import { checkMarks, type Mark } from '../../../../shared/marks.ts';
import { zoomCropAt } from '../../../sheet/reframing.ts';
import { MARK_TOOLS, type ToolId } from '../marks/tools.ts';
import { dragTo, editLabel, press, release } from './gesture.ts';
import { isSamePicture, pictureEditPatch } from './patch.ts';
import {
  canUndo,
  chooseColor,
  chooseSize,
  dropLabel,
  finishLabel,
  type PictureChange,
  type PictureEdit,
  removeSelected,
  startEdit,
  switchTool,
  travel,
  withTurn,
} from './picture-edit.ts';

const LENS = { aspect: 16 / 9, zoom: 1 };
const BOX: Mark = { id: 'm1', type: 'rect', x: 10, y: 10, w: 30, h: 30 };
const LABEL: Mark = { id: 'm2', type: 'text', x: 50, y: 50, text: 'Old' };
/** As a newer release or another program may have written them. */
const FOREIGN: Mark[] = JSON.parse(
  '[{"type":"star","x":1},{"type":"rect","color":"violet","x":50,"y":50,"w":40,"h":40},{"type":"line","x1":"left"}]',
);

const editOf = (...annotations: Mark[]) => startEdit({ annotations, crop_hint: null });
const patchOf = (edit: PictureEdit) => pictureEditPatch(edit, (turns) => `turned ${turns}`);
/**
 * Without an open label this stays null, so finishLabel afterwards changes nothing.
 */
const typed = (edit: PictureEdit, text: string) => ({ ...edit, label: edit.label && { ...edit.label, text } });

/**
 * A press that starts no gesture, as with the text tool or on bare picture, still returns its
 * edit: the opened label or the cleared selection counts.
 */
function drag(start: PictureEdit, tool: ToolId, [x, y, toX, toY]: [number, number, number, number]): PictureEdit {
  const { edit, gesture } = press(switchTool(start, tool), { x, y }, {}, LENS);
  return gesture ? release(edit, dragTo(gesture, { x: toX, y: toY }, LENS)) : edit;
}

/**
 * Asks canUndo rather than the length of the undo list, because framing not yet recorded is a step
 * too. No label may be open: travel would return its input and the loop would not end.
 */
function rewound(edit: PictureEdit): { edit: PictureEdit; steps: number } {
  let [now, steps] = [edit, 0];
  for (; canUndo(now); steps++) now = travel(now, 'undo');
  return { edit: now, steps };
}

test('any run of edits can be saved, undone to nothing and redone to the same', () => {
  for (let seed = 1; seed <= 300; seed++) {
    const random = seeded(seed);
    const pick = <T>(first: T, ...more: T[]) => [first, ...more][Math.floor(random() * (more.length + 1))] ?? first;
    // Runs from -50 to 150, so drags also end outside the picture.
    const far = () => random() * 200 - 50;
    const near = () => random() * 100;
    const stored = [BOX, LABEL, ...FOREIGN];
    let edit = editOf(...stored);
    // A round changes the marks at most twice, so 40 rounds make at most 80 mark steps and stay
    // under the hundred that the history keeps. Beyond that, undoing could not reach the start.
    for (let count = 0; count < 40; count++) {
      edit = pick<PictureChange>(
        (now) =>
          finishLabel(typed(drag(now, pick<ToolId>('select', ...MARK_TOOLS), [near(), near(), far(), far()]), 'New')),
        (now) => drag(now, 'select', [near(), near(), far(), far()]),
        (now) => ({ ...switchTool(now, 'frame'), framing: zoomCropAt(now.framing, 0.5 + random(), 0.3, 0.6, 4, 3) }),
        (now) => chooseSize(chooseColor(now, pick('red', 'blue')), pick(3, 15)),
        (now) => travel(now, pick('undo', 'redo')),
        removeSelected,
        withTurn,
      )(edit);
      expect(checkMarks(edit.history.present, 'marks', stored), `seed ${seed}`).toBeNull();
    }
    // toContain compares by identity: the mark of unknown type must still be the very object that
    // was stored.
    expect(edit.history.present).toContain(FOREIGN[0]);
    const undone = rewound(edit);
    expect(patchOf(undone.edit), `seed ${seed}`).toBeNull();
    const redone = Array.from({ length: undone.steps }).reduce((now: PictureEdit) => travel(now, 'redo'), undone.edit);
    expect(patchOf(redone), `seed ${seed}`).toEqual(patchOf(edit));
  }
});

test('a turn takes the marks along and the framing off; four turns send no picture', () => {
  // The box at 10, 10 with sides of 30 lands at x = 100 - 10 - 30 = 60 and y = 10. The framing
  // becomes null, which is sent as a crop of the whole picture.
  const framed = startEdit({ annotations: [BOX], crop_hint: { width: 0.5 } });
  expect(patchOf(withTurn(framed))).toEqual({
    image_data: 'turned 1',
    has_screenshot: true,
    photo_removed: false,
    replaces_photo: true,
    annotations: [{ ...BOX, x: 60, y: 10 }],
    crop_hint: { x: 0, y: 0, width: 1, height: 1 },
  });
  expect(patchOf(withTurn(withTurn(withTurn(withTurn(editOf(BOX))))))).toBeNull();
});

test('a tool that is chosen while the picture turns stays chosen', () => {
  expect(withTurn(switchTool(editOf(BOX), 'blur'))).toMatchObject({ tool: 'blur', turns: 1 });
  const framed = withTurn(switchTool(editOf(BOX), 'frame'));
  // Equal values mean no framing is pending, so the turn leaves no extra undo step behind.
  expect(framed.snapshot).toEqual(framed.framing);
});

test('a turn that is older than the last hundred changes is not undone without its marks', () => {
  // The press lies inside the turned box and only selects it. The turn and 100 recolourings make
  // 101 mark changes, so the last one pushes out the turn, whose undo entry goes with it.
  let edit = drag(withTurn(editOf(BOX)), 'select', [70, 20, 70, 20]);
  for (let count = 0; count < 100; count++) edit = chooseColor(edit, count % 2 ? 'red' : 'blue');
  const undone = rewound(edit);
  expect([undone.steps, patchOf(undone.edit)]).toEqual([100, patchOf(withTurn(editOf(BOX)))]);
});

test('the 201st mark is refused with a reason, and a press that does not move records nothing', () => {
  const full = drag(editOf(...Array<Mark>(199).fill(BOX)), 'arrow', [1, 1, 9, 9]);
  const refused = drag(full, 'pen', [1, 1, 9, 9]);
  expect([refused.history.present.length, refused.note]).toEqual([200, 'A step can carry at most 200 marks.']);
  expect(drag(drag(editOf(BOX), 'rect', [5, 5, 5, 5]), 'select', [20, 20, 20, 20])).toMatchObject({
    undo: [],
    selection: 0,
  });
});

test('a press beside a new label only ends it; an emptied label is removed, but not by a save', () => {
  // The second press finds a label open in the text tool, so it returns early instead of opening
  // another.
  const ended = press(typed(drag(editOf(), 'text', [5, 5, 5, 5]), ' Here '), { x: 80, y: 80 }, {}, LENS).edit;
  expect(ended).toMatchObject({ tool: 'select', selection: 0, label: null, history: { present: [{ text: 'Here' }] } });
  const emptied = typed(editLabel(editOf(BOX, LABEL), 1), ' ');
  expect([patchOf(emptied), patchOf(finishLabel(emptied))]).toEqual([null, { annotations: [BOX] }]);
});

test('a dropped label leaves the marks as they were, and Redo brings back what was typed', () => {
  const drawn = drag(editOf(), 'rect', [10, 10, 40, 40]);
  const label = { anchor: { x: 50, y: 50 }, index: null, text: '' };
  // An empty new label adds no mark, so there is nothing to travel back over and the box's own
  // undo step must survive.
  expect(dropLabel({ ...drawn, label })).toMatchObject({ undo: [{}], redo: [], label: null });
  const dropped = dropLabel(typed({ ...drawn, label }, 'Valve'));
  expect([patchOf(dropped), dropped.tool]).toEqual([patchOf(drawn), drawn.tool]);
  expect(patchOf(travel(dropped, 'redo'))?.annotations).toMatchObject([{ type: 'rect' }, { text: 'Valve' }]);
});

test.each([
  ['saved as a file', { image_data: 'data:a' }, { edited_path: '/w/edited_1.png' }, true],
  ['moved with a copy', { frame_path: '/w/a.png' }, { frame_path: '/copy/a.png' }, true],
  ['turned', { frame_path: '/w/a.png' }, { frame_path: '/w/a.png', image_data: 'data:b' }, false],
  ['brought back by Undo', { edited_path: '/w/edited_1.png' }, { frame_path: '/w/a.png' }, false],
])('a picture that was %s', (_name, was, now, isSame) => {
  expect(isSamePicture(fakeStep(was, 0), fakeStep(now, 0))).toBe(isSame);
});
