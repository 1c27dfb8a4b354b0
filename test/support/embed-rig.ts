// The real embedding service in the real browser, on a folder that holds a made model.

import path from 'node:path';
import type { Desktop, DeskWindow } from '../../src/desktop/desktop.ts';
import { createEmbedEngine } from '../../src/main/duplicates/embedding/embed-engine.ts';
import { openEmbedWindow } from '../../src/main/duplicates/embedding/embed-window.ts';
import { createGate } from '../../src/main/gate/gate.ts';
import type { Clock } from '../../src/shared/clock.ts';
import { capabilitiesOf } from './capabilities.ts';

/**
 * The returned object is the engine together with its gate, windows and log lines, so a test can
 * inspect what the engine did.
 */
export function startEmbedEngine(desktop: Desktop, modelDir: () => string, clock: Clock) {
  const lines: string[] = [];
  const log = (line: string) => void lines.push(line);
  const gate = createGate({
    messages: desktop.messages,
    log,
    activeOrg: () => null,
    getCapabilities: () => capabilitiesOf('editor'),
    // The embedding has no drafts. A rejection makes a write check that asks for one fail instead
    // of passing quietly.
    draftState: () => Promise.reject(new Error('Nothing is saved here.')),
    route: () => ({ policy: 'current', library: { entry: null, registration: 'member-of-owner', userId: null } }),
  });
  const forWindow = { desktop, registry: gate.windows, distDir: path.join(import.meta.dirname, '../../dist'), log };
  const windows: DeskWindow[] = [];
  // Notes each opened window in order and does not take closed ones out, so the length tells how
  // often one was opened.
  function openWindow(folder: string): DeskWindow {
    const window = openEmbedWindow(forWindow, folder);
    windows.push(window);
    return window;
  }
  // `modelDir` is called at each status request, so a test can point the engine to another folder
  // while it runs. `as const` keeps `ok` the literal true.
  const models = { status: async () => ({ ok: true, folder: modelDir() }) as const };
  return { ...createEmbedEngine({ gate, models, openWindow, clock, log }), gate, windows, lines };
}
