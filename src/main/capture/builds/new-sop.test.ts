/*
 * Sends build requests through a whole capture room with a scripted model, then looks at the three
 * places a build can touch: the session, the working folder and the library. A failed build must
 * leave all of them as they were. A successful one must take out of the session just the frames it
 * used, so that whatever was captured meanwhile or not named stays there. The rest checks the
 * order of the steps and which window titles reach the model.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startCapture } from '../../../../test/support/capture-room.ts';
import { sopsIn } from '../../../../test/support/documents-room.ts';
import { plainPicture } from '../../../../test/support/pictures.ts';
import { type ModelReply, says } from '../../../../test/support/scripted-model.ts';

type Rig = Awaited<ReturnType<typeof startCapture>>;

/**
 * A build's working folder starts with `_new_`, so an empty list means that the build has cleaned
 * up after itself.
 */
const buildFolders = ({ room }: Rig) => readdirSync(room.workingDir).filter((name) => name.startsWith('_new_'));
const stepsIn = async ({ room }: Rig) => (await sopsIn(room.root)).flatMap(({ manifest }) => manifest.steps);

// Each case breaks off at the model, when the working folder already exists and the frames have
// been prepared, which is the point where something could be left behind.
test.each<[string, ModelReply, RegExp]>([
  ['a cut-off answer', says('{"steps": [', 'max_tokens'), /^The AI write-up was too long to finish\. /],
  ['a refusal', says('No.', 'refusal'), /^The AI did not write this SOP\./],
  ['prose', says('I would rather not.'), /could not turn this into steps/],
  ['a refused key', { status: 401, body: {} }, /refused this service’s key/],
])('after %s the session is as it was', async (_, reply, sentence) => {
  const rig = await startCapture({ script: () => reply });
  await rig.session('a', 'b');
  // Taken after the frames and before the request, so any frame marked as used or file removed by
  // the failed build shows up as a difference.
  const before = [await rig.status(), rig.files()];
  expect(await rig.ask('capture-submit')).toEqual({ ok: false, error: expect.stringMatching(sentence) });
  expect([await rig.status(), rig.files()]).toEqual(before);
  expect([buildFolders(rig), await stepsIn(rig)]).toEqual([[], []]);
});

// In both cases one frame is left: the build used `a`, and the other arrived after its frames had
// been read. Clearing the session as a whole would lose it.
test.each([
  ['a frame that is taken', (rig: Rig) => rig.shoot(), { active: false, frame_count: 1 }],
  ['a session that is started', (rig: Rig) => rig.session('next'), { active: true, frame_count: 1 }],
])('%s during a build survives it', async (_, meanwhile, left) => {
  const rig: Rig = await startCapture({
    // The script runs when the model is asked, so the new frame or session comes in the middle of
    // the build, between reading the frames and clearing them.
    script: () => meanwhile(rig).then(() => says([{ instruction: 'One.', from: [1] }])),
  });
  await rig.session('a');
  expect(await rig.ask('capture-submit')).toMatchObject({ ok: true, title: 'Illustrated SOP' });
  expect(await stepsIn(rig)).toHaveLength(1);
  // What has become an SOP is not offered for restoring.
  expect([await rig.status(), rig.files().length]).toMatchObject([{ ...left, recoverable: null }, 2]);
});

test('a build by hand takes the frames that it names, in that order, and leaves the others', async () => {
  const rig = await startCapture();
  await rig.session('a', 'b', 'c');
  // The middle frame is skipped here, and the sequence below names the last one first, so neither
  // the session's order nor its full set can pass by chance.
  const [a, , c] = (await rig.status()).frames.map(({ image_path: key }) => ({ kind: 'frame', key }));
  await rig.ask('capture-build-manual', {
    sequence: [c, { kind: 'note', text: 'Wait.' }, { kind: 'frame', key: '/etc/passwd' }, a],
  });
  const steps = await stepsIn(rig);
  expect(steps.flatMap(Object.keys)).not.toContain('number');
  expect(steps.map((step) => [step.instruction, !!step.frame_path])).toEqual([
    ['c', true],
    ['Wait.', false],
    ['a', true],
  ]);
  // Only frames that became steps are noted as used, so `b` is still in the session.
  expect(await rig.notes()).toEqual(['b']);
});

test('a session without frames, or without their files, builds nothing', async () => {
  const rig = await startCapture();
  expect(await rig.ask('capture-submit')).toEqual({ ok: false, error: 'No frames to submit' });
  await rig.session('a');
  // The session still lists the frame but its picture is gone. That gives a count of one and no
  // frame to send, hence a different sentence from the empty session above.
  rmSync((await rig.status()).frames[0]?.image_path ?? '');
  expect(await rig.ask('capture-submit')).toEqual({ ok: false, error: 'No frame files found on disk' });
});

test('uploaded pictures go by their names, and one that cannot be read is named', async () => {
  const rig = await startCapture();
  const upload = async (filename: string) => ({ filename, note: filename, buffer: await plainPicture() });
  // Sent with `b.png` first and without `ordered`, so the steps must come out sorted by file name.
  const files = await Promise.all(['b.png', 'a.png'].map(upload));
  // The first 20 bytes of a real picture: not empty, but too short to be read.
  const broken = { filename: 'c.png', buffer: files[0]?.buffer.subarray(0, 20) };
  expect(await rig.ask('capture-upload-images', { files: [...files, broken] })).toEqual({
    ok: false,
    error: '“c.png” is damaged and can’t be read.',
  });
  // The one damaged file fails the whole upload, and the folder made for it must be gone although
  // two pictures were good.
  expect(buildFolders(rig)).toEqual([]);
  await rig.ask('capture-upload-images', { files });
  expect((await stepsIn(rig)).map((step) => step.instruction)).toEqual(['a.png', 'b.png']);
});

test('a window’s title is left out beside a cover, and elsewhere goes without the words that are blurred', async () => {
  const rig = await startCapture();
  await rig.session('', '');
  // The state is changed on disk, between the session and the request, to give the frames a cover
  // and a blur.
  const file = path.join(rig.home, 'capture_state.json');
  const state = JSON.parse(readFileSync(file, 'utf8'));
  Object.assign(state.frames[0], { window_title: 'Under the box', blurred_image_path: state.frames[0].image_path });
  Object.assign(state.frames[1], { window_title: 'Order of Acme Ltd' });
  // The phrase has no space while the title says `Acme Ltd`, so the match must hold across the
  // gap. The words before it stay.
  writeFileSync(file, JSON.stringify({ ...state, blurs: [{ id: 'b1', kind: 'text', text: 'AcmeLtd' }] }));
  await rig.ask('capture-submit', { blurAnyway: true });
  const written = (await stepsIn(rig)).map((step) => step.instruction);
  // The first title must be missing entirely, because a cover does not tell which of its words are
  // to be hidden. The second loses only the blurred phrase.
  expect(written).toEqual([expect.not.stringContaining('Under'), expect.stringContaining('Order of █████')]);
});
