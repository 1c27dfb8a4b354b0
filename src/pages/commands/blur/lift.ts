// Pictures that an edit left hidden whole under a veil, because nobody knew yet what its blurs hide on them. Once that is
// known, each takes its veil's place: in the SOP's file, or in the record while the SOP is being edited.

import type { StepView } from '../../../shared/sop-view.ts';
import { factsOf, toSavePayload } from '../../state/open-sop/payload.ts';
import type { EditorDoc } from '../../state/open-sop/steps.ts';
import { untilStore, watchStore } from '../../state/store.ts';
import type { App } from '../app.ts';

const AGAIN_MS = 2000;
/** Just after the start nothing may be written yet. */
const MOST_MISSES = 30;
const notRead = (count: number) =>
  `The text on ${count === 1 ? '1 picture' : `${count} pictures`} couldn’t be read, so a blur covers only where you drew it there.`;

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

/** The SOPs that were seen with veils of another: a draft has been approved since, or an edit came back as a copy. */
const claims = new WeakMap<App, Map<string, string>>();

/** Veils that their SOP does not show: an edit that was given up has left them. They are looked for once in each run. */
const absent = new WeakMap<App, Set<string>>();

async function takeVeils(app: App, asked: ReturnType<App['bridge']['stepBlurVeils']>): Promise<void> {
  const reply = await asked.catch(() => null);
  const sopOf = ([veil, sop]: [string, string]) => [veil, claims.get(app)?.get(veil) ?? sop] as const;
  if (reply?.ok) app.stores.blurs.setVeils(new Map(Object.entries(reply.veils).map(sopOf)));
}

const refreshVeils = (app: App, lifted: string[] = []): Promise<void> =>
  takeVeils(app, app.bridge.stepBlurVeils(lifted, [...(absent.get(app) ?? [])]));

/** The open SOP's file holds all that was made of its blurs. The reader tells of veils as soon as it shows the SOP. */
export async function noteWritten(app: App): Promise<void> {
  const { openSop, blurs } = app.stores;
  const { activeId, isClosing } = openSop.get();
  await takeVeils(app, app.bridge.stepBlurWritten(activeId ?? ''));
  if (!isClosing) await blurs.sop.refresh();
  void liftVeils(app);
}

/** Each way gives the veils that are lifted; null when it was not the moment for it. */
async function liftInRecord({ editor, saver }: App, images: Record<string, string>): Promise<string[] | null> {
  const lifted = new Set<string>();
  editor.exchangePictures((doc) => {
    const changed = withoutVeils(doc, images);
    for (const veil of changed.lifted) lifted.add(veil);
    return changed.doc;
  });
  if (lifted.size === 0) return [];
  return (await saver.save({ refreshLib: false })) ? [...lifted] : null;
}

/** SOPs that were deleted, or lie in a library that is not open. */
const missing = new WeakMap<App, Set<string>>();

/** To make the pictures of an SOP takes long, so one that was missing is looked for first. */
async function isThere(app: App, sop: string): Promise<boolean> {
  const isBack = !missing.get(app)?.has(sop) || (await app.bridge.documentLoad(sop)).ok;
  if (isBack) missing.get(app)?.delete(sop);
  return isBack;
}

async function liftInFile(app: App, sop: string, images: Record<string, string>) {
  const { bridge, stores } = app;
  const file = await bridge.documentLoad(sop);
  if (!file.ok) {
    if (file.cancelled || !(file.gone || file.code === 'not-found')) return null;
    missing.set(app, new Set(missing.get(app)).add(sop));
    return [];
  }
  if (stores.reader.get().beginningEdit === sop || stores.openSop.get().activeId === sop) return null;
  const { doc, lifted } = withoutVeils(file, images);
  const others = Object.keys(images).filter((veil) => !lifted.includes(veil));
  absent.set(app, new Set([...(absent.get(app) ?? []), ...others]));
  if (lifted.length === 0) return [];
  const reply = await bridge.documentSave(sop, toSavePayload(doc, factsOf(file), file), false, file.updated_at);
  if (reply.ok) stores.reader.reload();
  return reply.ok ? lifted : null;
}

const isSought = (app: App, veil: string): boolean => !absent.get(app)?.has(veil);

const saving = new WeakMap<App, Promise<unknown>>();

/** An edit that began in the middle of such a save would stand on the file before it. */
export const veilsAtRest = (app: App): Promise<unknown> => saving.get(app) ?? Promise.resolve();

/** False when the SOP is missing, or shows none of them; null when nothing could be done for it now. */
async function liftOf(app: App, sop: string): Promise<boolean | null> {
  const { openSop, blurs } = app.stores;
  if (!(await isThere(app, sop))) return false;
  const veils = [...blurs.get().veils].flatMap(([veil, of]) => (of === sop && isSought(app, veil) ? [veil] : []));
  const reply = await app.bridge.stepBlurLift(veils);
  if (!reply.ok) return false;
  if (Object.keys(reply.images).length === 0) return true;
  // Done may just be writing it.
  await untilStore(openSop, ({ settling }) => settling === 0);
  const work = openSop.get().activeId === sop ? liftInRecord(app, reply.images) : liftInFile(app, sop, reply.images);
  saving.set(
    app,
    work.catch(() => {}),
  );
  const lifted = await work.finally(() => saving.delete(app));
  if (lifted?.length && reply.unread > 0) app.toast(notRead(reply.unread));
  if (lifted === null) await app.clock.sleep(AGAIN_MS);
  await refreshVeils(app, lifted ?? []);
  return lifted && lifted.length > 0;
}

async function liftAll(app: App): Promise<void> {
  const givenUp = new Set<string>();
  let misses = 0;
  await refreshVeils(app);
  for (;;) {
    const sought = [...app.stores.blurs.get().veils].filter(([veil]) => isSought(app, veil));
    const waiting = sought.map(([, sop]) => sop).filter((sop) => !givenUp.has(sop));
    const next = waiting.find((sop) => app.stillOpen(sop)) ?? waiting[0];
    if (next === undefined) return;
    const isDone = await liftOf(app, next).catch(() => false);
    if (isDone === null) misses++;
    if (isDone === false || misses > MOST_MISSES) givenUp.add(next);
  }
}

interface Run {
  ended: Promise<void>;
  /** What came meanwhile gets a round of its own. */
  isWanted: boolean;
}
const runs = new WeakMap<App, Run>();

/** Ends once every picture is back whose SOP is there. */
export function liftVeils(app: App): Promise<void> {
  const running = runs.get(app);
  if (running) running.isWanted = true;
  if (running) return running.ended;
  const run: Run = { isWanted: true, ended: Promise.resolve() };
  runs.set(app, run);
  run.ended = (async () => {
    while (run.isWanted) {
      run.isWanted = false;
      await liftAll(app);
    }
  })().finally(() => runs.delete(app));
  return run.ended;
}

/** For whoever makes something lasting of the SOP: ends when its pictures are back, or can't come now. */
export async function unveiled(app: App, sop: string): Promise<void> {
  const { blurs } = app.stores;
  const isVeiled = () => [...blurs.get().veils].some(([veil, of]) => of === sop && isSought(app, veil));
  if (isVeiled()) await Promise.race([liftVeils(app), untilStore(blurs, () => !isVeiled())]);
}

/** To be called with every SOP that is shown. */
export function claimVeils(app: App, sop: string, steps: readonly StepView[]): void {
  const { veils } = app.stores.blurs.get();
  const others = steps.map(idOf).filter((veil) => (veils.get(veil) ?? sop) !== sop);
  if (others.length === 0) return;
  for (const veil of others) absent.get(app)?.delete(veil);
  claims.set(app, new Map([...(claims.get(app) ?? []), ...others.map((veil) => [veil, sop] as const)]));
  void liftVeils(app);
}

/** Also those that the last run of the program left. */
export function followVeils(app: App): void {
  const { session, blurs } = app.stores;
  watchStore(
    session,
    ({ authState }) => authState === 'authenticated-verified',
    (isSignedIn) => isSignedIn && void liftVeils(app),
  );
  app.bridge.onLibraryChanged(() => blurs.get().veils.size > 0 && void liftVeils(app));
}
