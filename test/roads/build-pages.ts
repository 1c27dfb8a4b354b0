// Runs once before the roads: they load the pages from dist/, as the real program does.

import { ensureBuilt } from '../../scripts/build-pages.ts';

export const setup = () => ensureBuilt();
