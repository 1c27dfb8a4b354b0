// Screenshots, and the model that writes about them.

import { DEFAULT_LANGUAGE } from '../../shared/languages.ts';
import { createCapture } from '../capture/capture.ts';
import type { Models } from '../models/models.ts';
import type { StepBlurs } from '../privacy/step-blur.ts';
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

  let stepBlur: StepBlurs | undefined;
  const capture = createCapture({
    gateFor(store) {
      stepBlur = wireStepBlur(core, models, store);
      return stepBlur.gate;
    },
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
