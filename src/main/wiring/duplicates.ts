// The search for duplicates, and the hidden window in which its model runs.

import path from 'node:path';
import { createDuplicates } from '../duplicates/duplicates.ts';
import { createEmbedEngine } from '../duplicates/embedding/embed-engine.ts';
import { openEmbedWindow } from '../duplicates/embedding/embed-window.ts';
import type { Models } from '../models/models.ts';
import type { Core } from './core.ts';

export type DuplicatesWing = ReturnType<typeof wireDuplicates>;

export function wireDuplicates(core: Core, models: Models) {
  const { desktop, gate, folders } = core;
  const { clock, log } = core.run;
  const forWindow = { desktop, registry: gate.windows, distDir: path.join(folders.app, 'dist'), log };
  const engine = createEmbedEngine({ gate, models, clock, log, openWindow: (dir) => openEmbedWindow(forWindow, dir) });
  const room = createDuplicates({
    ...core,
    models,
    clock,
    log,
    userDataDir: folders.userData,
    embed: engine.embedText,
  });

  function dispose(): void {
    room.stop();
    engine.dispose();
  }

  return { ...room, dispose };
}
