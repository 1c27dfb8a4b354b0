/*
 * Runs captures and SOP edits from a picture with something red on it to the pictures that would
 * be sent or saved, and checks that no red shows where a blur should hide it. Most tests drive a
 * rig: they hand it pictures, draw boxes or add texts, wait until its gate or view settles, and
 * look at the pixels that come out. A rig keeps its files in a home folder, and a second rig on
 * the same folder plays the program after a restart or a crash. Promises that a test resolves
 * itself hold back reading or loading, so that something can happen in between.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setImmediate as giveWay } from 'node:timers/promises';
import sharp from 'sharp';
import { describe, expect, onTestFinished, test } from 'vitest';
import { asDataUrl, secretPicture, startBlurs } from '../../../test/support/blur-rig.ts';
import { hasRedPixel } from '../../../test/support/exported-files.ts';
import { plainPicture } from '../../../test/support/pictures.ts';
import { lineAt } from '../../../test/support/reading.ts';
import { seeded } from '../../../test/support/seeded.ts';
import { putFiles, tempFolder } from '../../../test/support/temp-folder.ts';
import { systemClock } from '../../shared/clock.ts';
import { loadableUrl } from '../../shared/page-address.ts';
import type { ScreenReading } from '../../shared/reading.ts';
import type { Rect } from '../../shared/rects.ts';
import { failure } from '../../shared/reply.ts';
import { captureWithoutUsed } from '../capture/session/sessions.ts';
import { digestOfBytes } from '../kit/file-digest.ts';
import { withoutData } from '../pictures/picture-data.ts';
import { createStepBlur } from './session/session.ts';

type Rig = ReturnType<typeof startBlurs>;

/**
 * Left, top, width and height as fractions of the picture. On one 200 pixels wide, the box runs
 * from 16 to 66 across.
 */
const OVER_SECRET: Rect = [0.08, 0.15, 0.25, 0.3];
const boxOn = (key: string, mode: 'here' | 'everywhere' = 'everywhere') =>
  ({ op: 'box', key, mode, box: OVER_SECRET }) as const;
/**
 * Gives one answer for each picture, in their order. True means that red still shows, so that
 * picture is not covered.
 */
const redIn = (pictures: Buffer[]) => Promise.all(pictures.map(hasRedPixel));
/**
 * Polls, because the gate changes state some time after the op that caused it has been answered.
 */
const untilGate = (rig: Rig, state: string) => expect.poll(rig.gateState).toBe(state);

/**
 * Sets the mood before the first frame is shot, so that no frame is read in another one. Tests
 * that need to act before the frames are given build their rig by hand instead.
 */
async function capturing(keys: string[], mood: Rig['reader']['mood'] = 'reads') {
  const rig = startBlurs();
  rig.reader.mood = mood;
  for (const key of keys) await rig.shoot(key);
  await rig.capture.open();
  await rig.capture.give();
  return rig;
}

/**
 * Whatever the new rig knows, it must have found in the home folder. Callers have to take the rig
 * that is returned, for the old one is shut down.
 */
function restart(rig: Rig): Rig {
  rig.shutDown();
  return startBlurs(rig.home);
}

describe('a capture', () => {
  test('is held until it is covered; after a restart it leaves unread, and a later frame is covered too', async () => {
    let rig = await capturing(['a', 'b']);
    await rig.capture.op(boxOn('a'));
    // The box searches everywhere, so its text has to be looked for before a ticket can be given.
    // Without `anyway`, the answer until then is a hold.
    expect(rig.gate.submitTicket({ anyway: false })).toMatchObject({ held: { blurring: true } });
    await untilGate(rig, 'clear');
    // The label is the text found under the box, and frame b is in the steps though the box was
    // drawn on a.
    expect((await rig.capture.view()).rows).toMatchObject([{ label: 'Acme', steps: ['a', 'b'] }]);

    rig = restart(rig);
    // Clear with no reading at all: the covers stored before the restart are enough for frames
    // that have not changed.
    expect([await rig.gateState(), rig.reader.reads]).toEqual(['clear', 0]);
    await rig.shoot('c');
    // A new frame has not been searched yet, so the gate closes again until it has been.
    expect(await rig.gateState()).toBe('blurring');
    await untilGate(rig, 'clear');
    expect(await redIn(rig.toSend())).toEqual([false, false, false]);

    // With the blur switched off, red shows on all three frames while the gate stays clear, and
    // the cover files have gone from the home folder.
    await rig.capture.op({ op: 'eye', id: 'b1', on: false });
    expect([await rig.gateState(), ...(await redIn(rig.toSend()))]).toEqual(['clear', true, true, true]);
    expect(readdirSync(rig.home).filter((name) => name.includes('cover'))).toEqual([]);
  });

  test.for(['reads', 'blank'] as const)(
    'keeps its other covers when the screenshot with the box goes (the reader %s)',
    async (mood) => {
      // Holds the reader, so that the frame with the box is removed before anything under the box
      // is known. When the reader finds text, b and c are covered by that text. When it is blank,
      // they have to be covered because the same place looks the same on them.
      const reading = Promise.withResolvers<void>();
      const rig = startBlurs();
      Object.assign(rig.reader, { mood, before: () => reading.promise });
      for (const key of ['a', 'b', 'c']) await rig.shoot(key);
      await rig.capture.open();
      await rig.capture.give();
      await rig.capture.op(boxOn('a'));
      rig.remove('a');
      // Not awaited until the reader is let go, so that the list without a reaches the session
      // while the readings are still held.
      const taken = rig.capture.give();
      reading.resolve();
      await taken;
      await untilGate(rig, 'clear');
      // One row is left and two pictures, b and c, both covered. The box keeps its row after its
      // own frame has gone, because it hides something on the others.
      expect([(await rig.capture.view()).rows.length, ...(await redIn(rig.toSend()))]).toEqual([1, false, false]);
    },
  );

  test('keeps a box that was drawn just before the program ended', async () => {
    let rig = startBlurs();
    for (const key of ['a', 'b']) await rig.shoot(key);
    await rig.capture.open();
    // Not awaited, so the box is drawn while the frames are still being taken in. Once the op has
    // answered ok, the box has to survive the restart that follows at once.
    void rig.capture.give();
    expect(await rig.capture.op(boxOn('a'))).toMatchObject({ ok: true });
    rig = restart(rig);
    // The box came back, but its text had not been found before the end, so the frames have to be
    // read now.
    expect(await rig.gateState()).toBe('blurring');
    await untilGate(rig, 'clear');
    expect(await redIn(rig.toSend())).toEqual([false, false]);
  });

  test('that a build has used in part keeps what the used frames’ boxes hid', async () => {
    const rig = await capturing(['a', 'b']);
    await rig.capture.op(boxOn('a'));
    await untilGate(rig, 'clear');
    // Frame a is used up and leaves, and the box drawn on it would leave too. What it found goes
    // on as a text blur that carries its places on b.
    const left = captureWithoutUsed(rig.store.read(), new Set([path.join(rig.home, 'a.png')]));
    expect(left?.blurs).toMatchObject([{ kind: 'text', text: 'Acme', places: { b: [expect.anything()] } }]);
  });

  test('with a reader that is down is covered where the box was drawn, and everywhere once it reads', async () => {
    const rig = await capturing(['a', 'b'], 'down');
    await rig.capture.op(boxOn('a'));
    await untilGate(rig, 'unread');
    // The reader was asked once though two frames are unread. Frame a is covered where the box was
    // drawn, while b still shows red, as no text is known to look for there.
    expect([rig.reader.reads, ...(await redIn(rig.toSend()))]).toEqual([1, false, true]);
    expect(await rig.capture.view()).toMatchObject({ down: true, unread: ['a', 'b'] });

    // With `anyway`, the unread frames are accepted as they are, and the ticket holds for them.
    // Frame c comes after it was issued, so the same ticket is held again until c has been dealt
    // with.
    const issued = rig.gate.submitTicket({ anyway: true });
    if ('held' in issued) throw new Error(issued.held.error);
    expect(rig.gate.ticketHeld(issued.ticket)).toBeNull();
    await rig.shoot('c');
    expect(rig.gate.ticketHeld(issued.ticket)).toMatchObject({ blurring: true });

    // The mood has to change before the reread, which puts the unread frames back in the queue and
    // looks again under boxes that found no text.
    rig.reader.mood = 'reads';
    await rig.ask('step-blur-gate', { reread: true });
    await untilGate(rig, 'clear');
    expect(await redIn(rig.toSend())).toEqual([false, false, false]);
    // Resetting the store makes the earlier ticket worthless, and the scratch folder is emptied.
    // That is polled for, since it may come a little later.
    rig.store.reset();
    expect(rig.gate.ticketHeld(issued.ticket)?.error).toMatch(/^The capture changed/);
    await expect.poll(() => readdirSync(path.join(rig.home, 'blur'))).toEqual([]);
  });

  test('with damaged blurs is never sent until the loss is accepted, and keeps the covers it had', async () => {
    let rig = await capturing(['a']);
    await rig.capture.op(boxOn('a', 'here'));
    await untilGate(rig, 'clear');
    rig = restart(rig);
    // A blur with nothing but an id can't be restored. Even `anyway` gives no ticket then, because
    // nobody has yet been told that a blur is lost.
    rig.store.write({ ...rig.store.read(), blurs: [{ id: 'B1' }] });
    expect(rig.gate.submitTicket({ anyway: true })).toMatchObject({ held: { blursDamaged: true } });
    // Accepting the loss opens the gate, but the frame still goes out with the cover it had before
    // the blurs were damaged.
    await rig.ask('step-blur-discard-lost');
    await rig.capture.give();
    expect([await rig.gateState(), ...(await redIn(rig.toSend()))]).toEqual(['clear', false]);
  });

  // The seed fixes which events are picked and how long the pauses are, though not how long the
  // work between them takes. A failure may therefore need several runs to show again.
  test.for([1, 2, 3, 4])('never leaves uncovered, whatever happens in whatever order (%i)', async (seed) => {
    const random = seeded(seed);
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)];
    let rig = await capturing(['k0']);
    // Seeds 1 and 3 start from a text blur, 2 and 4 from a box on the first frame.
    await rig.capture.op(seed % 2 ? { op: 'text', text: 'acme' } : boxOn('k0'));
    await untilGate(rig, 'clear');
    const keys = () => rig.store.read().frames.map((frame) => path.basename(frame.image_path, '.png'));
    // Gives the endings `.png.cover-2.png` to `.png.cover-4.png`. Folders made under those names
    // stand where cover files would go, so that writing them fails for that frame.
    const blocked = Array.from({ length: 3 }, (_, at) => `.png.cover-${at + 2}.png`);
    // A frame is removed only while another is left, so that `pick` finds one afterwards. As
    // `reads` stands twice among four moods, about half of the mood changes let the reader work.
    const events: ((turn: number) => unknown)[] = [
      (turn) => rig.shoot(`k${turn}`),
      async (turn) => {
        await rig.shoot(`k${turn}`);
        for (const ending of blocked) mkdirSync(path.join(rig.home, `k${turn}${ending}`));
      },
      () => keys().length > 1 && rig.remove(pick(keys()) ?? ''),
      () => Object.assign(rig.reader, { mood: pick(['reads', 'reads', 'fails', 'down']) }),
      () => rig.capture.op(boxOn(pick(keys()) ?? '', 'here')),
      () => rmSync(pick(rig.store.read().frames)?.blurred_image_path ?? path.join(rig.home, 'none'), { force: true }),
      () => rig.ask('step-blur-gate', { reread: true }),
      () => {
        // The other events look up `rig` when they run, so from here on they act on the new one.
        rig = restart(rig);
      },
    ];
    for (let turn = 1; turn <= 25; turn++) {
      await pick(events)?.(turn);
      // A hold is a good answer at this point, whatever its reason. Once a ticket is given,
      // though, no picture to be sent may show red.
      if ('ticket' in rig.gate.submitTicket({ anyway: false })) expect(await redIn(rig.toSend())).not.toContain(true);
      // Up to 30 ms, so that the next event may fall before, during or after the work that the
      // last one started.
      await new Promise((resolve) => setTimeout(resolve, random() * 30));
    }
    // Whatever the events left behind, a working reader has to bring the gate to clear in the end.
    // Each poll asks for another reread, as a single one may come too early.
    rig.reader.mood = 'reads';
    await expect.poll(() => rig.ask('step-blur-gate', { reread: true })).toMatchObject({ state: 'clear' });
    expect(await redIn(rig.toSend())).not.toContain(true);
  });
});

describe('the pictures of an SOP', () => {
  // Callers that need a mood, files or a reader of their own pass a rig they have prepared. The
  // photos are read before this returns, so an op that follows starts from known texts.
  async function editing(photos: unknown[], rig = startBlurs()) {
    await rig.sop.open();
    await rig.sop.give(photos);
    await expect.poll(rig.sop.view).toMatchObject({ reading: false });
    async function baked() {
      await expect.poll(rig.sop.view).toMatchObject({ reading: false });
      // A bake that is refused gives an empty list here, and so does one with nothing to cover.
      // That is why tests compare with `[false]`, which an empty list fails, and don't just look
      // for the absence of red.
      const reply = await rig.sop.bake();
      return Object.values((reply.ok && reply.images) || {}).map((url) =>
        Buffer.from(url.split(',')[1] ?? '', 'base64'),
      );
    }
    return { ...rig, baked };
  }

  test('that can’t be opened are named, not left out', async () => {
    const rig = startBlurs();
    const src = asDataUrl(await secretPicture());
    putFiles(rig.home, { 'known.png': await secretPicture() });
    const gif = `data:image/gif;base64,${(await plainPicture({ format: 'gif' })).toString('base64')}`;
    // The last one has a good picture and is turned down for its key alone. The path of `outside`
    // decodes to `/etc`, which is no frame.
    const given = {
      file: loadableUrl('ostrel://frame/known.png'),
      gif,
      outside: 'ostrel://frame/%2Fetc',
      'odd id': src,
    };
    await editing(
      Object.entries(given).map(([key, src]) => ({ key, src })),
      rig,
    );
    // All four count as read, since nothing more will be found out about them, and three of those
    // are named as unread.
    expect(await rig.sop.view()).toMatchObject({ total: 4, read: 4, unread: ['gif', 'outside', 'odd id'] });
  });

  test('take their covers along through a half turn that only the page can tell, and back', async () => {
    const upright = await secretPicture();
    const rig = startBlurs();
    // A blank reader finds no text, so the covers can come only from the box and the turns.
    rig.reader.mood = 'blank';
    const { sop, baked } = await editing([{ key: 's', src: asDataUrl(upright) }], rig);
    await sop.op(boxOn('s', 'here'));
    // Each number is counted from the upright picture, not from the one before: a half turn, back
    // again, then a quarter. A half turn leaves width and height as they were, so the shape gives
    // no hint of it.
    for (const turns of [2, 0, 1]) {
      const src = asDataUrl(
        turns
          ? await sharp(upright)
              .rotate(90 * turns)
              .toBuffer()
          : upright,
      );
      await sop.give([{ key: 's', src, turns }]);
      expect(await redIn(await baked())).toEqual([false]);
    }
  });

  // The file of the second case is not put in the home folder, so the picture that the box is
  // drawn on can't be opened there.
  test.for([
    ['open', asDataUrl],
    ['gone', () => loadableUrl('ostrel://frame/known.png')],
  ] as const)(
    'keep a box where it was drawn, whatever turns come before they are open (the first is %s)',
    async ([, first]) => {
      const upright = await secretPicture();
      const rig = startBlurs();
      rig.reader.mood = 'blank';
      const { sop, baked } = await editing([], rig);
      // Three widths make three different pictures. They come before s in the list, so that there
      // is other work to do before s is reached.
      const others = await Promise.all([210, 220, 230].map(async (width) => asDataUrl(await secretPicture(width))));
      const list = (src: string, turns?: number) => [
        ...others.map((other, at) => ({ key: `k${at}`, src: other })),
        { key: 's', src, turns },
      ];
      // Both are turned from the upright picture, in step with the `turns` of 1 and 2 that are
      // given with them below.
      const turns = [90, 180].map((degrees) => sharp(upright).rotate(degrees).toBuffer());
      const [once, twice] = (await Promise.all(turns)).map(asDataUrl);
      // None of the four calls is awaited before the next is made, so both turns arrive while the
      // earlier lists may still be loading.
      const said = [sop.give(list(first(upright))), sop.op(boxOn('s', 'here'))];
      said.push(sop.give(list(once ?? '', 1)), sop.give(list(twice ?? '', 2)));
      let view = await sop.view();
      // As long as anything loads, the view has to show the one box, and its cover on s. Giving
      // way to the event loop lets the loading go on between two looks.
      while (view.loading) {
        expect([view.rows.length, Object.keys(view.covers)]).toEqual([1, ['s']]);
        await giveWay();
        view = await sop.view();
      }
      for (let view = await sop.view(); view.loading; view = await sop.view())
        expect([view.rows.length, Object.keys(view.covers)]).toEqual([1, ['s']]);
      expect(await Promise.all(said)).toMatchObject(said.map(() => ({ ok: true })));
      expect(await redIn(await baked())).toEqual([false]);
    },
  );

  // The number says how many of the two pictures the box covers: its own alone, or also t, on
  // which the same text is found.
  test.for([
    ['here', 1],
    ['everywhere', 2],
  ] as const)('get back a box %s with the picture that Undo brings back', async ([mode, covered]) => {
    const src = asDataUrl(await secretPicture());
    const [s, other] = [
      { key: 's', src },
      { key: 't', src: asDataUrl(await secretPicture(210)) },
    ];
    const { sop, baked, home } = await editing([s, other]);
    await sop.op(boxOn('s', mode));
    await sop.give([other]);
    // Without s, a box that hides its own place leaves nothing to bake, while one that searches
    // everywhere still covers t.
    expect(await redIn(await baked())).toEqual(Array(covered - 1).fill(false));
    await sop.give([s, other]);
    expect(await redIn(await baked())).toEqual(Array(covered).fill(false));
    expect((await sop.view()).rows).toMatchObject([{ kind: 'box', steps: ['s', 't'].slice(0, covered) }]);
    await expect.poll(() => readdirSync(home)).toContain('unwritten.json');
    // Another picture under the same step keeps it at its place, and takes it along when it is turned.
    const replaced = await secretPicture(220);
    await sop.give([{ key: 's', src: asDataUrl(replaced) }, other]);
    expect(await redIn(await baked())).toEqual(Array(covered).fill(false));
    const turned = await sharp(replaced).rotate(90).toBuffer();
    // The turn is told for the picture that had taken the place of the first, so the box has to
    // follow from where it lay on that one.
    await sop.give([{ key: 's', src: asDataUrl(turned), turns: 1 }, other]);
    expect(await redIn(await baked())).toEqual(Array(covered).fill(false));
    await sop.give([{ key: 's', src: asDataUrl(replaced) }, other]);
    await sop.give([s, other]);
    // After all these exchanges there is still one cover on s. Places remembered for the other
    // pictures must not pile up on the first.
    expect([await redIn(await baked()), (await sop.view()).covers.s?.length]).toEqual([Array(covered).fill(false), 1]);
  });

  test.for(['its step was deleted', 'another has stood there'])(
    'keep what was found on a photo before it was turned, also when Undo brings it back after %s',
    async (what) => {
      const upright = await secretPicture();
      const turned = await sharp(upright).rotate(90).png().toBuffer();
      const { sop, baked, home, reader } = await editing([{ key: 's', src: asDataUrl(upright) }]);
      // The text is found while the photo is upright. Afterwards the reader is blank, so a cover
      // on the turned photo can only come from what was found before.
      await sop.op({ op: 'text', text: 'acme' });
      // Text on its side is not read.
      reader.mood = 'blank';
      // The same bytes come first from a file and later as a data URL, so the address can't tell
      // that it is the same picture.
      putFiles(home, { 'known.png': turned });
      await sop.give([{ key: 's', src: loadableUrl('ostrel://frame/known.png'), turns: 1 }]);
      const other = { key: 's', src: asDataUrl(await secretPicture(210)), turns: 1 };
      await sop.give(what === 'its step was deleted' ? [] : [other]);
      // Nothing is baked, either because the list is empty or because no text is found on the
      // photo that stands there now.
      expect(await baked()).toEqual([]);
      await sop.give([{ key: 's', src: asDataUrl(turned), turns: 1 }]);
      expect(await redIn(await baked())).toEqual([false]);
    },
  );

  test('are as before when a box over several lines is undone, and covered again when it is redone', async () => {
    // This reader gives the same two lines for any file. The box below lies over both, so it keeps
    // Acme, and Bolt becomes a blur of its own.
    const lines = [lineAt('Acme', 20, 20), lineAt('Bolt', 20, 40)];
    const read = async (files: readonly string[]) => files.map(() => ({ lines, clarity: { clear: true } }));
    const rig = startBlurs(tempFolder(), () => ({ read, close() {} }));
    const { sop } = await editing([{ key: 's', src: asDataUrl(await secretPicture()) }], rig);
    const labels = async () => (await sop.view()).rows.map(({ label }) => label);
    await sop.op({ op: 'box', key: 's', mode: 'everywhere', box: [0.05, 0.1, 0.5, 0.7] });
    expect(await labels()).toEqual(['Acme', 'Bolt']);
    // With `whole`, the blur that the box made goes and comes back together with it. Without it,
    // as in the last step, the box leaves alone and Bolt stays.
    await sop.op({ op: 'remove', id: 'b1', whole: true });
    expect(await labels()).toEqual([]);
    await sop.op({ op: 'unremove', id: 'b1', whole: true });
    expect(await labels()).toEqual(['Acme', 'Bolt']);
    await sop.op({ op: 'remove', id: 'b1' });
    expect(await labels()).toEqual(['Bolt']);
  });

  test.each(['Acme', ''])('stay covered for a box on another that is turned before it is read (“%s”)', async (text) => {
    const upright = await secretPicture();
    const reading = Promise.withResolvers<void>();
    /** Text on its side is not read. */
    async function read(file: string): Promise<ScreenReading> {
      await reading.promise;
      const { width, height } = await sharp(file).metadata();
      // The test is whether the picture is wider than high. The upright one is, and after a
      // quarter turn it is not, so its text can be found only as it lay before.
      return { lines: text && width > height ? [lineAt(text, 20, 20)] : [], clarity: { clear: true } };
    }
    const { sop } = startBlurs(tempFolder(), () => ({ read: (files) => Promise.all(files.map(read)), close() {} }));
    // The pixels are the same, but without compression the bytes differ. To the session this is
    // another picture that merely looks like the first.
    const alike = { key: 't', src: asDataUrl(await sharp(upright).png({ compressionLevel: 0 }).toBuffer()) };
    await sop.open();
    void sop.give([{ key: 's', src: asDataUrl(upright) }, alike]);
    await sop.op(boxOn('s'));
    // The turn arrives while the reader is still held, so no text is known yet on the upright
    // photo when it is replaced.
    void sop.give([{ key: 's', src: asDataUrl(await sharp(upright).rotate(90).toBuffer()), turns: 1 }, alike]);
    reading.resolve();
    // Baking is refused while photos are being read, so this asks again until both pictures come
    // back with a cover.
    await expect
      .poll(() => sop.bake())
      .toMatchObject({ ok: true, images: { s: expect.anything(), t: expect.anything() } });
  });

  test('stay covered when they are turned before they are opened, and the next save takes their file', async () => {
    const upright = await secretPicture();
    const others = Promise.withResolvers<Buffer>();
    /** Text on its side is not read. */
    async function readPhoto(file: string): Promise<ScreenReading> {
      const { width, height } = await sharp(file).metadata();
      return { lines: width > height ? [lineAt('Acme', 20, 20)] : [], clarity: { clear: true } };
    }
    // Built without the rig, so that the test decides when each photo loads. An empty `retryMs`
    // leaves no waits for another try, and the bytes pass through as they are.
    const session = createStepBlur({
      scratchDir: tempFolder(),
      retryMs: [],
      clock: systemClock,
      log() {},
      normalise: async (bytes) => bytes,
      readPhoto,
    });
    // All four wait for one promise, so they stay unopened until the test resolves it. They stand
    // before s in the list.
    const busy = ['a', 'b', 'c', 'd'].map((key) => ({ key, name: key, load: () => others.promise }));
    let isSaved = false;
    // Once `isSaved` is set, the upright file can't be had any more, as when a save has replaced
    // it. Its bytes can come only from a call made before that.
    const load = async () => (isSaved ? Promise.reject(new Error('its file is not there')) : upright);
    void session.setPhotos([...busy, { key: 's', name: 'upright', load }]);
    session.addText('Acme');
    const turned = await sharp(upright).rotate(90).toBuffer();
    const given = session.setPhotos([...busy, { key: 's', name: 'turned', load: async () => turned, turns: 1 }]);
    // Set before the held loads are let go, so that a session which put off loading the upright
    // picture until its turn in the queue would find it gone.
    isSaved = true;
    others.resolve(upright);
    await given;
    await expect.poll(session.scanned).toBe(true);
    // The turned picture is higher than wide and gives no text of its own, so this one box has to
    // come from text read on an upright picture.
    expect(session.boxesOn('s')).toHaveLength(1);
  });

  test('stay JPEGs where they were: a PNG of a photo is many times as large', async () => {
    const photo = await sharp(await secretPicture())
      .jpeg()
      .toBuffer();
    const { sop } = await editing([{ key: 's', src: `data:image/jpeg;base64,${photo.toString('base64')}` }]);
    await sop.op(boxOn('s', 'here'));
    const reply = await sop.bake();
    const [type, data = ''] = ((reply.ok && reply.images?.s) || '').split(',');
    const cover = Buffer.from(data, 'base64');
    // The cover is a JPEG like its source. Taking its data off once more changes nothing, so there
    // was none left in it.
    expect([type, withoutData(cover).equals(cover)]).toEqual(['data:image/jpeg;base64', true]);
  });

  test('get back what was blurred and not written when the program ended, and nothing once it is written', async () => {
    const photos = [{ key: 's', src: asDataUrl(await secretPicture()) }];
    const { sop, home, shutDown } = await editing(photos);
    await sop.op(boxOn('s', 'here'));
    // The blurs are stored some time after the op, so the test waits for the file before it shuts
    // down.
    await expect.poll(() => readdirSync(home)).toContain('unwritten.json');
    await shutDown();
    const again = startBlurs(home);
    expect(await again.sop.open()).toEqual({ ok: true, restored: 1 });
    await again.sop.give(photos);
    const reply = await again.sop.bake();
    expect(Object.keys((reply.ok && reply.images) || {})).toEqual(['s']);
    const [row] = (await again.sop.view()).rows;
    // With its one blur removed, nothing is left to keep for this SOP, and the file has to be gone
    // after the shutdown.
    expect(await again.sop.op({ op: 'remove', id: row?.id ?? '' })).toMatchObject({ ok: true });
    await again.shutDown();
    expect(readdirSync(home)).not.toContain('unwritten.json');
  });

  test('keep waiting for what a crash left, when the edit that began with it is cancelled', async () => {
    const photos = [{ key: 's', src: asDataUrl(await secretPicture()) }];
    const { sop, home, shutDown } = await editing(photos);
    await sop.op(boxOn('s', 'here'));
    await shutDown();
    const again = startBlurs(home);
    await editing(photos, again);
    // Both ops belong to the edit that is cancelled next. They are dropped with it, so the box
    // comes back and Bolt does not.
    await again.sop.op({ op: 'remove', id: 'b1' });
    await again.sop.op({ op: 'text', text: 'Bolt' });
    await again.ask('step-blur-close', { scope: 'sop', cancelled: true });
    await editing(photos, again);
    expect((await again.sop.view()).rows).toMatchObject([{ kind: 'box' }]);
  });

  test('keep their blurs for the copy in which the edit goes on, and what waited before for the SOP itself', async () => {
    const photos = [{ key: 's', src: asDataUrl(await secretPicture()) }];
    const first = await editing(photos);
    await first.sop.op(boxOn('s', 'here'));
    await first.shutDown();
    const { sop, ask, home, shutDown } = await editing(photos, startBlurs(first.home));
    // From here on the edit belongs to `copy`. The text added after this goes there, and the box
    // that had been restored goes along.
    await ask('step-blur-photos', { scope: 'sop', photos, sop: 'copy' });
    await sop.op({ op: 'text', text: 'acme' });
    await shutDown();
    const again = startBlurs(home);
    // The copy has both blurs, while `vat` still has the box alone, as it was before this edit
    // began.
    const left = ['copy', 'vat'].map((id) => again.unwritten.find((other) => other === id));
    expect(left).toMatchObject([{ blurs: [{ kind: 'box' }, { kind: 'text' }] }, { blurs: [{ kind: 'box' }] }]);
  });

  test('are not covered for good before they are read, unless a box hides its own place alone', async () => {
    const src = asDataUrl(await secretPicture());
    const rig = startBlurs();
    const reading = Promise.withResolvers<void>();
    rig.reader.before = () => reading.promise;
    const { sop } = rig;
    await sop.open();
    await sop.give([{ key: 's', src }]);
    await sop.op(boxOn('s', 'here'));
    // The reader is still held, but a box that hides its own place needs no text, so the picture
    // can be baked already.
    expect((await sop.bake()).ok).toBe(true);
    // A text may turn up anywhere, so from now on baking is refused until the photos are read.
    // Passing true takes what is covered so far.
    await sop.op({ op: 'text', text: 'acme' });
    expect(await sop.bake()).toEqual(failure('Still reading the steps.'));
    expect(await sop.bake(true)).toMatchObject({ ok: true, images: { s: expect.anything() } });
    reading.resolve();
    await expect.poll(async () => (await sop.bake()).ok).toBe(true);
  });

  test('don’t keep whoever presses Done waiting for ever when the file under a box hangs', async () => {
    // Makes the clock run a thousand times as fast: a wait of 5000 ms is over after 5. The time
    // limits can then be reached within a test.
    const after = (ms: number, run: () => void) => systemClock.after(ms / 1000, run);
    const { sop, home } = startBlurs(tempFolder(), undefined, { ...systemClock, after });
    const pipe = path.join(home, 'known.png');
    // Opening a pipe to read from it blocks until somebody opens it for writing, so this file
    // hangs without an error. The write at the end of the test lets go of whatever still waits on
    // it.
    execFileSync('mkfifo', [pipe]);
    onTestFinished(() => writeFileSync(pipe, ''));
    await sop.open();
    void sop.give([{ key: 's', src: loadableUrl('ostrel://frame/known.png') }]);
    await sop.op(boxOn('s', 'here'));
    expect(await sop.bake(true)).toMatchObject({ ok: false, error: expect.stringContaining('can’t be opened') });
  });

  test('are not written when somebody has drawn a box on one that can’t be opened', async () => {
    const session = createStepBlur({
      scratchDir: tempFolder(),
      retryMs: [],
      clock: systemClock,
      log() {},
      // No picture can be opened when this fails, so the box lies on a photo that will never be
      // there to be covered.
      normalise: () => Promise.reject(new Error('The disk is full.')),
      readPhoto: async () => undefined,
    });
    void session.setPhotos([{ key: 's', name: 's', load: secretPicture }]);
    session.addBox('s', [0.1, 0.1, 0.5, 0.5], 'here');
    // The box needs no search, so the session isn't waiting for anything. The null keeps this
    // apart from an empty list, which would say that nothing is hidden.
    expect([session.isSearching(), await session.covered()]).toEqual([false, null]);
  });

  test('hide what lay under a box also when its step is deleted at once', async () => {
    const rig = startBlurs();
    const reading = Promise.withResolvers<void>();
    rig.reader.before = () => reading.promise;
    await rig.sop.open();
    // The widths differ, and patches of pictures of different sizes don't match. So t can be
    // covered only through the text found under the box on s.
    const [first, other] = await Promise.all([200, 210].map(async (width) => asDataUrl(await secretPicture(width))));
    const second = { key: 't', src: other };
    void rig.sop.give([{ key: 's', src: first }, second]);
    await rig.sop.op(boxOn('s'));
    // The step with the box leaves before its photo is read. The reading still has to happen, for
    // the box is looked up on the photo it was drawn on.
    void rig.sop.give([second]);
    reading.resolve();
    await expect.poll(async () => (await rig.sop.bake()).ok).toBe(true);
    const baked = await rig.sop.bake();
    const cover = Buffer.from((baked.ok && baked.images?.t?.split(',')[1]) || '', 'base64');
    expect(await redIn([cover])).toEqual([false]);
  });

  test('keep a box at its place when another photo takes theirs, whatever its size', async () => {
    const { sop, baked } = await editing([{ key: 's', src: asDataUrl(await secretPicture()) }]);
    await sop.op(boxOn('s', 'here'));
    await sop.give([
      {
        key: 's',
        src: asDataUrl(
          await sharp(await secretPicture())
            .resize(800)
            .toBuffer(),
        ),
      },
    ]);
    // The cover keeps its fractions, not its pixels: on the new picture, 800 wide, its left edge
    // lies at 64.
    expect([await redIn(await baked()), (await sop.view()).covers.s]).toMatchObject([[false], [{ box: OVER_SECRET }]]);
  });

  test.for(['has', 'lacks'])('keep their boxes over a crash when the file %s the last turn', async (has) => {
    const upright = await secretPicture();
    const turned = await sharp(upright).rotate(90).png().toBuffer();
    const { sop, home, shutDown } = await editing([{ key: 's', src: asDataUrl(upright) }]);
    await sop.op(boxOn('s', 'here'));
    await sop.give([{ key: 's', src: asDataUrl(turned), turns: 1 }]);
    // Waits until at least one turn is in the file. An empty list would read `[]` and not match.
    await expect.poll(() => readFileSync(path.join(home, 'unwritten.json'), 'utf8')).toMatch(/"turned":\[\[/);
    await shutDown();
    const again = startBlurs(home);
    // A name with the beginning of the digest tells which picture the file holds before it is
    // opened. In the other case the file has the upright photo still, and its name says nothing.
    const name = has === 'has' ? `edited_${(await digestOfBytes(turned)).slice(0, 20)}` : 'known';
    putFiles(home, { [`${name}.png`]: has === 'has' ? turned : upright });
    const { baked } = await editing([{ key: 's', src: loadableUrl(`ostrel://frame/${name}.png`) }], again);
    expect(await redIn(await baked())).toEqual([false]);
  });

  test('have each its own covers after a crash that came between an Undo and its save', async () => {
    const [upright, other] = [await secretPicture(), await secretPicture(400)];
    const turned = await sharp(upright).rotate(90).png().toBuffer();
    const name = `edited_${(await digestOfBytes(turned)).slice(0, 20)}`;
    const before = ['s', 't'].map((key) => ({ key, src: asDataUrl(upright) }));
    const first = await editing(before);
    await first.sop.op({ op: 'text', text: 'acme' });
    // Lies away from the red, so whether t shows red depends on the text blur alone.
    await first.sop.op({ op: 'box', key: 't', mode: 'here', box: [0.6, 0.5, 0.2, 0.2] });
    putFiles(first.home, { [`${name}.png`]: turned, 'other.png': other });
    const inFile = [
      { key: 's', src: loadableUrl(`ostrel://frame/${name}.png`) },
      { key: 't', src: loadableUrl('ostrel://frame/other.png') },
    ];
    first.reader.mood = 'blank';
    // Gives s a turn of 1 and t, which gets another photo, a turn of 0. With a blank reader,
    // nothing new is found on either.
    await first.sop.give(inFile.map((photo, at) => ({ ...photo, turns: 1 - at })));
    // This is the Undo: the session ends with both steps on the upright photo, while the files
    // still hold what was saved before it.
    await first.sop.give(before);
    await first.shutDown();
    const rig = startBlurs(first.home);
    rig.reader.mood = 'blank';
    const { sop, baked } = await editing(inFile, rig);
    // The place of the text on s has to follow the turn that is in its file. The file of t holds
    // another photo, on which the text was never found, so its red shows and no place is borrowed
    // from the upright one.
    expect(await redIn(await baked())).toEqual([false, true]);
    expect((await sop.view()).covers.t).toMatchObject([{ box: [0.6, 0.5, 0.2, 0.2] }]);
  });

  test('keep the covers that an older release remembered by step', async () => {
    // The places stand under the bare step key, without the part that names the picture. They have
    // to be used for whatever picture the step shows.
    const places = { s: [[20, 20, 40, 20]] };
    const blurs = [{ id: 'b1', kind: 'text', text: 'acme', on: true, places }];
    const home = tempFolder();
    putFiles(home, { 'unwritten.json': JSON.stringify({ vat: { blurs, turned: [] } }) });
    const rig = startBlurs(home);
    rig.reader.mood = 'blank';
    const { baked } = await editing([{ key: 's', src: asDataUrl(await secretPicture()) }], rig);
    expect(await redIn(await baked())).toEqual([false]);
  });

  test('are searched for what lies under a box where it was drawn, also when that photo is undone at once', async () => {
    const rig = startBlurs();
    rig.reader.mood = 'blank';
    putFiles(rig.home, { 'known.png': await secretPicture() });
    const first = { key: 's', src: loadableUrl('ostrel://frame/known.png') };
    const { sop } = await editing([first], rig);
    rig.reader.mood = 'reads';
    // Not awaited, so the box may be drawn before the new photo has been opened, and the first
    // photo comes back right after.
    void sop.give([{ key: 's', src: asDataUrl(await secretPicture(210)) }]);
    await sop.op(boxOn('s'));
    await sop.give([first]);
    await expect.poll(sop.view).toMatchObject({ rows: [{ label: 'Acme' }] });
  });

  test('stay kept when the page crashes and opens another SOP first', async () => {
    const { sop, ask } = await editing([{ key: 's', src: asDataUrl(await secretPicture()) }]);
    await sop.op(boxOn('s', 'here'));
    // Opening another SOP restores nothing, and closing it must not throw away what still waits
    // for the first one.
    expect(await ask('step-blur-open', { scope: 'sop', sop: 'other' })).toEqual({ ok: true, restored: 0 });
    await ask('step-blur-close', { scope: 'sop' });
    expect(await sop.open()).toEqual({ ok: true, restored: 1 });
  });

  test('one place is switched off and on again; baking drops the clear copy from the cache', async () => {
    const png = await secretPicture();
    const { sop, baked, pictures, home } = await editing(['s', 't'].map((key) => ({ key, src: asDataUrl(png) })));
    // Puts a clear copy of the photo in the cache, where it would outlive the blur if baking left
    // it there.
    await pictures.sanitizeImage(png);
    expect(readdirSync(path.join(home, 'cache'))).not.toEqual([]);
    await sop.op({ op: 'text', text: 'acme' });
    // Takes the box from the view, so that the place named is one that the session itself reports.
    const place = { id: 'b1', key: 't', box: (await sop.view()).covers.t?.[0]?.box ?? OVER_SECRET };
    await sop.op({ op: 'remove-at', ...place });
    // With its one place switched off, t has nothing to hide and is left out of the bake.
    expect(await baked()).toHaveLength(1);
    await sop.op({ op: 'restore-at', ...place });
    expect(await redIn(await baked())).toEqual([false, false]);
    expect(readdirSync(path.join(home, 'cache'))).toEqual([]);
  });

  // The first text has one letter once its spaces are off, and the second is one character over
  // the limit. `__proto__` is found on any plain object, so a careless lookup would take it for a
  // step.
  test.for([
    [{ op: 'text', text: ' a ' }, 'Type at least two letters or digits.'],
    [{ op: 'text', text: 'x'.repeat(201) }, 'No more than 200 characters.'],
    [{ op: 'box', key: '__proto__' }, 'Unknown step.'],
    [{ op: 'box', key: 's', box: [0, 0, 2.5, 1] }, 'Draw a box on the photo.'],
    [{ op: 'box', key: 's', box: [0, 0, 0.0001, 1] }, 'Draw a bigger box.'],
    [{ op: 'remove', id: 'b9' }, 'That blur is not here any more.'],
    [{ op: 'close' }, 'Unknown blur action.'],
    [{ op: 'reread', scope: 'capture' }, 'The blur session is not open.'],
  ] as const)('refuse %j', async ([op, error]) => {
    const { ask } = await editing([{ key: 's', src: asDataUrl(await secretPicture()) }]);
    // The op is spread last, so its own `scope` wins. That is how the last case asks for a capture
    // session that nobody has opened.
    expect(await ask('step-blur-op', { scope: 'sop', ...op })).toEqual({ ok: false, error });
  });
});
