// Work that goes on in the main process while the user does something else, and that ends with the program.

import type { OverlaysState } from '../state/overlays.ts';
import { watchStore } from '../state/store.ts';
import type { VideoState } from '../state/video.ts';
import type { App } from './app.ts';

const isExported = ({ exporting }: OverlaysState) => Object.values(exporting).some(Boolean);
const isImporting = ({ job }: VideoState) => job?.state === 'running';

export const isExporting = ({ stores }: App): boolean => isExported(stores.overlays.get());

export const runsOn = (app: App): boolean => isExporting(app) || isImporting(app.stores.video.get());

export const watchUnderWay = ({ stores: { overlays, video } }: App, react: () => void) => [
  watchStore(overlays, isExported, react),
  watchStore(video, isImporting, react),
];

/** Before the window closes. True when nothing is under way, or the user gives it up. */
export async function mayStopUnderWay(app: App): Promise<boolean> {
  if (!runsOn(app)) return true;
  const words = isExporting(app)
    ? { title: 'Your export isn’t finished', description: 'If you close Ostrel now, its file won’t be written.' }
    : {
        title: 'Your recording is still being read',
        description: 'If you close Ostrel now, you’ll have to import it again. SOPs that are written stay in Review.',
      };
  const labels = { confirmLabel: 'Close and stop it', cancelLabel: 'Keep Ostrel open' };
  return (await app.ask({ ...words, ...labels, danger: true, first: true })) === 'confirm';
}
