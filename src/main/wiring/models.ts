// The model store, and when it may begin to fetch.

import path from 'node:path';
import { MODEL_ROWS } from '../models/model-rows.ts';
import { createModels, type Models } from '../models/models.ts';
import type { Core } from './core.ts';

/** The first screen has the computer to itself. */
const FETCH_AFTER_MS = 5000;

export function wireModels({ desktop, run, folders, netFetch, shell }: Core, rows = MODEL_ROWS): Models {
  const models = createModels({
    rows,
    shippedDir: path.join(folders.resources, 'models'),
    ownDir: path.join(folders.userData, 'models'),
    hub: run.modelHub,
    fetch: netFetch('models'),
    clock: run.clock,
    log: run.log,
  });
  if (run.modelHub !== null) {
    shell.onMainWindow(() => run.clock.after(FETCH_AFTER_MS, () => shell.whenAgreed(() => void models.fetchUnasked())));
  }
  desktop.life.on('quitting', models.stop);
  return models;
}
