// The stack of SOPs that the reader has walked through. Leaving one is never a plain pop, so every move answers
// with the new stack and the effects its caller must carry out, in order. At most the top entry is being edited.

export interface NavEntry {
  readonly id: string;
  readonly mode: 'read' | 'edit';
  /** Was opened for editing: the draft version made for that edit is finalised when the entry closes. */
  readonly promoted: boolean;
  /** Was made here: it is deleted when it closes without content. */
  readonly isNew: boolean;
  /** Waits in Review: never finalised or deleted from here. */
  readonly held: boolean;
}

export interface ReaderNavStack {
  readonly entries: readonly NavEntry[];
}

export type NavEffect = { type: 'flush-save' | 'finalize' | 'delete-blank-draft'; id: string } | { type: 'to-library' };

export interface NavResult {
  readonly nav: ReaderNavStack;
  readonly effects: readonly NavEffect[];
}

/** Without this test every SOP counts as having content. */
export type HasContent = (id: string) => boolean;

interface Closing {
  hasContent?: HasContent;
}

export const EMPTY_NAV: ReaderNavStack = Object.freeze({ entries: Object.freeze([]) });

const TO_LIBRARY: NavEffect = { type: 'to-library' };

function moved(entries: readonly NavEntry[], effects: readonly NavEffect[] = []): NavResult {
  const nav = Object.freeze({ entries: Object.freeze(entries.map((entry) => Object.freeze({ ...entry }))) });
  return Object.freeze({ nav, effects });
}

function unmoved(nav: ReaderNavStack): NavResult {
  return Object.freeze({ nav, effects: [] });
}

function readEntry(id: string): NavEntry {
  return { id, mode: 'read', promoted: false, isNew: false, held: false };
}

function inReadMode(entry: NavEntry): NavEntry {
  return { ...entry, mode: 'read' };
}

/** An SOP is in the stack once: one that is further down comes up with its flags. */
function withOnTop(entries: readonly NavEntry[], id: string): NavEntry[] {
  const top = entries.find((entry) => entry.id === id) ?? readEntry(id);
  return [...entries.filter((entry) => entry.id !== id), top].map(inReadMode);
}

function closeEvery(nav: ReaderNavStack, hasContent?: HasContent): NavEffect[] {
  return nav.entries.toReversed().flatMap((entry) => closeEffects(entry, hasContent));
}

export function navTop(nav: ReaderNavStack): NavEntry | null {
  return nav.entries.at(-1) ?? null;
}

export function closeEffects(entry: NavEntry | null, hasContent?: HasContent): NavEffect[] {
  if (!entry) return [];
  const { id } = entry;
  const saving: NavEffect[] = entry.mode === 'edit' ? [{ type: 'flush-save', id }] : [];
  if (entry.held) return saving;
  if (entry.isNew && hasContent?.(id) === false) return [...saving, { type: 'delete-blank-draft', id }];
  return entry.promoted ? [...saving, { type: 'finalize', id }] : saving;
}

/** Opens an SOP as the only entry. */
export function navOpen(
  nav: ReaderNavStack,
  id: string,
  { isNew = false, held = false, hasContent }: Closing & { isNew?: boolean; held?: boolean } = {},
): NavResult {
  if (!id) return unmoved(nav);
  const entry: NavEntry =
    isNew && !held ? { id, mode: 'edit', promoted: true, isNew, held } : { ...readEntry(id), held };
  return moved([entry], closeEvery(nav, hasContent));
}

/** Goes to an SOP and keeps the way back; the covered entries stay open. */
export function navJump(nav: ReaderNavStack, id: string): NavResult {
  const top = navTop(nav);
  if (!id || top?.id === id) return unmoved(nav);
  return moved(withOnTop(nav.entries, id), top?.mode === 'edit' ? [{ type: 'flush-save', id: top.id }] : []);
}

/** Closes the top entry and goes to its sibling in a process. */
export function navStep(nav: ReaderNavStack, id: string, { hasContent }: Closing = {}): NavResult {
  const top = navTop(nav);
  if (!id || top?.id === id) return unmoved(nav);
  return moved(withOnTop(nav.entries.slice(0, -1), id), closeEffects(top, hasContent));
}

export function navBack(nav: ReaderNavStack, { hasContent }: Closing = {}): NavResult {
  const rest = nav.entries.slice(0, -1).map(inReadMode);
  const effects = closeEffects(navTop(nav), hasContent);
  return moved(rest, rest.length === 0 ? [...effects, TO_LIBRARY] : effects);
}

export function navCloseAll(nav: ReaderNavStack, { hasContent }: Closing = {}): NavResult {
  return moved([], [...closeEvery(nav, hasContent), TO_LIBRARY]);
}

export function navReplaceTop(nav: ReaderNavStack, entry: NavEntry): NavResult {
  return navTop(nav)?.id === entry.id ? moved([...nav.entries.slice(0, -1), entry]) : unmoved(nav);
}

/** Follows an SOP to its new id. When the old id has left the stack meanwhile, nothing changes. */
export function navRenameId(nav: ReaderNavStack, fromId: string, toId: string): NavResult {
  if (!toId || toId === fromId || !nav.entries.some((entry) => entry.id === fromId)) return unmoved(nav);
  const others = nav.entries.filter((entry) => entry.id !== toId);
  return moved(others.map((entry) => (entry.id === fromId ? { ...entry, id: toId } : entry)));
}

/** For an SOP of which nothing is left to save or finalise. */
export function dropSaveEffects(result: NavResult, id: string): NavResult {
  const savesIt = (effect: NavEffect) =>
    (effect.type === 'finalize' || effect.type === 'flush-save') && effect.id === id;
  return Object.freeze({ nav: result.nav, effects: result.effects.filter((effect) => !savesIt(effect)) });
}
