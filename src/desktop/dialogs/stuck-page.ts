// A hung page cannot pass on the user's click on the close button, so the runtime offers the way out itself.

import type { WindowHost } from '../windows/window.ts';
import type { PromptsHost } from './prompts.ts';

/** Returns what to call whenever the page has been stuck for a while. */
export function offerWayOut(name: string, { window, page }: WindowHost, prompts: PromptsHost): () => Promise<void> {
  let asking: AbortController | null = null;
  page.on('responsive', () => asking?.abort());
  page.on('gone', () => asking?.abort());

  return async () => {
    if (asking) return;
    asking = new AbortController();
    const choice = await prompts.askUntil(asking.signal, window, {
      kind: 'warning',
      title: name,
      message: `${name} isn’t responding`,
      detail:
        'You can wait for it or close the window. What you changed since the last save may be lost if you close it.',
      buttons: ['Wait', 'Close window'],
      defaultButton: 0,
      cancelButton: 0,
    });
    asking = null;
    if (choice === 1) window.destroy();
  };
}
