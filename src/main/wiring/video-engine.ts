// The video engine, which is loaded with the first recording. Calls reach it in the order in which they were made.

import path from 'node:path';
import type { Models } from '../models/models.ts';
import type { VideoEngine } from '../video/engine/door.ts';
import type { Core } from './core.ts';

export function wireVideoEngine({ desktop, run }: Pick<Core, 'desktop' | 'run'>, models: Models): VideoEngine {
  let loading: Promise<VideoEngine> | undefined;

  function loaded(): Promise<VideoEngine> {
    loading ??= import('../video/engine/engine.ts').then(({ createVideoEngine }) => {
      const buildDir = path.join(desktop.life.folder('app'), 'dist', 'pages', 'video-engine');
      return createVideoEngine({ desktop, buildDir, models, clock: run.clock, log: run.log });
    });
    return loading;
  }

  /** A failure to load is told to whoever opened the recording. */
  const ifLoaded = (use: (engine: VideoEngine) => void) => void loading?.then(use, () => {});

  return {
    analyzeVideo: (request) => loaded().then((engine) => engine.analyzeVideo(request)),
    transcribeRanges: (request) => loaded().then((engine) => engine.transcribeRanges(request)),
    grabStill: (t, options) => loaded().then((engine) => engine.grabStill(t, options)),
    hurryStill: (t, pri, options) => ifLoaded((engine) => engine.hurryStill(t, pri, options)),
    cancel: (owner) => ifLoaded((engine) => engine.cancel(owner)),
    dispose: (owner) => ifLoaded((engine) => engine.dispose(owner)),
  };
}

/** Ends whatever recording is open, whoever opened it. */
export function releaseEngine(engine: VideoEngine): void {
  engine.cancel();
  engine.dispose();
}
