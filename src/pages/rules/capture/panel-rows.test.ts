// What the panel shows is what is built: its rows are held against the SOP that the main process makes of them.

import path from 'node:path';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { startAuthoring } from '../../../../test/support/authoring-room.ts';
import { pngPicture, readSop, writeSop } from '../../../../test/support/sop-package.ts';
import { textOr } from '../../../shared/plain.ts';
import { PICTURE_ALONE } from '../../../shared/prompt-kinds.ts';
import { anchoredSources, manualSources } from '../../commands/capture/draft-sources.ts';
import { type AiProcessDraft, type AiProcessItem, NEW_DRAFT } from './draft.ts';
import { draftSummary, panelRows } from './panel-rows.ts';
import { stagedKey } from './staged-order.ts';

/**
 * Places are counted from 0, so with three old steps both anchors and removals are drawn from 0 to
 * 2.
 */
const STEPS = ['Old 0', 'Old 1', 'Old 2'];
const place = fc.integer({ min: 0, max: STEPS.length - 1 });
/**
 * An anchor may also come out as null, which stands for the end. There is at least one entry,
 * since these tests always build something.
 */
const material = (...kinds: string[]) =>
  fc.array(fc.record({ kind: fc.constantFrom(...kinds), anchor: fc.option(place, { freq: 3 }) }), {
    minLength: 1,
    maxLength: 7,
  });

type Room = Awaited<ReturnType<typeof startAuthoring>>;

/**
 * A note's text and a text file's content are the id itself, so each resulting instruction can be
 * traced back to the entry that it came from. A picture has no words, hence real PNG bytes.
 * Screenshots don't come through here.
 */
function itemOf(kind: string, id: string, anchor: number | null): AiProcessItem {
  if (kind === 'note') return { id, anchor, kind, text: id };
  const isImage = kind === 'picture';
  const file = isImage ? new File([new Uint8Array(pngPicture())], 'a.png') : new File([id], 'a.txt');
  return { id, anchor, kind: 'upload', file, name: file.name, isImage, previewUrl: null };
}

/** Answers the draft, and the instructions in the order of the panel's rows. */
function stage(room: Room, base: AiProcessDraft, staged: { kind: string; anchor: number | null }[]) {
  // Both lists are made afresh because entries are pushed onto them below. `NEW_DRAFT` is frozen
  // only at its top level, so pushing onto its own arrays would carry entries over from one run to
  // the next.
  const draft: AiProcessDraft = { ...base, items: [], order: [] };
  const frameAnchors: Record<string, number> = {};
  const words = new Map<string, string>();
  for (const [at, { kind, anchor: chosen }] of staged.entries()) {
    // The position makes the id unique among entries of one kind, as in "note 2". A new SOP has no
    // existing steps to stand before, so the drawn anchor is dropped.
    const [id, anchor] = [`${kind} ${at}`, base.mode === 'new' ? null : chosen];
    const entry =
      kind === 'shot' ? ({ t: 'frame', k: room.takeScreenshot(id) } as const) : ({ t: 'item', id } as const);
    // An item carries its anchor itself, while a frame's is kept in a separate record. A frame
    // with no entry there falls into the slot at the end, just as null does.
    if (entry.t === 'item') draft.items.push(itemOf(kind, id, anchor));
    else if (anchor !== null) frameAnchors[entry.k] = anchor;
    draft.order.push(entry);
    // A picture brings no text of its own, so its step is expected to have the fixed instruction
    // instead of the id.
    words.set(stagedKey(entry), kind === 'picture' ? PICTURE_ALONE : id);
  }
  // Slot rows and removed steps become empty texts, and are dropped only after the check for
  // joined pictures. Until then they keep a note and a picture of different slots apart: a note in
  // slot 0 and a picture in slot 1 aren't neighbours even when step 0 is removed.
  const told = panelRows(draft, frameAnchors).map((row) => {
    if (row.type === 'existing') return row.removed ? '' : textOr(row.step.instruction);
    return words.get(row.key) ?? '';
  });
  // A picture joins the note before it.
  const shown = told.filter((text, at) => text && !(text === PICTURE_ALONE && told[at - 1]?.startsWith('note')));
  return { draft, frameAnchors, shown };
}

/**
 * The instructions are read back from the written package, not from the reply. A refusal is
 * thrown, so that its own message shows instead of a mismatch of lists.
 */
async function instructionsOf(room: Room, reply: { ok: true; slug: string } | { ok: false; error: string }) {
  if (!reply.ok) throw new Error(reply.error);
  const { manifest } = await readSop(path.join(room.root, `${reply.slug}.ostrel`));
  return manifest.steps.map(({ instruction }) => instruction);
}

test('a new SOP', async () => {
  const room = await startAuthoring();
  const holds = fc.asyncProperty(material('shot', 'note', 'picture', 'file'), async (staged) => {
    const { draft, shown } = stage(room, NEW_DRAFT, staged);
    const sources = (await anchoredSources(draft, {})).sources.map(({ source }) => source);
    expect(await instructionsOf(room, await room.ask('capture-build-mixed', { sources }))).toEqual(shown);
  });
  // Each run builds a whole SOP, so there are far fewer runs than fast-check makes by default.
  await fc.assert(holds, { numRuns: 15 });
});

test.each([
  ['with the AI', material('shot', 'note', 'picture', 'file')],
  ['by hand', material('shot', 'note')],
])('an existing SOP, %s', async (how, materials) => {
  const room = await startAuthoring();
  const holds = fc.asyncProperty(materials, fc.uniqueArray(place), async (staged, deletedRefs) => {
    // Every run gets a package of its own under a random name, as the merge before it has changed
    // the last one. The index is refreshed before the new id is opened.
    const { id: targetId } = await writeSop(path.join(room.root, `${crypto.randomUUID()}.ostrel`), { steps: STEPS });
    await room.library.index.refresh();
    const { steps: referenceSteps } = await room.open(targetId);
    const { draft, frameAnchors, shown } = stage(
      room,
      { ...NEW_DRAFT, mode: 'resubmit', referenceSteps, deletedRefs },
      staged,
    );
    const sources =
      how === 'by hand' ? manualSources(draft, frameAnchors) : (await anchoredSources(draft, frameAnchors)).sources;
    // The removals use the places of the old steps, before anything is added. With step 1 removed
    // and one note anchored at 1, the result is "Old 0", the note, "Old 2": an anchor outlives its
    // step.
    const reply = await room.ask('document-merge-content', { targetId, sources, delete_indices: deletedRefs });
    expect(await instructionsOf(room, reply)).toEqual(shown);
  });
  await fc.assert(holds, { numRuns: 20 });
});

// The first case has an order but no items, because the summary counts the order alone.
test.each<[Partial<AiProcessDraft>, string]>([
  [{ order: [{ t: 'item', id: 'a' }] }, '1 item · Ostrel structures them into steps'],
  [{ mode: 'resubmit', deletedRefs: [1] }, '1 removed → the current version'],
])('the summary names only what there is: %#', (draft, summary) => {
  expect(draftSummary({ ...NEW_DRAFT, ...draft })).toBe(summary);
});
