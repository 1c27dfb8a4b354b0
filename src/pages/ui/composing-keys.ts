/**
 * While an input method composes a text, as for Japanese, its keys are its own: Enter takes what it suggests, and
 * Escape refuses it. Neither may send a form or close a dialog.
 */
export function leaveComposingKeysAlone(window: Window) {
  const keepKey = (event: KeyboardEvent) => event.isComposing && event.stopImmediatePropagation();
  window.addEventListener('keydown', keepKey, { capture: true });
}
