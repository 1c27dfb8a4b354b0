// Taking a screenshot, opening the overlay, cleaning a photo, and screenshots and photos on their way into an SOP.

import { randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import sharp from 'sharp';
import { createDesktop } from '../src/desktop/create-desktop.ts';
import type { Desktop, DeskWindow } from '../src/desktop/desktop.ts';
import { layFoundation } from '../src/desktop/foundation.ts';
import { connectToX11 } from '../src/desktop/system/x11-server.ts';
import { createCapture } from '../src/main/capture/capture.ts';
import { CAPTURE_STATE, createSessionStore } from '../src/main/capture/session/session-store.ts';
import { displayCopyOf } from '../src/main/pictures/display-copy.ts';
import { createFrameCache } from '../src/main/pictures/frame-cache.ts';
import { createSandboxDecoder } from '../src/main/pictures/sandbox-decoder.ts';
import { APP_SCHEME, serveAppScheme } from '../src/main/shell/pages/app-scheme.ts';
import { FRAME_SCHEME, serveFrames } from '../src/main/shell/pages/frame-protocol.ts';
import { createVisionProcessor, type VisionDeps } from '../src/main/vision/processor.ts';
import { readPrompt } from '../src/service/ai/prompt.ts';
import { RULES } from '../src/service/ai/rule-table.ts';
import { calledBack } from '../src/shared/called-back.ts';
import { systemClock as clock } from '../src/shared/clock.ts';
import { APP } from '../test/desktop/site.ts';
import { startScreen } from '../test/desktop/virtual-screen.ts';
import { startRoom } from '../test/support/documents-room.ts';
import { fakeGate } from '../test/support/fake-gate.ts';
import { idleGate } from '../test/support/idle-gate.ts';
import { type Line, median, medianMs, timed } from './line.ts';

/**
 * The usual number of runs behind a median; the repeated cleaning takes twice as many, and the
 * slowest comparisons use three.
 */
const ROUNDS = 5;
/**
 * The bare grab asks for this area and reads the reply as raw pixels of this size, 1600 × 1000 × 4
 * = 6,400,000 bytes. The vision processor is told the same size.
 */
const SCREEN = { width: 1600, height: 1000 };
/**
 * The pause before each screenshot, kept outside the timed part.
 */
const AFTER_DEBOUNCE_MS = 400;
const log = () => {};

/** The service's rule without the way to it. */
const BY_RULE: VisionDeps['client'] = {
  messages: {
    // The answer is worked out from the rule table in this process, so no waiting for a network or
    // a model gets into the timings. A rule that yields no text gives empty content instead of an
    // error.
    async create(request, { kind = 'screenshots' } = {}) {
      const written = RULES[kind](readPrompt({ ...request }));
      return { content: 'text' in written ? written.text : '', stop_reason: null, usage: {} };
    },
  },
};

/**
 * Builds the capture side of the program around a fake gate, whose `ask` stands for a page's
 * request. The returned `pictures` is the very cache that the capture code uses, so what is
 * cleaned through it beforehand can count in a later submission.
 */
async function startCapture(desktop: Desktop, home: string) {
  const [gate, room] = [fakeGate(), await startRoom({ home })];
  const decode = createSandboxDecoder({ desktop, clock });
  const pictures = createFrameCache({ dir: path.join(home, 'cache'), decode, progress: log, print: log });
  const voice = () => ({ language: 'en', generateHints: false });
  const vision = createVisionProcessor({ client: BY_RULE, pictures, voice, screenSize: () => SCREEN, clock, log });
  const own = { desktop, vision, clock, log, userDataDir: home, mainWindow: () => null, preferences: () => ({}) };
  // The idle gate and the capture code get the same store, so both see one session.
  const store = createSessionStore(path.join(home, CAPTURE_STATE));
  const rooms = { documents: room.documents, store, gate: idleGate(store) };
  createCapture({ ...own, ...gate, ...rooms, handleAtOnce: gate.guardedHandle });
  // The session can start only after `createCapture` has received the gate's handle functions,
  // because `ask` needs something to answer it.
  await gate.ask('start-session', 'fullscreen');
  return { ask: gate.ask, pictures };
}

type Room = Awaited<ReturnType<typeof startCapture>>;

/** Also fills the session. */
async function screenshots({ ask }: Room, display: string): Promise<Line[]> {
  const { client, screen } = await connectToX11(display);
  // The floor for a screenshot: fetch the pixels from the X server, then make the PNG and the
  // preview side by side.
  const limit = await medianMs(ROUNDS, async () => {
    const { data } = await calledBack<{ data: Buffer }>((done) =>
      client.GetImage(2, screen[0].root, 0, 0, SCREEN.width, SCREEN.height, 0xffffffff, done),
    );
    // A function, so that the PNG and the preview each get a pipeline of their own over the same
    // pixels.
    const picture = () => sharp(data, { raw: { ...SCREEN, channels: 4 } }).removeAlpha();
    await Promise.all([picture().png().toBuffer(), displayCopyOf(picture())]);
  });
  client.terminate();
  const shots = [];
  // Strictly one at a time, each after its pause. The sixty shots stay in the session, and
  // `sixtyToAnSop` submits them.
  while (shots.length < 60)
    shots.push(await sleep(AFTER_DEBOUNCE_MS).then(() => timed(() => ask('take-screenshot', 'fullscreen', false))));
  // Each shot reports its own longest block, and the median of the sixty is shown, so a single
  // outlier does not decide the line.
  return [
    {
      name: 'a screenshot, until its frame',
      ours: median(shots.map(({ ms }) => ms)),
      limit,
      against: 'a bare grab with PNG and preview',
      aim: 1.5,
    },
    {
      name: 'a screenshot, longest block',
      ours: median(shots.map(({ blockMs }) => blockMs)),
      limit: 20,
      against: 'the limit',
      aim: 1,
    },
  ];
}

async function sixtyToAnSop({ ask }: Room): Promise<Line[]> {
  const { frames } = await ask('capture-status');
  // The floor for a submission: a display copy and a JPEG 1568 pixels wide for every frame, the
  // two side by side but frame after frame.
  const copies = await timed(async () => {
    for (const { image_path } of frames)
      await Promise.all([
        displayCopyOf(sharp(image_path)),
        sharp(image_path).resize(1568).jpeg({ quality: 85 }).toBuffer(),
      ]);
  });
  const megabytes = () => process.memoryUsage().rss / 2 ** 20;
  // Read after the copies are made, so that whatever memory they leave belongs to the baseline and
  // not to the submission.
  const before = megabytes();
  const built = await timed(async () => {
    const reply = await ask('capture-submit');
    // A refused submission would be quick, so it has to fail the bench and not count as a good
    // time.
    if (!reply.ok) throw new Error(reply.error);
  });
  return [
    { name: '60 screenshots to an SOP', ours: built.ms, limit: copies.ms, against: 'making the same copies', aim: 1.5 },
    { name: 'memory after that', ours: megabytes(), limit: before, against: 'before', unit: 'MB' },
  ];
}

async function overlay({ ask }: Room, { windows }: Desktop): Promise<Line> {
  // Keeps the real function before the loop replaces `windows.open`. The replacement calls this
  // one; calling `windows.open` from there would call itself without end.
  const { open } = windows;
  const limit = await medianMs(ROUNDS, async () => {
    const window = open({ width: 900, height: 600, page: {} });
    await window.page.load('data:text/html,');
    window.destroy();
  });
  await ask('start-session');
  const times: number[] = [];
  while (times.length < ROUNDS) {
    // A promise settles only once, so each round needs a new one.
    const covered = Promise.withResolvers<DeskWindow>();
    // Watches for the window that the capture code opens and passes on the moment when it is
    // ready. If several opened in a round, the first one ready would count.
    windows.open = (spec) => {
      const window = open(spec);
      window.on('readyToShow', () => covered.resolve(window));
      return window;
    };
    await sleep(AFTER_DEBOUNCE_MS);
    // Not awaited yet: nobody makes a selection here, so the request is awaited only after its
    // window has been destroyed.
    const taking = ask('take-screenshot', 'selection');
    times.push((await timed(() => covered.promise)).ms);
    (await covered.promise).destroy();
    await taking;
  }
  return { name: 'until the overlay stands', ours: median(times), limit, against: 'an empty window', aim: 1.5 };
}

/** Of 12 megapixels. */
function newPhoto(): Promise<Buffer> {
  // The noise is 1000 × 750 and is enlarged four times each way. Random bytes make every photo a
  // new one, so no cache can know it from an earlier call.
  const grain = sharp(randomBytes(1000 * 750 * 3), { raw: { width: 1000, height: 750, channels: 3 } });
  return grain.resize(4000, 3000).jpeg().toBuffer();
}

async function twelvePhotosToAnSop({ ask, pictures }: Room): Promise<Line[]> {
  // Makes twelve new photos, lets the callback do what happens before the submission, and times
  // only the submission.
  async function submitted(whileWriting: (photos: Buffer[]) => Promise<unknown>): Promise<number> {
    const photos = await Promise.all(Array.from({ length: 12 }, newPhoto));
    await whileWriting(photos);
    const files = photos.map((buffer, at) => ({ buffer, filename: `${at}.jpg` }));
    const { ms } = await timed(async () => {
      const reply = await ask('capture-upload-images', { files });
      if (!reply.ok) throw new Error(reply.error);
    });
    return ms;
  }
  let limit = 0;
  // This call also sets `limit`, which both results use. Its photos are cleaned before the clock
  // starts, as if the user were still writing.
  const written = await submitted(async (photos) => {
    await Promise.all(photos.map((photo) => pictures.sanitizeImage(photo)));
    // Runs after the cleaning has finished, so the two do not compete for the processor.
    limit = (await timed(() => Promise.all(photos.map((photo) => sharp(photo).jpeg({ quality: 95 }).toBuffer())))).ms;
  });
  const against = 'decoding and encoding them here';
  // Nothing happens in advance here and the photos are new, so their whole cleaning falls into the
  // timed part. Hence the wider aim, 8 against 3.
  const atOnce = await submitted(async () => {});
  return [
    { name: '12 photos to an SOP, after some writing', ours: written, limit, against, aim: 3 },
    { name: '12 photos to an SOP, submitted at once', ours: atOnce, limit, against, aim: 8 },
  ];
}

async function cleaning({ pictures }: Room, home: string): Promise<Line[]> {
  const photo = await newPhoto();
  const file = path.join(home, 'photo.jpg');
  await fs.writeFile(file, photo);
  const limit = await medianMs(3, () => sharp(photo).jpeg({ quality: 95 }).toBuffer());
  // Clearing the cache before every run makes each one a first cleaning. The last run leaves the
  // photo known to the cache, which the loop below relies on.
  const first = await medianMs(3, () => pictures.clearCache().then(() => pictures.readCleanImage(file)));
  // In turns: what comes right after the decoding pays for the memory that it left.
  const [again, hashing]: [number[], number[]] = [[], []];
  for (let round = 0; round < 2 * ROUNDS; round++) {
    again.push((await timed(() => pictures.readCleanImage(file))).ms);
    hashing.push((await timed(async () => crypto.subtle.digest('SHA-256', await fs.readFile(file)))).ms);
  }
  return [
    {
      name: 'cleaning a photo of 12 megapixels',
      ours: first,
      limit,
      against: 'decoding and encoding it here',
      aim: 5,
    },
    {
      name: 'cleaning it again',
      ours: median(again),
      limit: median(hashing),
      against: 'reading and hashing it',
      aim: 2,
    },
  ];
}

export async function measure(): Promise<Line[]> {
  const [screen, home] = await Promise.all([startScreen(), fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-'))]);
  // These values are spread over the real environment and win over it, so the program works in the
  // temporary home and on the virtual screen, not on those of the user.
  const apart = {
    HOME: home,
    OSTREL_HOME: home,
    DISPLAY: screen.display,
    WAYLAND_DISPLAY: '',
    XDG_SESSION_TYPE: 'x11',
  };
  // The program gets this resolver as its `exit`. Quitting therefore settles a promise and leaves
  // the bench process alive to clean up.
  const ended = Promise.withResolvers<number>();
  const desktop = createDesktop(layFoundation({ ...APP, env: { ...process.env, ...apart } }), {
    ...APP,
    exit: ended.resolve,
  });
  desktop.schemes.declare([APP_SCHEME, FRAME_SCHEME]);
  serveAppScheme(desktop.profiles.standard, APP.appFolder, log);
  serveFrames(desktop.profiles.standard, {
    folders: () => ({ roots: [home], baseDir: home }),
    swapOver: () => undefined,
    fileToShow: async (file) => file,
    print: log,
  });
  try {
    await desktop.life.ready();
    // Something to take pictures of; and the program would end with its last window.
    await desktop.windows
      .open({ width: 1400, height: 900, page: {} })
      .page.load(`data:text/html,${'Turn the valve. '.repeat(900)}`);
    const room = await startCapture(desktop, home);
    // The order matters: the first subject takes the sixty screenshots that the second submits,
    // the overlay then starts a new session, and the cleaning, which empties the cache, comes
    // last.
    return [
      ...(await screenshots(room, screen.display)),
      ...(await sixtyToAnSop(room)),
      await overlay(room, desktop),
      ...(await twelvePhotosToAnSop(room)),
      ...(await cleaning(room, home)),
    ];
  } finally {
    // The program still uses the screen and the home folder while it quits, so both go only after
    // it has reported its end.
    desktop.life.quit();
    await ended.promise;
    screen.stop();
    await fs.rm(home, { recursive: true, force: true });
  }
}
