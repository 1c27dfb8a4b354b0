// View and merge, seen from the page on one side and the package on the other.

import { readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { sopInRoom } from '../../../../test/support/sop-in-room.ts';
import { pngPicture, readSop, writeZip } from '../../../../test/support/sop-package.ts';
import { failWith } from '../../../../test/support/watched-files.ts';
import type { StepEdit } from '../../../shared/sop-view.ts';
import { DISK_FULL } from '../../kit/disk-sentences.ts';

/**
 * Two pictures with different bytes, so that a test can read from a package's contents which of
 * them was carried.
 */
const CLEAR = pngPicture(8, 8, [255, 0, 0]);
const EDITED = pngPicture(8, 8, [0, 0, 0]);
const EDITED_URI = `data:image/png;base64,${EDITED.toString('base64')}`;

/**
 * Writes the package straight from a raw manifest, without a save in between, so a test can open
 * shapes that an edit would be refused for. The file name without its extension is the slug,
 * `odd`.
 */
async function openManifest(manifest: object, pictures: Record<string, Uint8Array> = {}) {
  const { room } = await sopInRoom();
  const file = path.join(room.root, 'odd.ostrel');
  await writeZip(file, { ...pictures, 'manifest.json': JSON.stringify(manifest) });
  return { room, file, view: await room.open('odd') };
}

describe('the view', () => {
  test('gives every field its type, and such an SOP can be saved again', async () => {
    // The null entry gives no step, so the view has one step where the file lists two;
    // `toMatchObject` compares the lengths of lists as well.
    const steps = [null, { id: 5, instruction: {}, crop_hint: { x: 'left', y: 0.5 }, annotations: 'none' }];
    const odd = { id: '../x', title: 5, updated_at: {}, version_seq: '2', warnings: [null], changelog: [7], steps };
    // A number is turned into text, but text is not read as a number: title 5 becomes '5', while
    // version_seq '2' falls back to 1 and so gives version '1.0'.
    const { room, view } = await openManifest(odd);
    expect(view).toMatchObject({
      id: null,
      title: '5',
      updated_at: '',
      version_seq: 1,
      version: '1.0',
      warnings: [''],
    });
    expect(view).toMatchObject({ author: 'Ann', category: 'General', tags: ['General'], changelog: [{ change: '' }] });
    expect(view.steps).toMatchObject([{ step_number: 0, instruction: '', crop_hint: { y: 0.5 }, annotations: [] }]);
    // What the view hands out comes back as the next edit, so its fields must have the types that
    // edits are tested for.
    expect(await room.save(view)).toMatchObject({ ok: true });
  });

  test('keeps whole characters and drops only lone halves', async () => {
    const { view } = await openManifest({ title: '𠮷田 🙂\ud83d!', steps: [] });
    expect(view.title).toBe('𠮷田 🙂!');
  });
});

describe('the merge', () => {
  test('renumbers, follows the steps with their frames, and keeps what the page does not know', async () => {
    // The same index 9 on each step shows that the merge carries this stored field along and does
    // not number it anew.
    const steps = ['a', 'b', 'c'].map((instruction) => ({ instruction, picture: pngPicture(), frame_index: 9 }));
    const { room, view, file } = await sopInRoom({ steps, subcategory: 'kept', author: 'Bo', overview: 'kept' });
    const [a, , c] = view.steps;
    // Step b is left out, c and a change places, and a header that was never stored comes between
    // them. The title is blank after trimming, so `mergeEdit` leaves the stored one.
    await room.save(view, {
      title: '   ',
      meta: { department: 'Lab', date: '2024-03-01' },
      steps: [{ ...c, heading: 'Last first' }, { id: 'new', is_section_header: true }, { ...a }],
    });
    const { manifest, pictures } = await readSop(file);
    expect(manifest).toMatchObject({ title: 'Guide', subcategory: 'kept', author: 'Bo', overview: 'kept' });
    // The edit carries only a day. `detailsFrom` puts it before the stored time of day, so
    // '2024-03-01' is joined to 'T09:30:00.000Z'.
    expect(manifest).toMatchObject({ department: 'Lab', created_at: '2024-03-01T09:30:00.000Z' });
    // Headers are not counted, so a is number 2 although it stands third. The header has no
    // picture, which is why its crop_hint is null.
    expect(manifest.steps).toMatchObject([
      { instruction: 'c', step_number: 1, heading: 'Last first', frame_index: 9 },
      { step_number: null, crop_hint: null },
      { instruction: 'a', step_number: 2 },
    ]);
    // No merged step finds b's frame by id, path or name, so it is dropped; the other two take the
    // new order and numbers.
    expect(manifest.original_frames).toEqual([
      { step_id: 'step-3', step_number: 1, original_path: 'frames/shot_3.png' },
      { step_id: 'step-1', step_number: 2, original_path: 'frames/shot_1.png' },
    ]);
    expect([...pictures.keys()].sort()).toEqual(['frames/shot_1.png', 'frames/shot_3.png']);
  });

  test('steps that share an id in a file merged by hand keep their own pictures and fields', async () => {
    // Both steps claim the id 'twin', and only frame_index and picture tell them apart: 0 goes
    // with CLEAR, 1 with EDITED.
    const steps = [CLEAR, EDITED].map((_, at) => ({ id: 'twin', frame_path: `frames/${at}.png`, frame_index: at }));
    const pictures = { 'frames/0.png': CLEAR, 'frames/1.png': EDITED };
    const { room, file, view } = await openManifest({ title: 'Merged', steps }, pictures);
    // `stepIdsOf` leaves 'twin' to the first step and derives another id for the second. Looked up
    // by the id in the file, both edits would land on one stored step, and a picture would be
    // lost.
    await room.save(view, { steps: view.steps.toReversed() });
    const saved = await readSop(file);
    const [first, second] = saved.manifest.steps ?? [];
    expect([first?.frame_index, second?.frame_index, second?.id]).toEqual([1, 0, 'twin']);
    expect(saved.pictures.get(first?.frame_path ?? '')).toEqual(EDITED);
  });

  test('two saves in one millisecond get different times', async () => {
    const { room, view, id } = await sopInRoom();
    // When the stored time equals the clock's, `timeAfter` finds it 0 ms ahead and writes one
    // millisecond more, so the two states can still be told apart.
    await room.save(view);
    const first = await room.open(id);
    await room.save(first);
    expect((await room.open(id)).updated_at).not.toBe(first.updated_at);
  });

  test('tells of tags beyond the cap and of pictures that are gone', async () => {
    const { room, view } = await sopInRoom({ steps: [{ picture: CLEAR }] });
    // The view was read before this, so the edit still names a picture that is no longer on disk.
    rmSync(view.steps[0]?.frame_path ?? '');
    // Numbering starts at 0, so of 102 tags the first hundred end with 'tag 99', and 'tag 100' and
    // 'tag 101' are dropped.
    const reply = await room.save(view, { tags: Array.from({ length: 102 }, (_, n) => `tag ${n}`) });
    expect(reply).toMatchObject({
      warning: 'Kept 100 keywords; 2 could not be saved. 1 picture is missing and could not be saved.',
      dropped_tags: ['tag 100', 'tag 101'],
    });
  });

  test('marks of a newer release pass as long as they are untouched', async () => {
    const newer = { type: 'rect', color: 'violet', x: 1, y: 1, w: 5, h: 5 };
    const { room, view } = await openManifest({ steps: [{ id: 's', annotations: [newer, { type: 'star' }] }] });
    // The marks are compared with those stored for step 's', and equal ones pass whatever their
    // type or colour.
    expect(await room.save(view)).toMatchObject({ ok: true });
    const saved = await room.open('odd');
    expect(saved.steps[0]?.annotations).toEqual([newer, { type: 'star' }]);
    // Only x differs, 2 instead of 1. That is enough to make it a new mark, which must then meet
    // the rules of this release.
    const moved = { steps: [{ id: 's', annotations: [{ ...newer, x: 2 }] }] };
    expect(await room.ask('document-save', { slug: 'odd', data: moved })).toMatchObject({ invalidPayload: true });
  });

  test('Undo brings back a mark of a newer release that a save has dropped', async () => {
    const { room, view } = await openManifest({ steps: [{ id: 's', annotations: [{ type: 'star' }] }] });
    // This request comes while the package still holds the star. By the last save the stored step
    // has no marks left that the returning star could be compared with.
    await room.ask('document-edit-begin', { slug: 'odd' });
    expect(await room.save(view, { steps: [{ id: 's', annotations: [] }] })).toMatchObject({ ok: true });
    expect(await room.save(await room.open('odd'), { steps: view.steps })).toMatchObject({ ok: true });
    expect((await room.open('odd')).steps[0]?.annotations).toEqual([{ type: 'star' }]);
  });
});

describe('a changed picture', () => {
  // One photo lies in the package three times: as the frame, as its marked copy and as the small
  // copy for display. Each of them would give away what a blur hides. `change` lays an edit over
  // the step as the view gave it, so the paths are sent along unless the edit overrides them.
  async function withPhoto() {
    const step = { id: 's', frame_path: 'frames/a.png', annotated_path: 'frames/marked.png' };
    const frame = { step_id: 's', original_path: 'frames/a.png', display_path: 'frames/small.png' };
    const pictures = { 'frames/a.png': CLEAR, 'frames/marked.png': CLEAR, 'frames/small.png': CLEAR };
    const { room, view, file } = await openManifest({ steps: [step], original_frames: [frame] }, pictures);
    return { room, file, change: (edit: StepEdit) => room.save(view, { steps: [{ ...view.steps[0], ...edit }] }) };
  }

  // The last column lists the pictures left after the save. Turning adds the edited one and keeps
  // the three clear copies; blurring or replacing leaves the edited one alone. Removal counts only
  // with an empty frame_path, so in the last row `withPhotoSettled` keeps everything.
  test.each<[string, StepEdit, Buffer[]]>([
    ['turned', { image_data: EDITED_URI }, [CLEAR, CLEAR, CLEAR, EDITED]],
    ['blurred', { image_data: EDITED_URI, blurred: true }, [EDITED]],
    ['replaced', { image_data: EDITED_URI, replaces_photo: true, frame_path: '' }, [EDITED]],
    ['removed', { photo_removed: true, frame_path: '' }, []],
    ['called removed but still named', { photo_removed: true }, [CLEAR, CLEAR, CLEAR]],
  ])('%s: the package carries exactly what it should', async (_name, edit, carried) => {
    const { room, file, change } = await withPhoto();
    expect(await change(edit)).not.toHaveProperty('warning');
    // The next save does not send the picture again.
    const view = await room.open('odd');
    const { image_data, edited_path } = view.steps[0] ?? {};
    // Rows without image_data expect undefined on both sides, since `&&` stops at the missing
    // value. In the others the picture comes back as a file and not as data.
    expect([image_data, edited_path && readFileSync(edited_path)]).toEqual([null, edit.image_data && EDITED]);
    await room.save(view);
    expect([...(await readSop(file)).pictures.values()]).toEqual(carried);
  });

  test('comes back with its deleted step, and goes on hiding the captured one', async () => {
    const { room, change } = await withPhoto();
    await change({ image_data: EDITED_URI });
    const view = await room.open('odd');
    await room.save(view, { steps: [] });
    // The stored manifest has no such step by now, so the merge starts from an empty one and takes
    // edited_path from the edit. Without it the captured picture would show again.
    await room.save(await room.open('odd'), { steps: view.steps });
    expect((await room.open('odd')).steps[0]).toMatchObject({ image_edited: true });
  });

  // The first name lies inside the working folder but has no file; the second resolves to a place
  // outside it.
  test.each(['frames/gone.png', '../outside.png'])('that is named as %s has no path', async (edited_path) => {
    const { view } = await openManifest({ steps: [{ id: 's', edited_path }] });
    expect(view.steps[0]).not.toHaveProperty('edited_path');
  });

  test('that was removed from an old SOP does not give way to that of another step', async () => {
    const steps = [CLEAR, EDITED].map((picture, index) => ({ picture, frame_index: index + 1 }));
    const { room, view, id } = await sopInRoom({ steps });
    const [first, second] = view.steps;
    // The removed step had frame_index 1, and after the swap the frame numbered 1 is shot_2.png.
    // Had the step kept its index, it would open with the other step's picture.
    await room.save(view, { steps: [{ ...second }, { ...first, photo_removed: true, frame_path: '' }] });
    expect((await room.open(id)).steps.map((step) => path.basename(step.frame_path))).toEqual(['shot_2.png', '']);
  });

  test('that cannot be stored stays inline, unless it was to hide the old one', async () => {
    const { room, file, change } = await withPhoto();
    // Only writes to files with 'edited_' in their name fail, so the package itself can still be
    // written.
    room.set.onFileCall = failWith('ENOSPC', ({ file, writes }) => writes && file.includes('edited_'));
    expect(await change({ image_data: EDITED_URI, blurred: true })).toEqual({ ok: false, error: DISK_FULL });
    expect(await change({ image_data: EDITED_URI })).toMatchObject({ ok: true });
    // The same bytes now rest in the manifest as text, since no file could take them.
    expect((await readSop(file)).manifest.steps[0]?.screenshot_b64).toBe(EDITED.toString('base64'));
  });

  test('cannot bring a secret of this computer into the package', async () => {
    const { room, file, change } = await withPhoto();
    const secret = path.join(path.dirname(room.workingDir), 'session.json');
    // A real file is put there, so its absence from the package cannot be explained by a path that
    // leads nowhere.
    await writeZip(secret, { token: 'secret' });
    await change({ frame_path: secret, edited_path: secret });
    expect([...(await readSop(file)).pictures.keys()]).not.toContain('frames/session.json');
  });
});
