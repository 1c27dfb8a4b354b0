// Screenshots, and the model that writes about them.

import path from 'node:path';
import { DEFAULT_LANGUAGE } from '../../shared/languages.ts';
import { createCapture } from '../capture/capture.ts';
import { CAPTURE_STATE, createSessionStore } from '../capture/session/session-store.ts';
import type { Models } from '../models/models.ts';
import { createVisionProcessor } from '../vision/processor.ts';
import type { Core } from './core.ts';
import { wireStepBlur } from './privacy.ts';

export type CaptureWing = ReturnType<typeof wireCapture>;

export function wireCapture(core: Core, models: Models) {
  const { desktop, run, folders, gate, guardedHandle, send, ai, pictures, documents, preferences, shell } = core;
  const { clock, submitLog: log } = run;

  /** How the user wants a model to write. */
  function voice() {
    const { working_language, stepHintsGenerate } = preferences.getPreferences();
    return { language: working_language || DEFAULT_LANGUAGE, generateHints: stepHintsGenerate !== false };
  }

  const vision = createVisionProcessor({
    client: ai,
    pictures,
    voice,
    screenSize: () => desktop.screens.primary().size,
    clock,
    log: (line) => log(`[processor] ${line}`),
  });

  const store = createSessionStore(path.join(folders.userData, CAPTURE_STATE));
  const stepBlur = wireStepBlur(core, models, store);
  const capture = createCapture({
    store,
    gate: stepBlur.gate,
    desktop,
    guardedHandle,
    handleAtOnce: gate.guardedHandle,
    send,
    mainWindow: shell.mainWindow,
    documents,
    vision,
    preferences: preferences.getPreferences,
    userDataDir: folders.userData,
    clock,
    log,
  });

  return { voice, vision, capture, stepBlur };
}
