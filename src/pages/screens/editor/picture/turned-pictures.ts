// The turned copies of one picture. Each is made once, so that turning round, undoing and redoing encode nothing again.

import type { Size } from '../../../sheet/lightbox/view.ts';
import type { TurnReply, TurnRequest } from './turn-worker.ts';

export interface TurnedPicture extends Size {
  /** For showing it: a long data URL would stop the page while it is read. */
  src: string;
  /** For saving it. */
  dataUrl: string;
}

/** A worker for each turn: its memory goes with it. */
function turnInWorker(request: TurnRequest): Promise<TurnReply> {
  const worker = new Worker(new URL('./turn-worker.ts', import.meta.url), { type: 'module' });
  return new Promise<TurnReply>((resolve) => {
    worker.onmessage = ({ data }: MessageEvent<TurnReply>) => resolve(data);
    worker.onerror = () => resolve(null);
    worker.postMessage(request);
  }).finally(() => worker.terminate());
}

export function createTurnedPictures() {
  const made = new Map<number, TurnedPicture>();
  let ended = false;

  return {
    get: (turns: number) => made.get(turns),
    /** Null when the picture cannot be read or is too large. */
    async make(address: string, turns: number): Promise<TurnedPicture | null> {
      const known = made.get(turns);
      if (known) return known;
      const reply = await turnInWorker({ address, turns });
      if (!reply || ended) return null;
      const { blob, ...rest } = reply;
      const picture = { ...rest, src: URL.createObjectURL(blob) };
      made.set(turns, picture);
      return picture;
    },
    /** The copies live until the returned function is called. */
    hold(): () => void {
      ended = false;
      return () => {
        ended = true;
        for (const { src } of made.values()) URL.revokeObjectURL(src);
        made.clear();
      };
    },
  };
}
