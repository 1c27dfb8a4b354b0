// What the controls of "Your blurs" do. A row may stand in the capture's session, in the SOP's, or in both.

import { refusedText } from '../../../shared/blurs.ts';
import { collapseSpaces } from '../../../shared/find-words.ts';
import type { Rect } from '../../../shared/rects.ts';
import type { BlurOpReply, StepBlurOp } from '../../../shared/requests/step-blur.ts';
import { type BlurPanelRow, cycleItem, sameBlurText } from '../../rules/blur/rows.ts';
import {
  countTextBlurHits,
  listTextPaths,
  previewBlurMasks,
  revertBlurMasks,
  type TextEntry,
} from '../../rules/blur/text-blurs.ts';
import { frameKey } from '../../rules/capture/staged-order.ts';
import type { BlurSession } from '../../state/blur-session.ts';
import type { App } from '../app.ts';
import { annotateCaptureFrame } from '../capture/frames.ts';
import { setDraftNoteText } from '../capture/staging.ts';

/** A refusal is told, for the user would otherwise believe that something is hidden. */
export async function applyAndTell(app: App, session: BlurSession, op: StepBlurOp): Promise<void> {
  const reply = await session.apply(op);
  if (!reply.ok) app.toast(reply.error);
}

/**
 * The same row has a different id in each session, so the operation is built once for each.
 * Neither waits for the other, and each tells its own refusal. A row that is only queued has no id
 * and sends nothing.
 */
function forRow(app: App, { capId, sopId }: BlurPanelRow, op: (id: string) => StepBlurOp): void {
  const { capture, sop } = app.stores.blurs;
  if (capId) void applyAndTell(app, capture, op(capId));
  if (sopId) void applyAndTell(app, sop, op(sopId));
}

/**
 * The new state comes from the row and not from each session, so both end up alike.
 */
export const switchBlur = (app: App, row: BlurPanelRow) => forRow(app, row, (id) => ({ op: 'eye', id, on: !row.on }));

/**
 * A row without queued text takes nothing out of the queue, as undefined equals no string.
 */
export function removeBlur(app: App, row: BlurPanelRow): void {
  const { blurs } = app.stores;
  blurs.setQueued(blurs.get().queued.filter((text) => text !== row.queued));
  forRow(app, row, (id) => ({ op: 'remove', id }));
}

/** For the capture, and for the SOP that it adds to. */
export async function addCaptureText(app: App, text: string, withSop: boolean): Promise<BlurOpReply> {
  const { blurs } = app.stores;
  // The SOP goes first, and its refusal ends the call before the capture is touched. Without a
  // view in the SOP's session that half is skipped.
  const inSop = withSop && blurs.sop.get().view ? await blurs.sop.apply({ op: 'text', text }) : null;
  if (inSop?.ok === false) return inSop;
  if (blurs.capture.get().view) return blurs.capture.apply({ op: 'text', text });
  // No session is there yet to refuse the text, so it is checked here before it is queued. The
  // queue goes out once the capture's session has a view, and a text that counts as the same as a
  // queued one is accepted without being added twice.
  const refused = refusedText(collapseSpaces(text));
  if (refused) return refused;
  const { queued } = blurs.get();
  if (!queued.some((other) => sameBlurText(other, text))) blurs.setQueued([...queued, text]);
  return { ok: true };
}

/** Goes to the row's next place, and gives that picture's key. */
export function stepThrough({ stores: { blurs } }: App, row: BlurPanelRow, direction: 1 | -1): string | undefined {
  // Continues from the place last stored for this row. Undefined means there is no place to go to,
  // and the stored one stays as it is.
  const key = cycleItem(row.steps, blurs.get().places.get(row.id), direction);
  if (key === undefined) return undefined;
  const boxIn = (session: BlurSession, id?: string): Rect | undefined =>
    session.get().view?.covers[key]?.find((cover) => cover.id === id)?.box;
  // The SOP's box wins when both sessions cover that picture, and the step is stored even when
  // neither gives a box.
  blurs.stepTo(row.id, key, boxIn(blurs.sop, row.sopId) ?? boxIn(blurs.capture, row.capId));
  return key;
}

export function holdTextBlur({ stores: { blurs, openSop }, editor }: App, row: BlurPanelRow): void {
  const { activeDoc, openNo } = openSop.get();
  if (!activeDoc || !row.sopId) return;
  const { held } = blurs.get();
  // Adds to what is already held for the row: with a and b held and hits in b and c, it holds a, b
  // and c. The map is copied below, so the store's own is not changed in place.
  const paths = new Set([...(held.get(row.sopId) ?? []), ...countTextBlurHits(listTextPaths(activeDoc), row).paths]);
  editor.operations(openNo).hold(new Map(held).set(row.sopId, [...paths]));
}

/**
 * Only this row's entry goes, and the paths held for other rows are passed on unchanged.
 */
export function releaseTextBlur({ stores: { blurs, openSop }, editor }: App, { sopId }: BlurPanelRow): void {
  const held = [...blurs.get().held].filter(([id]) => id !== sopId);
  editor.operations(openSop.get().openNo).hold(new Map(held));
}

/** The notes that go to the model with the screenshots. */
export function captureTexts({ stores: { capture, places } }: App): TextEntry[] {
  // The prefix of each path tells saveText where the text belongs: "f:" for a frame's annotation,
  // "n:" for a note. Without a running process there are no notes.
  const notes = (places.get().aiProcess?.items ?? []).filter((item) => item.kind === 'note');
  return [
    ...capture.get().frames.map((frame) => ({ path: `f:${frameKey(frame)}`, value: frame.annotation })),
    ...notes.map(({ id, text }) => ({ path: `n:${id}`, value: text })),
  ];
}

/**
 * Both prefixes are two characters long, so slice(2) leaves the bare key: "n:7" gives "7". A new
 * kind of path needs a prefix of the same length and a branch here.
 */
function saveText(app: App, path: string, text: string): void {
  if (path.startsWith('f:')) void annotateCaptureFrame(app, path.slice(2), text);
  else setDraftNoteText(app, path.slice(2), text);
}

export async function replaceInCaptureTexts(app: App, row: BlurPanelRow): Promise<void> {
  const { blurs, capture } = app.stores;
  // The click has only just ended the typing of a note.
  await capture.inTurn(async () => {});
  const changes = previewBlurMasks(captureTexts(app), row);
  for (const { path, after } of changes) saveText(app, path, after);
  // Appended to the earlier changes, so that one undo covers every replacement made for this row
  // since the last undo.
  blurs.setReplaced(row.id, [...(blurs.get().replaced.get(row.id) ?? []), ...changes]);
}

export function undoInCaptureTexts(app: App, row: BlurPanelRow): void {
  const { blurs } = app.stores;
  const changes = blurs.get().replaced.get(row.id) ?? [];
  // Works from the texts as they are now together with the recorded changes. The record is then
  // emptied, so a second undo has no changes to go by.
  for (const { path, value } of revertBlurMasks(captureTexts(app), changes)) saveText(app, path, value);
  blurs.setReplaced(row.id, []);
}
