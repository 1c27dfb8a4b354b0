// Reading the text on pictures, and hiding what must not leave.

import path from 'node:path';
import type { SessionStore } from '../capture/session/session-store.ts';
import { READER_MODEL } from '../models/model-rows.ts';
import type { Models } from '../models/models.ts';
import { createStepBlurs, type StepBlurs } from '../privacy/step-blur.ts';
import { createUnwrittenBlurs } from '../privacy/steps/unwritten.ts';
import { resolveFrameRequest } from '../shell/pages/frame-protocol.ts';
import { createOcr, type TextReader } from '../text-reading/reader.ts';
import type { Core } from './core.ts';

/** A new reader, with a process of its own. */
export function makeReader({ desktop, run, folders }: Core, models: Pick<Models, 'ask'>): TextReader {
  // `run` is spread first, so `helpers`, `modelFolder` and `programFolders` named after it win
  // over fields of the same name in it.
  return createOcr({
    ...run,
    helpers: desktop.helpers,
    // The model is asked for when the reader calls this, not while it is being made. An answer
    // that is not ok becomes null, but a rejected `ask` still rejects.
    modelFolder: () => models.ask(READER_MODEL).then((answer) => (answer.ok ? answer.folder : null)),
    programFolders: [folders.resources, path.join(folders.app, 'native')],
  });
}

export function wireStepBlur(core: Core, models: Models, store: SessionStore): StepBlurs {
  const { run, folders, gate, storage, pictures } = core;
  // The frame roots are read anew on each call, so a lookup goes by the roots of that moment. An
  // address that resolves to no path gives null, not an exception.
  function resolveFrameUrl(url: string): string | null {
    const answer = resolveFrameRequest(url, { roots: storage.frameRoots(), baseDir: folders.resources });
    return 'path' in answer ? answer.path : null;
  }
  return createStepBlurs({
    store,
    pictures,
    resolveFrameUrl,
    clock: run.clock,
    log: run.log,
    guardedHandle: gate.guardedHandle,
    // Handed over as a function: wiring starts no reader, and each call makes a separate one.
    makeReader: () => makeReader(core, models),
    scratchRoot: path.join(folders.userData, 'blur'),
    unwritten: createUnwrittenBlurs(path.join(folders.userData, 'unwritten_blurs.json')),
  });
}
