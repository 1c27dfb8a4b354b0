// Everything that the user has open, as one: whether any of it could be lost, and letting go of it all.

import { EMPTY_NAV } from '../rules/nav-stack.ts';
import { holdsUnsavedWork } from '../state/open-sop/open-sop.ts';
import { hasUnsavedProcess } from '../state/process.ts';
import type { App } from './app.ts';
import { cancelBuild } from './capture/build.ts';
import { closeDraft, holdsUnbuiltWork, releasePreviews } from './capture/ending.ts';
import { beginMove, closeEditor } from './leave.ts';
import { resetLibrary } from './library.ts';

export function couldLoseWork(app: App): boolean {
  const { openSop, process } = app.stores;
  return holdsUnsavedWork(openSop.get()) || hasUnsavedProcess(process.get()) || holdsUnbuiltWork(app);
}

/** Saves nothing: what could be lost has been asked about. Screenshots stay on disk, as ever. */
export function forgetWork(app: App): void {
  const { openSop, reader, process, places, capture, blurs, overlays } = app.stores;
  beginMove(app);
  blurs.get().gateQuestion?.answer(null);
  if (capture.get().processing) void cancelBuild(app);
  if (openSop.get().activeId !== null) closeEditor(app);
  reader.setNav(EMPTY_NAV);
  process.reset();
  closeDraft(app);
  releasePreviews(capture.get().setAside ?? { items: [] });
  capture.forgetMaterial();
  capture.forgetSession();
  overlays.forgetFeedback();
  places.showScreen('library');
  resetLibrary(app);
}
