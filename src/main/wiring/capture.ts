// Screenshots, and the model that writes about them.

import { DEFAULT_LANGUAGE } from '../../shared/languages.ts';
import { createCapture } from '../capture/capture.ts';
import { createVisionProcessor } from '../vision/processor.ts';
import type { Core } from './core.ts';

export type CaptureWing = ReturnType<typeof wireCapture>;

export function wireCapture({
  desktop,
  run,
  folders,
  gate,
  guardedHandle,
  send,
  ai,
  pictures,
  documents,
  preferences,
  shell,
}: Core) {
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

  const capture = createCapture({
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

  return { voice, vision, capture };
}
