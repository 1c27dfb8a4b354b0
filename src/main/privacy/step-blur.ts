// The door of step blurring: the page's requests, and the gate that a capture passes before it is sent.
//
// Blurs are laid over when drawing and enter the record only in the saver's `settle`: whatever leaves the editor passes it.
// Until then the file holds its pictures as they are, and what was not written before a crash waits in `unwritten.ts`.

import { fieldsOf, isOneOf, textOr } from '../../shared/plain.ts';
import { type Failure, failure, type Reply } from '../../shared/reply.ts';
import { type BlurScope, SCOPES } from '../../shared/requests/step-blur.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import { within } from '../kit/within.ts';
import type { Pictures } from '../pictures/frame-cache.ts';
import { loadSharp } from '../pictures/load-sharp.ts';
import { sniffImageType } from '../pictures/picture-type.ts';
import { orFailure } from '../shell/or-failure.ts';
import type { StepBlur } from './session/session.ts';
import { applyOp, okKey, photoFrom, UNKNOWN_STEP } from './steps/from-page.ts';
import { createScopes, type Scopes, type ScopesDeps } from './steps/scopes.ts';
import { createSendGate } from './steps/send-gate.ts';

/**
 * Upper limit on the rounds in `bakeCapture`. A round is lost when the blurs change while it is
 * being written, so steady editing ends in a failure instead of an endless loop.
 */
const BAKE_ATTEMPTS = 5;
/** A drive can hang. */
const OPENING_MS = 30_000;
const PREVIEW_QUALITY = 88;

const UNKNOWN_SCOPE = failure('Unknown blur session.');
const NOT_OPEN = failure('The blur session is not open.');
const STILL_READING = failure('Still reading the steps.');
const OUT_OF_REACH = failure('A picture with a blur can’t be opened, so the blurs could not be written.');

export interface StepBlursDeps extends ScopesDeps {
  guardedHandle: GuardedHandle;
  pictures: Pick<Pictures, 'sanitizeImage' | 'forget'>;
  /** The confined file behind an "ostrel://frame/" address. */
  resolveFrameUrl(url: string): string | null;
}

/**
 * `images` maps a step's key to a data URL and is filled only by `bakeSop`; a baked capture
 * answers with a bare ok.
 */
type Baked = Reply<{ images?: Record<string, string> }>;

/** `anyway`: without what nobody has read. An export may have left a clean copy of a clear picture in the cache: it goes. */
async function bakeSop(session: StepBlur, { pictures, clock }: StepBlursDeps, anyway: boolean): Promise<Baked> {
  if (!anyway && session.isSearching()) return STILL_READING;
  // An empty list of keys still passes the check below and gives an ok with no images; only a
  // missing list counts as out of reach.
  const keys = await within(OPENING_MS, session.covered(), clock);
  if (!keys) return OUT_OF_REACH;
  // Each key yields a list of one pair or none, so `flat()` drops the steps without a cover before
  // the object is built.
  const images = await sideBySide(keys, 4, async (key) => {
    const cover = await session.bake(key, 'as it was');
    if (!cover) return [];
    await pictures.forget(cover.digest);
    return [[key, `data:image/${sniffImageType(cover.picture)};base64,${cover.picture.toString('base64')}`] as const];
  });
  return { ok: true, images: Object.fromEntries(images.flat()) };
}

/**
 * Bakes without locking the session: it notes the revision, writes, and accepts the result only if
 * nothing moved meanwhile. If the revision is 7 before the write and 8 after it, the round doesn't
 * count and the next one starts from 8.
 */
async function bakeCapture(session: StepBlur, scopes: Scopes): Promise<Baked> {
  const covers = scopes.live();
  // A session with no blurs never waits. With even one, all steps must be read and all frames
  // present.
  const mustWait = () => session.count() > 0 && !(session.allRead() && covers?.hasAllFrames());
  for (let attempt = 0; attempt < BAKE_ATTEMPTS; attempt++) {
    // Asked again in each round, because the session can close during the await below.
    if (session.isClosed() || !covers) return NOT_OPEN;
    if (mustWait()) return STILL_READING;
    const rev = session.rev();
    // `mustWait` is asked a second time since frames or unread steps may have arrived during the
    // write.
    if ((await covers.bake()) && session.rev() === rev && !mustWait()) return { ok: true };
  }
  // The loop doesn't look again after its last round, so a session closed during that one is told
  // apart here.
  return session.isClosed() ? NOT_OPEN : failure('The blurs changed while they were being applied. Try again.');
}

/**
 * Answers with bare base64, without the `data:` prefix that `bakeSop` adds. A null image means the
 * step has no cover, which is not a failure.
 */
async function preview(session: StepBlur, key: unknown): Promise<Reply<{ image: string | null }>> {
  if (!okKey(key)) return UNKNOWN_STEP;
  const cover = await session.bake(key, 'as it was');
  if (!cover) return { ok: true, image: null };
  // JPEG has no transparency, so clear areas are laid on white first.
  const picture = (await loadSharp())(cover.picture).flatten({ background: '#fff' });
  return { ok: true, image: (await picture.jpeg({ quality: PREVIEW_QUALITY }).toBuffer()).toString('base64') };
}

export type StepBlurs = ReturnType<typeof createStepBlurs>;

/**
 * Registers the page's requests on creation. The handlers and the send gate share one `scopes`, so
 * both see the same live capture.
 */
export function createStepBlurs(deps: StepBlursDeps) {
  const { guardedHandle: handle } = deps;
  const scopes = createScopes(deps);
  const { gate, look } = createSendGate({ ...deps, live: scopes.live, open: scopes.openCapture });
  const liveCapture = () => scopes.live() ?? scopes.openCapture();

  // Checks the scope before `work` runs. What `work` returns is dropped: the page learns only that
  // it went through.
  function inScope(payload: unknown, work: (scope: BlurScope) => unknown) {
    const { scope } = fieldsOf(payload);
    if (!isOneOf(SCOPES, scope)) return UNKNOWN_SCOPE;
    return orFailure(() => {
      work(scope);
      return { ok: true };
    });
  }

  // Only 'sop' has something to report back, `restored`. Anything else goes through `inScope`,
  // which also turns away unknown scopes.
  function openScope(payload: unknown) {
    const { scope, sop } = fieldsOf(payload);
    if (scope !== 'sop') return inScope(payload, scopes.openCapture);
    return orFailure(() => ({ ok: true as const, restored: scopes.openSop(textOr(sop)) }));
  }

  // Never opens a session: without one the answer is NOT_OPEN. The answer of `work` is handed on
  // as it is, promises included.
  function inSession<Answer>(
    payload: unknown,
    work: (session: StepBlur, scope: BlurScope) => Answer,
  ): Answer | Failure {
    const { scope } = fieldsOf(payload);
    if (!isOneOf(SCOPES, scope)) return UNKNOWN_SCOPE;
    const session = scopes.session(scope);
    return session ? work(session, scope) : NOT_OPEN;
  }

  async function takePhotos(session: StepBlur, scope: BlurScope, payload: unknown): Promise<Reply<{ total: number }>> {
    const { photos, sop } = fieldsOf(payload);
    // For a capture the page's `photos` are ignored; the frames and their total come from the live
    // capture.
    if (scope === 'capture') return { ok: true, total: await liveCapture().takeFrames() };
    if (!Array.isArray(photos)) return failure('No photos.');
    scopes.followSop(textOr(sop));
    await session.setPhotos(photos.map((entry) => photoFrom(entry, deps.resolveFrameUrl)));
    return { ok: true, total: photos.length };
  }

  handle('step-blur-open', (_, payload) => openScope(payload));
  // Only a literal `true` counts as cancelled; a missing or odd value closes the scope as not
  // cancelled.
  handle('step-blur-close', (_, payload) =>
    inScope(payload, (scope) => scopes.close(scope, fieldsOf(payload).cancelled === true)),
  );
  handle('step-blur-photos', (_, payload) =>
    inSession(payload, (session, scope) => takePhotos(session, scope, payload)),
  );
  handle('step-blur-state', (_, payload) =>
    inSession(payload, (session, scope) => ({ ok: true as const, ...session.view(), baked: scopes.baked(scope) })),
  );
  handle('step-blur-op', (_, payload) => inSession(payload, (session) => applyOp(session, payload)));
  handle('step-blur-preview', (_, payload) => inSession(payload, (session) => preview(session, fieldsOf(payload).key)));
  handle('step-blur-bake', (_, payload) =>
    inSession(payload, (session, scope) =>
      scope === 'sop' ? bakeSop(session, deps, fieldsOf(payload).anyway === true) : bakeCapture(session, scopes),
    ),
  );
  handle('step-blur-gate', (_, payload) => look(fieldsOf(payload).reread === true));
  // The scope is fixed here, so the page's payload plays no part, and `liveCapture` opens a
  // capture if none is live.
  handle('step-blur-discard-lost', () => inScope({ scope: 'capture' }, () => liveCapture().acceptLoss()));

  return {
    gate,
    shutDown: scopes.shutDown,
    /** For an edit that the program's end cut off. */
    unwritten: deps.unwritten,
  };
}
