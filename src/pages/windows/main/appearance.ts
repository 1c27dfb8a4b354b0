// Keeps the body's classes and the marker colour in step with the settings and with the system.

import type { Appearance, Preferences } from '../../../shared/preferences.ts';
import { appearanceOf } from '../../../shared/preferences.ts';
import type { App } from '../../commands/app.ts';
import { recall } from '../../state/page-storage.ts';
import { watchStore } from '../../state/store.ts';

/** Older releases kept the choice in the page's storage; it counts while the settings say nothing. */
function chosenAppearance(prefs: Preferences): Appearance {
  const old = recall('ostrel_dark_mode');
  const dark_mode = old === 'true' || old === 'false' ? old === 'true' : undefined;
  return appearanceOf({ dark_mode, ...prefs });
}

export function followAppearance({ stores: { settings }, bridge }: App) {
  const systemDark = matchMedia('(prefers-color-scheme: dark)');

  function applyAppearance() {
    const appearance = chosenAppearance(settings.get().prefs);
    const isDark = appearance === 'system' ? systemDark.matches : appearance === 'dark';
    document.body.classList.toggle('dark', isDark);
    // The page is right without the window's frame and the pop-outs following it.
    for (const tell of [bridge.titleBarSetTheme, bridge.popoutSetTheme])
      tell(isDark ? 'dark' : 'light').catch(() => {});
  }

  function applyMarker(colour: string | null | undefined) {
    document.documentElement.style.setProperty('--hl', colour && /^#[0-9a-f]{6}$/i.test(colour) ? colour : null);
  }

  document.body.classList.toggle('polish', recall('ostrel_ui_polish') !== 'off');
  document.body.classList.toggle('win', globalThis.ostrelPlatform?.isWindows === true);
  applyAppearance();
  systemDark.addEventListener('change', applyAppearance);
  watchStore(settings, ({ prefs }) => chosenAppearance(prefs), applyAppearance);
  watchStore(settings, ({ prefs }) => prefs.documentBranding?.highlightColor, applyMarker);
}
