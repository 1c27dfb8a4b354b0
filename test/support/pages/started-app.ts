// The page's commands without a page: started as the entry starts them, on a fake main process and a fake clock.

import { startEvents } from '../../../src/pages/commands/events.ts';
import { appStartup } from '../../../src/pages/commands/startup.ts';
import { pageGate } from '../../../src/pages/rules/gates.ts';
import { createApp } from '../../../src/pages/windows/main/create-app.ts';
import { fakeClock } from '../fake-clock.ts';
import { createFakeMain } from './fake-main.ts';

/** Comes back when the start has ended, or waits for a reply that is held. */
export async function startedApp(main = createFakeMain()) {
  const clock = fakeClock();
  const app = createApp(main.bridge, clock, main.captureBridge);
  const window = new EventTarget();
  const settle = () => clock.advance(0);
  startEvents(app, window);
  void appStartup(app);
  await settle();
  return {
    app,
    main,
    clock,
    settle,
    gate: () => pageGate(app.stores.session.get()),
    async windowEvent(type: 'focus' | 'pagehide') {
      window.dispatchEvent(new Event(type));
      await settle();
    },
  };
}
