// The door of step blurring: the page's requests, and the gate that a capture passes before it is sent.
//
// Blurs are laid over when drawing and enter the record only in the saver's `settle`: whatever leaves the editor passes it.
// A picture that came with the edit is sealed under them before that, by `coverOf`, and in work that the rescue returns
// by `withLeftBlurs`. A box keeps the picture that it was drawn on, and `kin.ts` knows which others show the same. What is
// not read when an edit ends lies under a veil (`steps/veils.ts`) until `commands/blur/lift.ts` puts it back.

import { fieldsOf, isOneOf, listOf, textOr } from '../../shared/plain.ts';
import { type Failure, failure, type Reply } from '../../shared/reply.ts';
import { type BlurScope, SCOPES } from '../../shared/requests/step-blur.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import type { Pictures } from '../pictures/frame-cache.ts';
import { loadSharp } from '../pictures/load-sharp.ts';
import { orFailure } from '../shell/or-failure.ts';
import type { StepBlur } from './session/session.ts';
import type { PhotoItem } from './session/state.ts';
import { applyOp, okKey, photoFrom, UNKNOWN_STEP } from './steps/from-page.ts';
import { leftCovers } from './steps/left-covers.ts';
import { createScopes, type Scopes, type ScopesDeps } from './steps/scopes.ts';
import { createSendGate } from './steps/send-gate.ts';
import { createVeils, type Veils } from './steps/veils.ts';

const BAKE_ATTEMPTS = 5;
/** Who ends an edit waits for it. */
const BAKE_AT_MOST_MS = 300;
const PREVIEW_QUALITY = 88;

const UNKNOWN_SCOPE = failure('Unknown blur session.');
const NOT_OPEN = failure('The blur session is not open.');
const NOT_OPENED = failure('The hidden pictures can’t be opened right now.');

export interface StepBlursDeps extends ScopesDeps {
  /** For clear pictures that wait until they are read. */
  veilsFolder: string;
  guardedHandle: GuardedHandle;
  pictures: Pick<Pictures, 'reencodePng' | 'forget'>;
  /** The confined file behind an "ostrel://frame/" address. */
  resolveFrameUrl(url: string): string | null;
}

type Baked = Reply<{ images?: Record<string, string> }>;

const textsIn = (list: unknown) => listOf(list).filter((entry) => typeof entry === 'string');
const asUrl = (png: Buffer) => `data:image/png;base64,${png.toString('base64')}`;

/**
 * Every picture of the SOP on which something is hidden, and at once: what can't be told yet, or not be covered in time,
 * is hidden whole, and gets its place back later. An export may have left a cleaned copy of a clear picture in the cache:
 * that goes now.
 */
async function bakeSop(
  session: StepBlur,
  sop: string,
  { pictures, clock, veils }: StepBlursDeps & { veils: Veils },
): Promise<Baked> {
  await session.named();
  const hidden = new Set(session.uncertain());
  const end = clock.elapsed() + BAKE_AT_MOST_MS;
  const images = await sideBySide(session.covered(), 4, async (key) => {
    if (clock.elapsed() > end) hidden.add(key);
    const cover = hidden.has(key) ? null : await session.bake(key);
    if (!cover) return [];
    await pictures.forget(cover.digest);
    return [[key, cover.png] as const];
  });
  const laid =
    hidden.size > 0
      ? await veils.lay(sop, session.snapshot(), session.itemsOf(hidden), session.comparedItems())
      : new Map<string, Buffer>();
  const all = [...images.flat(), ...laid];
  await Promise.all(all.map(([, png]) => session.noteFinished(png)));
  return { ok: true, images: Object.fromEntries(all.map(([key, png]) => [key, asUrl(png)])) };
}

async function bakeCapture(session: StepBlur, scopes: Scopes): Promise<Baked> {
  const covers = scopes.live();
  const mustWait = () => session.count() > 0 && !(session.allRead() && covers?.hasAllFrames());
  for (let attempt = 0; attempt < BAKE_ATTEMPTS; attempt++) {
    if (session.isClosed() || !covers) return NOT_OPEN;
    if (mustWait()) return failure('Still reading the steps.');
    const rev = session.rev();
    if ((await covers.bake()) && session.rev() === rev && !mustWait()) return { ok: true };
  }
  return session.isClosed() ? NOT_OPEN : failure('The blurs changed while they were being applied. Try again.');
}

async function preview(session: StepBlur, key: unknown): Promise<Reply<{ image: string | null }>> {
  if (!okKey(key)) return UNKNOWN_STEP;
  const cover = await session.bake(key);
  if (!cover) return { ok: true, image: null };
  const picture = (await loadSharp())(cover.png).flatten({ background: '#fff' });
  return { ok: true, image: (await picture.jpeg({ quality: PREVIEW_QUALITY }).toBuffer()).toString('base64') };
}

export type StepBlurs = ReturnType<typeof createStepBlurs>;

export function createStepBlurs(deps: StepBlursDeps) {
  const { guardedHandle: handle } = deps;
  const scopes = createScopes(deps);
  const { gate, look } = createSendGate({ ...deps, live: scopes.live, open: scopes.openCapture });
  const veils = createVeils({ folder: deps.veilsFolder, clock: deps.clock, openApart: scopes.openApart });
  const liveCapture = () => scopes.live() ?? scopes.openCapture();

  function inScope(payload: unknown, work: (scope: BlurScope) => unknown) {
    const { scope } = fieldsOf(payload);
    if (!isOneOf(SCOPES, scope)) return UNKNOWN_SCOPE;
    return orFailure(() => {
      work(scope);
      return { ok: true };
    });
  }

  function openScope(payload: unknown) {
    const { scope, sop } = fieldsOf(payload);
    if (scope !== 'sop') return inScope(payload, scopes.openCapture);
    return orFailure(() => ({ ok: true as const, restored: scopes.openSop(textOr(sop)) }));
  }

  function inSession<Answer>(
    payload: unknown,
    work: (session: StepBlur, scope: BlurScope) => Answer,
  ): Answer | Failure {
    const { scope } = fieldsOf(payload);
    if (!isOneOf(SCOPES, scope)) return UNKNOWN_SCOPE;
    const session = scopes.session(scope);
    return session ? work(session, scope) : NOT_OPEN;
  }

  async function takePhotos(session: StepBlur, scope: BlurScope, photos: unknown): Promise<Reply<{ total: number }>> {
    if (scope === 'capture') return { ok: true, total: await liveCapture().takeFrames() };
    if (!Array.isArray(photos)) return failure('No photos.');
    await session.setPhotos(photos.map((entry) => photoFrom(entry, deps.resolveFrameUrl)));
    return { ok: true, total: photos.length };
  }

  const noteTurned = async () => veils.noteTurned((await scopes.session('sop')?.turnedFrom(veils.isVeil)) ?? []);

  handle('step-blur-written', async (_, payload) => {
    const { sop } = fieldsOf(payload);
    scopes.session('sop')?.forget();
    await veils.follow(scopes.edited(), textOr(sop));
    return { ok: true, veils: veils.all() };
  });
  handle('step-blur-veils', async (_, payload) => {
    const { lifted, unseen } = fieldsOf(payload);
    await veils.lifted([...textsIn(lifted), ...veils.longPast(textsIn(unseen))]);
    await noteTurned();
    return { ok: true, veils: veils.all() };
  });
  handle('step-blur-lift', async (_, payload) => {
    const lifted = await veils.lift(textsIn(fieldsOf(payload).veils));
    return lifted ? { ok: true, ...lifted } : NOT_OPENED;
  });
  handle('step-blur-open', (_, payload) => openScope(payload));
  handle('step-blur-close', (_, payload) => {
    void noteTurned();
    return inScope(payload, scopes.close);
  });
  handle('step-blur-photos', (_, payload) =>
    inSession(payload, (session, scope) => takePhotos(session, scope, fieldsOf(payload).photos)),
  );
  handle('step-blur-state', (_, payload) =>
    inSession(payload, (session, scope) => ({ ok: true as const, ...session.view(), baked: scopes.baked(scope) })),
  );
  handle('step-blur-op', (_, payload) => inSession(payload, (session) => applyOp(session, payload)));
  handle('step-blur-preview', (_, payload) => inSession(payload, (session) => preview(session, fieldsOf(payload).key)));
  handle('step-blur-bake', (_, payload) =>
    inSession(payload, (session, scope) =>
      scope === 'sop' ? bakeSop(session, scopes.edited(), { ...deps, veils }) : bakeCapture(session, scopes),
    ),
  );
  handle('step-blur-gate', (_, payload) => look(fieldsOf(payload).reread === true));
  handle('step-blur-discard-lost', () => inScope({ scope: 'capture' }, () => liveCapture().acceptLoss()));

  return {
    gate,
    async shutDown(): Promise<void> {
      veils.stop();
      await scopes.shutDown();
    },
    /** For the SOP's file: see the session. */
    coverOf: async (digest: string) => scopes.session('sop')?.coverOf(digest) ?? null,
    /** For an edit that the program's end cut off. */
    blursLeft: deps.unwritten.find,
    coversLeft: (blurs: unknown, photos: PhotoItem[]) => leftCovers(blurs, photos, scopes.withSession),
  };
}
