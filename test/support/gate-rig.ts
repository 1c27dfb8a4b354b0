/*
 * Joins a real gate to the messages of a fake desktop, with default answers that `given` can
 * replace one by one. A test makes a registered window with `windowOf`, sends from its page
 * through `from`, and finds the gate's log lines in `logged`.
 */
import { createGate, type GateDeps } from '../../src/main/gate/gate.ts';
import type { Surface } from '../../src/shared/channels.ts';
import { capabilitiesOf } from './capabilities.ts';
import { fakeDesktop, fakeWindow } from './fake-desktop.ts';

/** The real request chain over a fake desktop; unless told otherwise, for an editor of established SOPs. */
export function gateRig(given: Partial<GateDeps> = {}) {
  const fake = fakeDesktop();
  const logged: string[] = [];
  const deps: GateDeps = {
    messages: fake.desktop.messages,
    activeOrg: () => null,
    getCapabilities: () => capabilitiesOf('editor'),
    draftState: async () => ({ state: 'established', path: '/library/a.ostrel' }),
    route: () => ({ policy: 'current', library: { entry: null, registration: null, userId: null } }),
    log: (line) => logged.push(line),
    ...given,
  };
  const gate = createGate(deps);

  // The address is set before registering and matches the default check exactly; changing
  // `page.url` afterwards makes the page an untrusted one.
  function windowOf(surface: Surface, isTrustedUrl = (url: string): boolean => url === 'trusted') {
    const window = fakeWindow();
    window.page.url = 'trusted';
    gate.windows.register(window, { surface, isTrustedUrl });
    return window;
  }

  return { ...fake, deps, gate, logged, windowOf };
}
