// The turned copies of one picture. Each is made once, so that turning round, undoing and redoing encode nothing again.

import type { ViewSize } from '../../../sheet/lightbox/view.ts';
import type { TurnReply, TurnRequest } from './turn-worker.ts';

export interface TurnedPicture extends ViewSize {
  /** For showing it: a long data URL would stop the page while it is read. */
  src: string;
  /** Held, so that the browser has it ready: it must change in the same paint as the covers that lie on it. */
  image: HTMLImageElement;
  /** For saving it. */
  dataUrl: string;
}

/** Takes one request at a time, and keeps the picture unpacked between them. Its memory goes when it ends. */
function startTurner() {
  const worker = new Worker(new URL('./turn-worker.ts', import.meta.url), { type: 'module' });
  const ending = Promise.withResolvers<null>();
  return {
    turn(request: TurnRequest): Promise<TurnReply> {
      const answer = new Promise<TurnReply>((resolve) => {
        worker.onmessage = ({ data }: MessageEvent<TurnReply>) => resolve(data);
        worker.onerror = () => resolve(null);
        worker.postMessage(request);
      });
      return Promise.race([answer, ending.promise]);
    },
    end(): void {
      worker.terminate();
      ending.resolve(null);
    },
  };
}

export function createTurnedPictures() {
  const made = new Map<number, TurnedPicture>();
  let ended = false;
  let turner: ReturnType<typeof startTurner> | null = null;

  function endTurner(): void {
    turner?.end();
    turner = null;
  }

  return {
    get: (turns: number) => made.get(turns),
    /** Null when the picture cannot be read or is too large. */
    async make(address: string, turns: number): Promise<TurnedPicture | null> {
      const known = made.get(turns);
      if (known) return known;
      turner ??= startTurner();
      const asked = turner;
      const reply = await asked.turn({ address, turns });
      // After a failure the next turn gets a fresh one.
      if (!reply && asked === turner) endTurner();
      if (!reply || ended) return null;
      const { blob, ...rest } = reply;
      const image = new Image();
      image.src = URL.createObjectURL(blob);
      await image.decode().catch(() => {});
      const picture = { ...rest, src: image.src, image };
      if (!ended) made.set(turns, picture);
      return picture;
    },
    /** The copies live until the returned function is called. */
    hold(): () => void {
      ended = false;
      return () => {
        ended = true;
        endTurner();
        for (const { src } of made.values()) URL.revokeObjectURL(src);
        made.clear();
      };
    },
  };
}
