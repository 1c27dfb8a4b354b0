// The walkthrough: shown by itself to whoever has not acted on it yet, and again whenever it is asked for.

import { isReady } from '../rules/gates.ts';
import type { StoryAction } from '../rules/intro.ts';
import { untilStore } from '../state/store.ts';
import type { App } from './app.ts';
import { startNewSop } from './draft.ts';
import { changeSettings, saveSettings } from './settings.ts';
import { whenBuildLetsGo } from './waiting.ts';

/** It would cover a gate, so it waits for that too. */
export async function showIntro(app: App) {
  await untilStore(app.stores.session, isReady);
  await whenBuildLetsGo(app);
  app.stores.overlays.close();
  app.stores.overlays.setIntroShowing(true);
}

/** Settings that could not be read say nothing about whether it was seen. */
export async function greetNewUser(app: App) {
  const { session, settings } = app.stores;
  await untilStore(settings, ({ loaded }) => loaded);
  await untilStore(session, isReady);
  if (settings.get().prefs.intro_seen !== true) await showIntro(app);
}

export async function onIntroAction(app: App, action: StoryAction) {
  const { overlays, settings, library } = app.stores;
  if (!overlays.get().introShowing) return;
  overlays.setIntroShowing(false);
  if (settings.get().prefs.intro_seen !== true) {
    changeSettings(app, { intro_seen: true });
    void saveSettings(app);
  }
  if (action === 'capture' && library.get().rights.create) await startNewSop(app);
}
