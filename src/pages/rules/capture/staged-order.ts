// A draft shows screenshots, uploads and notes in one list, in the user's order. The main process builds the
// screenshots as one block, so whatever stands between them says which screenshots it has to precede.

/** `k` is a frame's `image_path`. */
export type StagedEntry = { t: 'frame'; k: string } | { t: 'item'; id: string };

interface Placed {
  /** The existing step before which it goes; null for the end. */
  anchor: number | null;
  beforeFrames?: string[];
}

export type SequenceEntry =
  { type: 'capture' } | ({ type: 'images'; ids: string[] } & Placed) | ({ type: 'item'; id: string } & Placed);

export const frameKey = (frame: { image_path: string }): string => frame.image_path;
export const stagedKey = (entry: StagedEntry): string => (entry.t === 'frame' ? `f:${entry.k}` : `i:${entry.id}`);

export const indexOfStagedKey = (order: readonly StagedEntry[], key: string | null): number =>
  order.findIndex((entry) => stagedKey(entry) === key);

export const frameKeysIn = (order: readonly StagedEntry[]): string[] =>
  order.flatMap((entry) => (entry.t === 'frame' ? entry.k : []));

/** What is still there keeps its place; what is new goes before the entry with that key, or to the end. */
export function mergeStagedOrder(
  saved: readonly StagedEntry[],
  frameKeys: readonly string[],
  itemIds: readonly string[],
  insertBefore: string | null = null,
): StagedEntry[] {
  const present = [
    ...frameKeys.map((k): StagedEntry => ({ t: 'frame', k })),
    ...itemIds.map((id): StagedEntry => ({ t: 'item', id })),
  ];
  const unplaced = new Map(present.map((entry) => [stagedKey(entry), entry]));
  const kept = saved.filter((entry) => unplaced.delete(stagedKey(entry)));
  const at = indexOfStagedKey(kept, insertBefore);
  return kept.toSpliced(at < 0 ? kept.length : at, 0, ...unplaced.values());
}

export function sameStagedOrder(a: readonly StagedEntry[], b: readonly StagedEntry[]): boolean {
  const keys = b.map(stagedKey);
  return a.length === b.length && a.every((entry, at) => stagedKey(entry) === keys[at]);
}

export function moveListItem<Item>(list: readonly Item[], from: number, to: number): Item[] {
  const moved = list[from];
  return moved === undefined ? [...list] : list.toSpliced(from, 1).toSpliced(Math.max(0, to), 0, moved);
}

/** The moves that turn one list into the other, counted from 1, each on the list as the one before left it. */
export function reorderMoves(from: readonly string[], to: readonly string[]): [from: number, to: number][] {
  const moves: [number, number][] = [];
  let list = [...from];
  for (const [place, key] of to.filter((wanted) => from.includes(wanted)).entries()) {
    const found = list.indexOf(key);
    if (found === place) continue;
    moves.push([found + 1, place + 1]);
    list = moveListItem(list, found, place);
  }
  return moves;
}

export function buildSubmitSequence(
  order: readonly StagedEntry[],
  isImage: (id: string) => boolean,
  anchorOf: (id: string) => number | null,
): { sequence: SequenceEntry[]; frameOrder: string[] } {
  const frameOrder = frameKeysIn(order);
  const sequence: SequenceEntry[] = [];
  let framesPassed = 0;
  for (const [at, entry] of order.entries()) {
    if (entry.t === 'frame') {
      if (framesPassed++ === 0) sequence.push({ type: 'capture' });
      continue;
    }
    const { id } = entry;
    const anchor = anchorOf(id);
    const isBetween = framesPassed > 0 && framesPassed < frameOrder.length;
    const placed = { anchor, ...(isBetween && { beforeFrames: frameOrder.slice(framesPassed) }) };
    const neighbour = order[at - 1]?.t === 'item' ? sequence.at(-1) : undefined;
    if (!isImage(id)) sequence.push({ type: 'item', id, ...placed });
    else if (neighbour?.type === 'images' && neighbour.anchor === anchor) neighbour.ids.push(id);
    else sequence.push({ type: 'images', ids: [id], ...placed });
  }
  return { sequence, frameOrder };
}
