// Screenshots, and the model that writes about them.

import path from 'node:path';
import { errorMessage } from '../../shared/errors.ts';
import { DEFAULT_LANGUAGE } from '../../shared/languages.ts';
import { ownerKeysFor } from '../accounts/sign-in/arrivals-owner.ts';
import { createCapture } from '../capture/capture.ts';
import { CAPTURE_STATE, createSessionStore } from '../capture/session/session-store.ts';
import type { Models } from '../models/models.ts';
import { createVisionProcessor } from '../vision/processor.ts';
import type { Core } from './core.ts';
import { wireStepBlur } from './privacy.ts';

export type CaptureWing = ReturnType<typeof wireCapture>;

export function wireCapture(core: Core, models: Models) {
  const { desktop, run, folders, gate, guardedHandle, send, ai, pictures, documents, preferences, shell, accounts } =
    core;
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

  /** Whoever was signed in when the program ended is known before the service has answered. */
  function followUser(): void {
    try {
      for (const owner of ownerKeysFor({ userId: accounts.arrivalsOwner.userId() })) store.belongTo(owner);
    } catch (error) {
      log(`[capture] could not change to the user’s own session: ${errorMessage(error)}`);
    }
  }
  followUser();
  accounts.onAccount(followUser);

  return { voice, vision, capture, stepBlur };
}
