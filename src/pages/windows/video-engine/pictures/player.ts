// The recording in a media element, and a surface to read its pictures from.

/** It gives up in the end: a picture that does not tell its length may be the right one already. */
const SWAP = Object.freeze({ looks: 200, everyMs: 5 });

export async function openPlayer(src: string) {
  const video = Object.assign(document.createElement('video'), { muted: true, preload: 'auto', src });

  /** Every wait also ends with the element's failure. */
  function until<T>(listen: (done: (value: T) => void, signal: AbortSignal) => void): Promise<T> {
    const over = new AbortController();
    const waiting = new Promise<T>((resolve, reject) => {
      const fail = () => reject(new Error(`load ${video.error?.code}`));
      if (video.error) fail();
      video.addEventListener('error', fail, { signal: over.signal });
      listen(resolve, over.signal);
    });
    return waiting.finally(() => over.abort());
  }

  const event = (name: string) => until((done, signal) => video.addEventListener(name, done, { signal }));

  /** When the picture that would be drawn now is shown, in seconds. */
  function heldPicture() {
    if (video.readyState < video.HAVE_CURRENT_DATA) return null;
    const frame = new VideoFrame(video);
    const start = frame.timestamp / 1e6;
    const end = start + (frame.duration ?? 0) / 1e6;
    frame.close();
    return { start, end };
  }

  /** On a busy machine "seeked" comes before the element has let go of its old picture. */
  async function seek(t: number): Promise<void> {
    const old = heldPicture();
    video.currentTime = t;
    await event('seeked');
    if (!old || (t >= old.start && t <= old.end)) return;
    for (let look = 0; look < SWAP.looks && heldPicture()?.start === old.start; look++) {
      await new Promise((resolve) => setTimeout(resolve, SWAP.everyMs));
    }
  }

  /** Plays on; gives the time of the next picture that is shown, or Infinity at the end. */
  async function nextPicture(): Promise<number> {
    if (video.ended) return Infinity;
    // A pause rejects the promise, and a failure is told by its event.
    if (video.paused) video.play().catch(() => {});
    return until((done, signal) => {
      video.requestVideoFrameCallback((_now, { mediaTime }) => done(mediaTime));
      video.addEventListener('ended', () => done(Infinity), { signal });
    });
  }

  await event('loadedmetadata');
  return { video, seek, nextPicture };
}

export function createSurface(width: number, height: number) {
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('no drawing surface');
  context.imageSmoothingQuality = 'medium';
  return {
    /** Fills the surface, after so many quarter turns to the right. */
    draw(picture: CanvasImageSource, turns = 0): void {
      const [w, h] = turns % 2 === 0 ? [width, height] : [height, width];
      context.translate(width / 2, height / 2);
      context.rotate((turns * Math.PI) / 2);
      context.drawImage(picture, -w / 2, -h / 2, w, h);
      context.resetTransform();
    },
    rgba: () => context.getImageData(0, 0, width, height).data,
  };
}
