/*
 * Sends requests through a fake gate to the real handlers, with the jobs of an import rig behind
 * them, and checks what comes back and what ends up in the job's record. The first test covers
 * starting: unusable paths, a closed file dialog and a second start. The second follows one import
 * from its go choices through the choice of procedures to its end, so its steps depend on their
 * order.
 */
import { expect, test } from 'vitest';
import { fakeGate } from '../../../../../test/support/fake-gate.ts';
import { startImportRig } from '../../../../../test/support/video-import-rig.ts';
import { registerImportRequests } from './requests.ts';

async function registered() {
  const rig = await startImportRig();
  const { guardedHandle, ask } = fakeGate();
  const dialogs = { opened: 0 };
  async function pickFile() {
    dialogs.opened++;
    return null;
  }
  registerImportRequests({ guardedHandle, jobs: rig.jobs, pickFile, checkRecording: async () => {}, log() {} });
  return { rig, ask, dialogs };
}

test('a start needs a whole path or a picked file, and opens no dialog while an import runs', async () => {
  const { rig, ask, dialogs } = await registered();
  // Empty, relative, and absolute but 4101 characters long.
  for (const path of ['', 'film.mp4', `/${'a'.repeat(4096)}.mp4`]) {
    expect(await ask('video-import-start', { path })).toEqual({ ok: false, error: 'Choose a video file.' });
  }
  expect(await ask('video-import-start', { source: 'pick' })).toEqual({ ok: false, cancelled: true });
  await rig.begin();
  expect(await ask('video-import-start', { source: 'pick' })).toMatchObject({
    error: 'A video is already being imported.',
  });
  // The first pick opened the dialog and was cancelled; the second was refused before it got that
  // far.
  expect(dialogs.opened).toBe(1);
});

test('choices are cleaned, and count once', async () => {
  const { rig, ask } = await registered();
  await rig.begin();
  // One character too many in the hint, and a privacy value in the wrong case, which falls back to
  // `off`.
  const choices = { hint: 'h'.repeat(301), privacy: 'MANUAL', keepFaces: false, author: ' Ada\nL ', department: '' };
  await ask('video-import-go', choices);
  expect(await ask('video-import-go', choices)).toEqual({ ok: false, error: 'This import has already started.' });
  expect(rig.job().go).toEqual({ hint: 'h'.repeat(300), privacy: 'off', keepFaces: false, author: 'Ada L' });

  await rig.until(({ choose }) => choose);
  // The first index above the highest allowed, 999, then a fraction, then one entry more than the
  // 200 allowed.
  for (const indices of [[1000], [0.5], Array(201).fill(0)]) {
    expect(await ask('video-import-choose', { indices })).toEqual({
      ok: false,
      error: 'Choose the procedures to write.',
    });
  }
  // Choosing nothing is a valid answer here.
  await ask('video-import-choose', { indices: [] });
  expect((await rig.ended()).result).toEqual(expect.not.objectContaining({ rest: expect.anything() }));
  expect(rig.held).toEqual([]);
});
