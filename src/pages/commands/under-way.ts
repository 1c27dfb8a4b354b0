// Work that goes on in the main process while the user does something else, and that ends with the program.

import type { OverlaysState } from '../state/overlays.ts';
import { untilStore, watchStore } from '../state/store.ts';
import type { VideoState } from '../state/video.ts';
import type { App } from './app.ts';

const isExported = ({ exporting }: OverlaysState) => Object.values(exporting).some(Boolean);
/** While it still waits, nothing is lost when it doesn't happen. */
const isMoving = ({ libraryMove }: OverlaysState) => libraryMove !== null && libraryMove.phase !== 'waiting';
const isImporting = ({ job }: VideoState) => job?.state === 'running';

export const isExporting = ({ stores }: App): boolean => isExported(stores.overlays.get());

const WORKS = [
  {
    isOn: ({ stores }: App) => isMoving(stores.overlays.get()),
    title: 'Your library is still being moved',
    description: 'If you close Ostrel now, it stays in its old folder.',
    // What is copied so far is taken back before the program ends.
    async stop({ bridge, stores: { overlays } }: App) {
      await bridge.libraryMoveCancel().catch(() => {});
      await untilStore(overlays, (state) => !isMoving(state));
    },
  },
  {
    isOn: isExporting,
    title: 'Your export isn’t finished',
    description: 'If you close Ostrel now, its file won’t be written.',
  },
  {
    isOn: ({ stores }: App) => isImporting(stores.video.get()),
    title: 'Your recording is still being read',
    description: 'If you close Ostrel now, you’ll have to import it again. SOPs that are written stay in Review.',
  },
];

export const runsOn = (app: App): boolean => WORKS.some(({ isOn }) => isOn(app));

export function watchUnderWay({ stores: { overlays, video } }: App, react: () => void): void {
  watchStore(overlays, isMoving, react);
  watchStore(overlays, isExported, react);
  watchStore(video, isImporting, react);
}

/** Before the window closes. True when nothing is under way, or the user gives it up. */
export async function mayStopUnderWay(app: App): Promise<boolean> {
  // The end of a move can't be called off, and takes a moment.
  await untilStore(app.stores.overlays, ({ libraryMove }) => libraryMove?.phase !== 'finishing');
  const labels = { confirmLabel: 'Close and stop it', cancelLabel: 'Keep Ostrel open' };
  for (const { isOn, title, description, stop } of WORKS) {
    if (!isOn(app)) continue;
    if ((await app.ask({ title, description, ...labels, danger: true, first: true })) !== 'confirm') return false;
    await stop?.(app);
  }
  return true;
}
