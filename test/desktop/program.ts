// The small program as a process of its own. It prints what happens to it, a line of JSON each.

import { createDesktop } from '../../src/desktop/create-desktop.ts';
import { layFoundation } from '../../src/desktop/foundation.ts';
import { errorMessage } from '../../src/shared/errors.ts';
import { APP, openWindow, serveSite } from './site.ts';

const say = (...words: unknown[]) => console.log(JSON.stringify(words));
const desktop = createDesktop(layFoundation(APP), APP);
const { life } = desktop;

if (![1, 2, 3].some(() => life.takeLock())) {
  say('refused');
  life.endNow(0);
}
for (const event of ['secondStart', 'allWindowsClosed', 'browserGone', 'quitting'] as const) {
  life.on(event, (...args: unknown[]) => say(event, ...args));
}
// Like a folder watcher, this would keep an ordinary process alive for ever.
setInterval(() => {}, 1000);
serveSite(desktop, { '/index.html': '<h1>Ostrel</h1>' });
desktop.messages.answer('take', () => true);

try {
  await life.ready();
  const window = await openWindow(desktop, { scheme: 'site' });
  if (process.argv.includes('--unsaved')) {
    window.on('closeAsked', (ask) => {
      ask.stop();
      say('stopped');
    });
  }
  say('start', await window.page.run('localStorage.starts = Number(localStorage.starts ?? 0) + 1'));
} catch (error) {
  await desktop.prompts.showError('Ostrel can’t start', errorMessage(error));
  life.quit();
}
