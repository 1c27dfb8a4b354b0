// Pictures that an edit left hidden whole under a veil, because nobody knew yet what its blurs hide on them. Once that is
// known, each takes its veil's place: in the SOP's file, or in the record while the SOP is being edited.

import type { StepView } from '../../../shared/sop-view.ts';
import type { LibraryRights } from '../../rules/rights.ts';
import { factsOf, toSavePayload } from '../../state/open-sop/payload.ts';
import type { EditorDoc } from '../../state/open-sop/steps.ts';
import { untilStore, watchStore } from '../../state/store.ts';
import type { App } from '../app.ts';

const notRead = (count: number) =>
  `The text on ${count === 1 ? '1 picture' : `${count} pictures`} couldn’t be read, so a blur covers only where you drew it there.`;

/** What this run of the program knows of the veils, beside the store. */
interface Lifting {
  /** The SOPs that were seen with veils of another: a draft has been approved since, or an edit came back as a copy. */
  claims: Map<string, string>;
  /** Veils that their SOP does not show: an edit that was given up has left them. */
  absent: Set<string>;
  /** The file that is being saved with its pictures back. */
  saving: Promise<unknown>;
  running: Promise<void> | null;
  /** What came since it began gets a round of its own. */
  isWanted: boolean;
}
const liftings = new WeakMap<App, Lifting>();

function liftingOf(app: App): Lifting {
  const known = liftings.get(app) ?? {
    claims: new Map(),
    absent: new Set(),
    saving: Promise.resolve(),
    running: null,
    isWanted: false,
  };
  liftings.set(app, known);
  return known;
}

/** The beginning of a picture's digest, from the name of its file. */
const idOf = ({ edited_path }: Pick<StepView, 'edited_path'>): string =>
  /edited_([0-9a-f]{20})\.\w+$/.exec(edited_path ?? '')?.[1] ?? '';

/** How many pictures of the SOP are hidden whole for now. */
export const veiledIn = (veils: ReadonlyMap<string, string>, steps: readonly StepView[]): number =>
  steps.filter((step) => veils.has(idOf(step))).length;

/** The record with the pictures in the place of their veils, and the veils that it had. */
function withoutVeils(doc: EditorDoc, images: Record<string, string>): { doc: EditorDoc; lifted: string[] } {
  const lifted = doc.steps.map(idOf).filter((id) => images[id]);
  const steps = doc.steps.map((step) => {
    const image_data = step.image_data ? undefined : images[idOf(step)];
    return image_data ? { ...step, image_data, has_screenshot: true, photo_removed: false, blurred: true } : step;
  });
  return { doc: lifted.length > 0 ? { ...doc, steps } : doc, lifted };
}

async function takeVeils(app: App, asked: ReturnType<App['bridge']['stepBlurVeils']>): Promise<void> {
  const reply = await asked.catch(() => null);
  const sopOf = ([veil, sop]: [string, string]) => [veil, liftingOf(app).claims.get(veil) ?? sop] as const;
  if (reply?.ok) app.stores.blurs.setVeils(new Map(Object.entries(reply.veils).map(sopOf)));
}

const refreshVeils = (app: App, lifted: string[] = []): Promise<void> =>
  takeVeils(app, app.bridge.stepBlurVeils(lifted, [...liftingOf(app).absent]));

/** The open SOP's file holds all that was made of its blurs. The reader tells of veils as soon as it shows the SOP. */
export async function noteWritten(app: App): Promise<void> {
  const { openSop, blurs } = app.stores;
  const { activeId, isClosing } = openSop.get();
  await takeVeils(app, app.bridge.stepBlurWritten(activeId ?? ''));
  if (!isClosing) await blurs.sop.refresh();
  void liftVeils(app);
}

/** Each way gives the veils that are lifted. */
async function liftInRecord({ editor, saver }: App, images: Record<string, string>): Promise<string[]> {
  const lifted = new Set<string>();
  editor.exchangePictures((doc) => {
    const changed = withoutVeils(doc, images);
    for (const veil of changed.lifted) lifted.add(veil);
    return changed.doc;
  });
  return lifted.size > 0 && (await saver.save({ refreshLib: false })) ? [...lifted] : [];
}

async function liftInFile({ bridge, stores }: App, sop: string, images: Record<string, string>): Promise<string[]> {
  const file = await bridge.documentLoad(sop);
  if (!file.ok || stores.reader.get().beginningEdit === sop || stores.openSop.get().activeId === sop) return [];
  const { doc, lifted } = withoutVeils(file, images);
  if (lifted.length === 0) return [];
  const reply = await bridge.documentSave(sop, toSavePayload(doc, factsOf(file), file), false, file.updated_at);
  if (reply.ok) stores.reader.reload();
  return reply.ok ? lifted : [];
}

/** By veil, the SOP that is to show its picture. */
function soughtVeils(app: App): [veil: string, sop: string][] {
  const { absent } = liftingOf(app);
  return [...app.stores.blurs.get().veils].filter(([veil]) => !absent.has(veil));
}

/** An edit that began in the middle of such a save would stand on the file before it. */
export const veilsAtRest = (app: App): Promise<unknown> => liftingOf(app).saving;

const veilsOf = (app: App, sop: string) => soughtVeils(app).flatMap(([veil, of]) => (of === sop ? veil : []));

/** To make its pictures takes long, so first the SOP itself is asked: it may be deleted, or in another library. */
async function showsVeils(app: App, sop: string): Promise<boolean> {
  if (app.stores.openSop.get().activeId === sop) return true;
  const file = await app.bridge.documentLoad(sop);
  if (!file.ok) return false;
  const shown = file.steps.map(idOf);
  for (const veil of veilsOf(app, sop)) if (!shown.includes(veil)) liftingOf(app).absent.add(veil);
  return veilsOf(app, sop).length > 0;
}

/** False when nothing could be done for the SOP now. */
async function liftOf(app: App, sop: string): Promise<boolean> {
  const { openSop } = app.stores;
  if (!(await showsVeils(app, sop))) return false;
  const reply = await app.bridge.stepBlurLift(veilsOf(app, sop));
  if (!reply.ok) return false;
  // They are still being read.
  if (Object.keys(reply.images).length === 0) return true;
  // Done may just be writing it.
  await untilStore(openSop, ({ settling }) => settling === 0);
  const work = openSop.get().activeId === sop ? liftInRecord(app, reply.images) : liftInFile(app, sop, reply.images);
  liftingOf(app).saving = work.catch(() => {});
  const lifted = await work;
  if (lifted.length > 0 && reply.unread > 0) app.toast(notRead(reply.unread));
  await refreshVeils(app, lifted);
  return lifted.length > 0;
}

/** Just after the start, and for a reader, the main process takes no change. */
const mayWrite = ({ editLive, newVersion }: LibraryRights) => editLive || newVersion;

async function liftAll(app: App): Promise<void> {
  const givenUp = new Set<string>();
  await refreshVeils(app);
  while (mayWrite(app.stores.library.get().rights)) {
    const waiting = soughtVeils(app).flatMap(([, sop]) => (givenUp.has(sop) ? [] : sop));
    const next = waiting.find((sop) => app.stillOpen(sop)) ?? waiting[0];
    if (next === undefined) return;
    if (!(await liftOf(app, next).catch(() => false))) givenUp.add(next);
  }
}

/** Ends once every picture is back that can come now. */
export function liftVeils(app: App): Promise<void> {
  const lifting = liftingOf(app);
  async function run(): Promise<void> {
    while (lifting.isWanted) {
      lifting.isWanted = false;
      await liftAll(app);
    }
    lifting.running = null;
  }
  lifting.isWanted = true;
  lifting.running ??= run();
  return lifting.running;
}

/** For whoever makes something lasting of the SOP: ends when its pictures are back, or can't come now. */
export async function unveiled(app: App, sop: string): Promise<void> {
  const isVeiled = () => veilsOf(app, sop).length > 0;
  if (isVeiled()) await Promise.race([liftVeils(app), untilStore(app.stores.blurs, () => !isVeiled())]);
}

/** To be called with every SOP that is shown. */
export function claimVeils(app: App, sop: string, steps: readonly StepView[]): void {
  const { claims, absent } = liftingOf(app);
  const { veils } = app.stores.blurs.get();
  const others = steps.map(idOf).filter((veil) => (veils.get(veil) ?? sop) !== sop);
  for (const veil of others) {
    absent.delete(veil);
    claims.set(veil, sop);
  }
  if (others.length > 0) void liftVeils(app);
}

/** Also those that the last run of the program left. What could not be lifted is tried again whenever that may have changed. */
export function followVeils(app: App): void {
  const { library, openSop, blurs } = app.stores;
  const liftRest = () => blurs.get().veils.size > 0 && void liftVeils(app);
  // Who may not write is told, too, what is still hidden.
  watchStore(
    library,
    ({ rights }) => rights,
    () => void liftVeils(app),
  );
  watchStore(openSop, ({ activeId }) => activeId, liftRest);
  app.bridge.onLibraryChanged(liftRest);
}
