// Decodes pictures from outside in a hidden page, a fresh one for each, where an attack on the decoder can at worst
// crash that page. The page fetches the bytes and posts the pixels at two one-time addresses; all else is refused.
// Pages that work at the same time belong to different profiles, so that they share no process.

import { randomBytes } from 'node:crypto';
import type { Desktop, Page, Profile } from '../../desktop/desktop.ts';
import type { Clock } from '../../shared/clock.ts';
import { errorCode, errorMessage } from '../../shared/errors.ts';
import { createQueue } from '../../shared/queue.ts';
import { APP_SCHEME } from '../shell/pages/app-scheme.ts';
import { pictureSize } from './picture-size.ts';
import { sniffImageType } from './picture-type.ts';
import {
  checkSize,
  DEFAULT_MAX_PIXELS,
  type Decode,
  type DecodeOptions,
  NOT_ACCEPTED,
  type Pixels,
  pictureError,
} from './pixels.ts';

const DECODE_TIMEOUT_MS = 30_000;
const PAGES_AT_ONCE = 4;
/** Larger ones take turns, for each pixel needs some twenty bytes. */
const MOST_PIXELS_ABREAST = 30_000_000;
const ORIGIN = `${APP_SCHEME.name}://decoder`;
/**
 * `connect-src` lets the script fetch the bytes and post the pixels to its own origin, and
 * `img-src` lets the probe image load its blob.
 */
const POLICY = "default-src 'none'; connect-src 'self'; img-src blob:";

/** An image element knows its size before it decodes, so a small file cannot unfold to gigabytes. */
const decodingScript = ({ maxPixels, longestSide }: Required<DecodeOptions>) => `(async () => {
  const blob = await (await fetch('bytes')).blob();
  const probe = Object.assign(new Image(), { src: URL.createObjectURL(blob) });
  await new Promise((resolve) => (probe.onload = probe.onerror = resolve));
  if (probe.naturalWidth * probe.naturalHeight > ${maxPixels}) throw 'too large';
  const shown = [probe.naturalWidth, probe.naturalHeight];
  const by = Math.min(1, ${longestSide} / Math.max(...shown));
  const [resizeWidth, resizeHeight] = shown.map((side) => Math.max(1, Math.round(side * by)));
  const bitmap = await createImageBitmap(blob, by < 1 ? { resizeWidth, resizeHeight, resizeQuality: 'medium' } : {});
  // Not the element's size, which is the one at which the picture asks to be shown.
  const { width, height } = bitmap;
  const canvas = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
  canvas.drawImage(bitmap, 0, 0);
  const body = new Blob([canvas.getImageData(0, 0, width, height).data]);
  await fetch('pixels', { method: 'POST', headers: { width, height }, body });
})()`;

type Answer = (request: Request) => Response | Promise<Response>;

export interface DecoderDeps {
  desktop: Pick<Desktop, 'life' | 'profiles' | 'windows'>;
  clock: Clock;
  timeoutMs?: number;
}

/** The page may have been taken over by the picture, so what it sends is counted as it comes. */
async function receivePixels({ headers, body }: Request, maxPixels: number): Promise<Pixels> {
  // A missing header becomes 0 and a text that is no number NaN; `checkSize` refuses both.
  const size = { width: Number(headers.get('width')), height: Number(headers.get('height')) };
  checkSize(size, maxPixels);
  // Allocated only after the size has passed, as the page chooses it. The memory is not zeroed,
  // which is why a body that is too short must be refused below: its rest would be old memory.
  const data = Buffer.allocUnsafeSlow(size.width * size.height * 4);
  let filled = 0;
  for await (const chunk of body ?? []) {
    // Checked before the copy, so a body that is too long stops at the first chunk that does not
    // fit.
    if (filled + chunk.length > data.length) throw pictureError('pixel data refused');
    data.set(chunk, filled);
    filled += chunk.length;
  }
  if (filled !== data.length) throw pictureError('pixel data refused');
  return { ...size, data };
}

/**
 * One profile with a queue of its own. As its pages work one after another, they can share the map
 * of addresses.
 */
function createStall(name: string, { desktop, clock, timeoutMs = DECODE_TIMEOUT_MS }: DecoderDeps) {
  const inTurn = createQueue();
  /** Each address answers once. */
  const addresses = new Map<string, Answer>();
  let profile: Profile | undefined;

  function confinedProfile(): Profile {
    const made = desktop.profiles.temporary(name);
    made.refusePermissions();
    // Only looks the address up. It is used up in the handler below, which would find nothing if
    // it were removed here.
    made.allowRequests(({ url }) => addresses.has(url));
    made.serve(APP_SCHEME.name, async (request) => {
      const answer = addresses.get(request.url);
      // Removed before the answer starts, so a second request gets a 404 even while the first is
      // still being answered.
      addresses.delete(request.url);
      return answer ? answer(request) : new Response(null, { status: 404 });
    });
    return made;
  }

  // Pixels, a crash, a closed page, a script error and the timeout all race to settle one promise.
  // The first wins, and later calls do nothing.
  function decodeIn(page: Page, bytes: Uint8Array, options: Required<DecodeOptions>): Promise<Pixels> {
    const { promise, resolve, reject } = Promise.withResolvers<Pixels>();
    const fail = (reason: string) => reject(pictureError(reason));
    // The page lies under this base, so the script's relative `bytes` and `pixels` lead to the
    // addresses set here.
    const base = `${ORIGIN}/${randomBytes(16).toString('hex')}`;
    const headers = { 'content-type': 'text/html', 'content-security-policy': POLICY };
    addresses.set(`${base}/page`, () => new Response('<!doctype html>', { headers }));
    addresses.set(
      `${base}/bytes`,
      () => new Response(new Uint8Array(bytes), { headers: { 'cache-control': 'no-store' } }),
    );
    addresses.set(`${base}/pixels`, async (request) => {
      // Settles the promise before the 204 goes out. A refusal reaches the caller through the
      // promise, not through the status.
      await receivePixels(request, options.maxPixels).then(resolve, reject);
      return new Response(null, { status: 204 });
    });

    page.on('gone', () => fail('decoder crashed'));
    page.on('destroyed', () => fail('decoder closed'));
    page.on('navigationAsked', (ask) => ask.stop());
    // When the script ends normally the pixels have already settled the promise, so the failure
    // here counts only if none were posted. What the script throws, such as 'too large', becomes
    // the reason; other errors pass on as they are.
    page
      .load(`${base}/page`)
      .then(() => page.run(decodingScript(options)))
      .then(
        () => fail('pixel data refused'),
        (error) => (errorCode(error) === 'SCRIPT_FAILED' ? fail(errorMessage(error)) : reject(error)),
      );
    // `finally` calls what `clock.after` returned as soon as the promise settles, whichever way.
    return promise.finally(clock.after(timeoutMs, () => fail('decode timed out')));
  }

  async function decode(bytes: Uint8Array, options: Required<DecodeOptions>): Promise<Pixels> {
    await desktop.life.ready();
    // Made at the first decoding, once the desktop is ready, and used again for each later page of
    // this stall.
    profile ??= confinedProfile();
    const page = desktop.windows.openPage({ profile, paints: false });
    try {
      // Without the `await`, the `finally` block would clear the addresses and close the page
      // before the decoding was done.
      return await decodeIn(page, bytes, options);
    } finally {
      // Drops the addresses that a failed decoding left unused. This relies on the queue: with two
      // decodings at once it would take away those of the other.
      addresses.clear();
      page.close();
    }
  }

  const stall = {
    waiting: 0,
    decode(bytes: Uint8Array, options: Required<DecodeOptions>): Promise<Pixels> {
      // Counts those in the queue and the one at work. It rises at once, before the turn comes, so
      // that the next choice of a stall already sees it.
      stall.waiting++;
      return inTurn(() => decode(bytes, options)).finally(() => stall.waiting--);
    },
  };
  return stall;
}

export function createSandboxDecoder(deps: DecoderDeps): Decode {
  const stalls = Array.from({ length: PAGES_AT_ONCE }, (_, at) => createStall(`safe-image-${at}`, deps));

  // With no `longestSide` the limit is so high that the script's factor stays 1 and the picture
  // keeps its size.
  return async (bytes, { maxPixels = DEFAULT_MAX_PIXELS, longestSide = Number.MAX_SAFE_INTEGER } = {}) => {
    if (!sniffImageType(bytes)) throw pictureError(NOT_ACCEPTED);
    // A size that can't be read, as with a WebP, counts as endless, so such a picture is handled
    // as a large one.
    const { width, height } = pictureSize(bytes) ?? { width: Infinity, height: 1 };
    // Large pictures all go to the first stall and so wait for each other. 6000 × 5000 is exactly
    // the limit and may still go to any stall.
    const open = width * height > MOST_PIXELS_ABREAST ? stalls.slice(0, 1) : stalls;
    // The shortest queue wins, and the earlier stall on a tie: with 2, 1, 1 and 3 waiting it is
    // the second.
    const stall = open.reduce((least, other) => (other.waiting < least.waiting ? other : least));
    return stall.decode(bytes, { maxPixels, longestSide });
  };
}
