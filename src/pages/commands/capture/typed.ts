// What was typed for a new SOP lies in the session's file, like the remarks on its screenshots: it comes back from there,
// and each change goes there.

import type { TypedTexts } from '../../../shared/capture.ts';
import type { Cancel } from '../../../shared/clock.ts';
import type { AiProcessDraft } from '../../rules/capture/draft.ts';
import { watchStore } from '../../state/store.ts';
import type { App } from '../app.ts';

const PAUSE_MS = 600;

function stagedIn({ items, order }: AiProcessDraft): TypedTexts['staged'] {
  const notes = new Map(
    items.flatMap((item) => (item.kind === 'note' && item.text.trim() ? [[item.id, item.text]] : [])),
  );
  if (notes.size === 0) return [];
  return order.flatMap((entry) => (entry.t === 'frame' ? { frame: entry.k } : (notes.get(entry.id) ?? [])));
}

export function typedIn({ stores: { capture, places } }: App): TypedTexts {
  const { textValue, textFiles, setAside } = capture.get();
  const drafts = [setAside, places.get().aiProcess].filter((draft) => draft !== null);
  const uploads = drafts.flatMap(({ items }) => items.filter((item) => item.kind === 'upload'));
  return {
    text: textValue,
    staged: drafts.flatMap(stagedIn),
    files: [...textFiles, ...uploads].map(({ name }) => name),
  };
}

const isNothing = ({ text, staged }: TypedTexts) => text.trim() === '' && staged.length === 0;

/** Whether the session's file has it as it is. */
export function isTypedKept(app: App): boolean {
  const { keptTyped } = app.stores.capture.get();
  const typed = typedIn(app);
  return keptTyped === null ? isNothing(typed) : keptTyped === JSON.stringify(typed);
}

export async function keepTyped(app: App): Promise<void> {
  const { capture } = app.stores;
  // Before it has come back, an empty page would wipe it.
  if (capture.get().keptTyped === null) return;
  const typed = typedIn(app);
  const reply = await app.bridge.captureKeepTyped(typed).catch(() => null);
  if (reply?.ok || isNothing(typed)) capture.typedKept(JSON.stringify(typed));
}

/** Every key begins the pause anew. */
export function watchTyped(app: App): void {
  let cancel: Cancel = () => {};
  function keepLater() {
    cancel();
    cancel = app.clock.after(PAUSE_MS, () => void keepTyped(app));
  }
  const typed = () => JSON.stringify(typedIn(app));
  watchStore(app.stores.capture, typed, keepLater);
  watchStore(app.stores.places, typed, keepLater);
}
