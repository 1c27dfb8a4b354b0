// Writes the blurs of the open SOP into its record. The saver calls this before anything leaves the editor, when all
// other input is in the record and nothing can be edited.

import type { StepBlurView } from '../../../shared/requests/step-blur.ts';
import { applyTextBlurs, stillShownNotices } from '../../rules/blur/text-blurs.ts';
import type { BlursWritten } from '../../state/open-sop/saver.ts';
import type { EditorDoc } from '../../state/open-sop/steps.ts';
import { answerOf } from '../answer-of.ts';
import type { App } from '../app.ts';
import { haveSamePictures } from './follow.ts';
import { untilStepsAreRead } from './gate.ts';

/** A photo from a drive that hangs must not hold the user for ever. */
const PATIENCE_MS = 30_000;
const ATTEMPTS = 3;

const STILL_READING = 'Still reading the steps. Your blurs are written once every step is read.';
const NOT_WRITTEN = 'Could not write the blurs. Nothing was changed.';
const NOTHING_TO_TELL: BlursWritten = { refusal: null, notice: '' };

/** The user has gone back to the editor. */
const CALLED_OFF: BlursWritten = { refusal: STILL_READING, notice: '', isCalledOff: true };

const refused = (refusal: string): BlursWritten => ({ refusal, notice: '' });

/** The number that the user sees beside the step with this id. */
export function stepNumberIn(doc: EditorDoc | null, key: string): number | null {
  const at = doc?.steps.findIndex(({ id }) => id === key) ?? -1;
  return at === -1 ? null : doc?.steps[at]?.step_number || at + 1;
}

/** False when the works take longer than a person will wait. */
const endInTime = ({ clock }: App, works: unknown[]): Promise<boolean> =>
  Promise.race([Promise.all(works).then(() => true), clock.sleep(PATIENCE_MS).then(() => false)]);

function withCovers(doc: EditorDoc, images: Map<string, string>): EditorDoc {
  const steps = doc.steps.map((step) => {
    const image_data = images.get(step.id);
    if (!image_data) return step;
    return { ...step, image_data, has_screenshot: true, photo_removed: false, blurred: true };
  });
  return images.size > 0 ? { ...doc, steps } : doc;
}

function whatIsLeft({ stores }: App, doc: EditorDoc, view: StepBlurView): string {
  const { history } = stores.versions.get();
  const phrases = view.rows.flatMap(({ on, texts }) => (on ? texts : []));
  const hasEarlier = history ? history.versions.length > 1 : doc.parent_version_id !== null;
  return stillShownNotices(doc, phrases, hasEarlier).join(' ');
}

function takeIn(app: App, doc: EditorDoc, view: StepBlurView, images: Map<string, string>): BlursWritten {
  const { blurs } = app.stores;
  const written = withCovers(applyTextBlurs(doc, blurs.get().masks), images);
  // Until the file holds them, they count as unwritten, and only the session's own list brings them back after a crash.
  async function onSaved() {
    blurs.setHeld(new Map());
    if (images.size > 0) await Promise.all(view.rows.map(({ id }) => blurs.sop.apply({ op: 'remove', id })));
  }
  if (written === doc) return { ...NOTHING_TO_TELL, onSaved };
  blurs.whileWriting(() => app.editor.overwrite(written));
  const notice = whatIsLeft(app, written, view);
  blurs.setNotice(notice);
  return { refusal: null, notice, onSaved };
}

export async function writeEditorStepBlurs(app: App): Promise<BlursWritten> {
  const { blurs, openSop } = app.stores;
  const { openNo } = openSop.get();
  // Those that a crash left are there before the page has seen them, and closing the SOP drops what is not written.
  const firstLook = blurs.sop.get().view ? [] : [blurs.sop.refresh()];
  if (!(await endInTime(app, [...blurs.sop.operations(), ...firstLook]))) return refused(STILL_READING);
  if (!blurs.sop.get().view?.rows.some(({ on }) => on)) return NOTHING_TO_TELL;

  // A save that was on its way may bring other pictures while these are being covered.
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const answer = await untilStepsAreRead(app);
    if (!answer) return CALLED_OFF;
    const { activeDoc: given } = openSop.get();
    const baked = await answerOf(blurs.sop.bake(answer === 'anyway'), NOT_WRITTEN);
    const [doc, view] = [openSop.get().activeDoc, blurs.sop.get().view];
    if (openSop.get().openNo !== openNo || !given || !doc || !view) return NOTHING_TO_TELL;
    if (!haveSamePictures(given.steps, doc.steps)) continue;
    return baked.ok ? takeIn(app, doc, view, new Map(Object.entries(baked.images ?? {}))) : refused(baked.error);
  }
  return refused(NOT_WRITTEN);
}
