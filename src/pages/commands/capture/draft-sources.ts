// Turns a draft into what the main process builds from.

import type { ContentSource, SequenceItem, UploadedFile } from '../../../shared/content-sources.ts';
import { codedError } from '../../../shared/errors.ts';
import type { SourceSpec } from '../../../shared/requests/authoring.ts';
import { type AiProcessDraft, type AiProcessItem, isPictureFile } from '../../rules/capture/draft.ts';
import { slotOf } from '../../rules/capture/panel-rows.ts';
import { buildSubmitSequence, type SequenceEntry } from '../../rules/capture/staged-order.ts';
import { pictureToDataUrl } from '../../sheet/picture-data.ts';
import type { App } from '../app.ts';

/** What the main process decodes. */
const SENT_AS_IT_IS = /^image\/(png|jpeg|webp)$|^$/;
const PREPARED_AT_ONCE = 4;

async function bytesOf(file: File): Promise<Uint8Array> {
  const drawn = isPictureFile(file) && !SENT_AS_IT_IS.test(file.type) ? await pictureToDataUrl(file) : null;
  if (drawn === null) return new Uint8Array(await file.arrayBuffer());
  return Uint8Array.from(atob(drawn.slice(drawn.indexOf(',') + 1)), (sign) => sign.charCodeAt(0));
}

/** Fails with the code "EUPLOAD" and a sentence when the file has moved or changed since it was chosen. */
export async function toUploadedFile(file: File): Promise<UploadedFile> {
  const buffer = await bytesOf(file).catch((error) => {
    throw codedError('EUPLOAD', `“${file.name}” can’t be read any more. Remove it and add it again.`, error);
  });
  return { buffer, filename: file.name, type: file.type };
}

/** While the user still writes: cleaning a photo takes a second. */
export async function preparePictures({ bridge }: App, files: readonly File[]): Promise<void> {
  const waiting = files.values();
  async function takeTurns(): Promise<void> {
    for (const file of waiting) {
      const prepared = toUploadedFile(file).then(({ buffer }) => bridge.picturePrepare(buffer));
      // The build says what is wrong with it.
      await prepared.catch(() => {});
    }
  }
  await Promise.all(Array.from({ length: PREPARED_AT_ONCE }, takeTurns));
}

async function toSource(entry: SequenceEntry, items: ReadonlyMap<string, AiProcessItem>): Promise<ContentSource> {
  if (entry.type === 'capture') return { kind: 'capture' };
  const own = (entry.type === 'images' ? entry.ids : [entry.id]).flatMap((id) => items.get(id) ?? []);
  const placed = entry.beforeFrames && { beforeFrames: entry.beforeFrames };
  if (own[0]?.kind === 'note') return { kind: 'text', text: own[0].text, ...placed };
  const files = await Promise.all(own.flatMap((item) => (item.kind === 'upload' ? toUploadedFile(item.file) : [])));
  return entry.type === 'images'
    ? { kind: 'images', files, ordered: true, ...placed }
    : { kind: 'files', files, ...placed };
}

/** A note in which nothing was typed is no material. */
function materialOf({ items, order }: AiProcessDraft) {
  const filled = new Map(
    items.filter((item) => item.kind === 'upload' || item.text.trim()).map((item) => [item.id, item]),
  );
  return { items: filled, order: order.filter((entry) => entry.t === 'frame' || filled.has(entry.id)) };
}

export async function draftSources(draft: AiProcessDraft) {
  const { items, order } = materialOf(draft);
  const isImage = (id: string) => {
    const item = items.get(id);
    return item?.kind === 'upload' && item.isImage;
  };
  const { sequence, frameOrder } = buildSubmitSequence(order, isImage, (id) => items.get(id)?.anchor ?? null);
  const anchored = sequence.map(async (entry) => ({
    source: await toSource(entry, items),
    anchor: entry.type === 'capture' ? null : entry.anchor,
  }));
  return { sources: await Promise.all(anchored), frameOrder };
}

/** For a build without the AI, which takes no uploads. */
export function manualSequence(draft: AiProcessDraft): SequenceItem[] {
  const { items, order } = materialOf(draft);
  return order.flatMap((entry): SequenceItem[] => {
    if (entry.t === 'frame') return [{ kind: 'frame', key: entry.k }];
    const item = items.get(entry.id);
    return item?.kind === 'note' ? [{ kind: 'note', text: item.text }] : [];
  });
}

/** For an existing SOP, where each screenshot has a place of its own. */
export async function anchoredSources(draft: AiProcessDraft, frameAnchors: Record<string, number>) {
  const { sources, frameOrder } = await draftSources(draft);
  const anchored = (spec: SourceSpec): SourceSpec =>
    spec.source.kind === 'capture' ? { ...spec, source: { kind: 'capture', frameAnchors } } : spec;
  return { sources: sources.map(anchored), frameOrder };
}

/** For an existing SOP without the AI: one source for each place. */
export function manualSources(draft: AiProcessDraft, frameAnchors: Record<string, number>): SourceSpec[] {
  const bySlot = Map.groupBy(materialOf(draft).order, (entry) => slotOf(entry, draft, frameAnchors));
  return [...bySlot].map(([anchor, order]) => ({
    source: { kind: 'manual', sequence: manualSequence({ ...draft, order }) },
    anchor,
  }));
}
