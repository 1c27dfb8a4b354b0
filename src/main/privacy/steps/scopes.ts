// At most one blur session for the capture and one for the open SOP. They share one text reader, and each has a folder of
// clear copies that lives no longer than it does.

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import type { Clock } from '../../../shared/clock.ts';
import type { BlurScope } from '../../../shared/requests/step-blur.ts';
import type { SessionStore } from '../../capture/session/session-store.ts';
import type { LogLine } from '../../kit/log-file.ts';
import type { Pictures } from '../../pictures/frame-cache.ts';
import { sniffImageType } from '../../pictures/picture-type.ts';
import { NOT_ACCEPTED, pictureError } from '../../pictures/pixels.ts';
import type { TextReader } from '../../text-reading/reader.ts';
import { createStepBlur, type StepBlur, type StepBlurDeps } from '../session/session.ts';
import { type CaptureCovers, openCaptureCovers, sidOf } from './capture-covers.ts';
import type { UnwrittenBlurs } from './unwritten.ts';

const MAX_PIXELS = 120_000_000;
const RETRY_MS = Object.freeze([400, 1200, 3000]);

export interface ScopesDeps {
  store: Pick<SessionStore, 'read' | 'write' | 'onChange'>;
  makeReader(): Pick<TextReader, 'read' | 'close'>;
  pictures: Pick<Pictures, 'sanitizeImage'>;
  /** This run's alone. */
  scratchRoot: string;
  unwritten: UnwrittenBlurs;
  clock: Clock;
  log: LogLine;
}

/** What a scope alone knows of its session. */
type OwnDeps = Pick<StepBlurDeps, 'restore' | 'turned' | 'onChange'>;

interface Opened {
  session: StepBlur;
  scratchDir: string;
}

export type Scopes = ReturnType<typeof createScopes>;

export function createScopes({ store, makeReader, pictures, scratchRoot, unwritten, clock, log }: ScopesDeps) {
  const open = new Map<BlurScope, Opened>();
  let covers: CaptureCovers | undefined;
  let reader: ReturnType<typeof makeReader> | undefined;
  /** The SOP whose pictures the session holds. */
  let edited = '';
  /** What waited for that SOP when its edit began. */
  let leftBefore: unknown = null;
  let isShutDown = false;

  function sweep(): void {
    try {
      rmSync(scratchRoot, { recursive: true, force: true });
    } catch {
      // A file is in use: the next start finds it.
    }
  }

  async function readPhoto(file: string) {
    if (isShutDown) return undefined;
    reader ??= makeReader();
    return (await reader.read([file]))[0];
  }

  /** Screenshots are our own; an SOP's pictures come from outside. */
  async function normalise(scope: BlurScope, bytes: Uint8Array): Promise<Uint8Array> {
    const type = sniffImageType(bytes);
    if (!type) throw pictureError(NOT_ACCEPTED);
    return scope === 'capture' && type === 'png' ? bytes : pictures.sanitizeImage(bytes, { maxPixels: MAX_PIXELS });
  }

  function openSession(scope: BlurScope, own: OwnDeps): StepBlur {
    mkdirSync(scratchRoot, { recursive: true, mode: 0o700 });
    const scratchDir = mkdtempSync(path.join(scratchRoot, 'ostrel-blur-'));
    const shared = { scratchDir, readPhoto, clock, log, retryMs: RETRY_MS };
    const session = createStepBlur({ ...own, ...shared, normalise: (bytes) => normalise(scope, bytes) });
    open.set(scope, { session, scratchDir });
    return session;
  }

  /** False when it is not open. */
  function endSession(scope: BlurScope): boolean {
    const ending = open.get(scope);
    if (!ending) return false;
    open.delete(scope);
    ending.session.close();
    rm(ending.scratchDir, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
    return true;
  }

  async function close(scope: BlurScope, isCancelled = false): Promise<void> {
    if (!endSession(scope)) return;
    if (scope === 'sop') return unwritten.keep(edited, isCancelled ? leftBefore : null);
    covers?.stop();
    covers = undefined;
  }

  function openCapture(): CaptureCovers {
    void close('capture');
    covers = openCaptureCovers({ store, clock, log, openSession: (own) => openSession('capture', own) });
    return covers;
  }

  /** Gives how many blurs it begins with. A page that left another SOP open has crashed: that one's blurs stay kept. */
  function openSop(sop: string): number {
    endSession('sop');
    edited = sop;
    leftBefore = unwritten.find((other) => other === sop);
    const keep = () => void unwritten.keepOf(edited, session);
    const session = openSession('sop', { ...unwritten.of(sop), onChange: (what) => what !== 'read' && keep() });
    keep();
    return session.count();
  }

  /** A save has gone into a copy, and the edit with it. The SOP itself is as it was. */
  function followSop(sop: string): void {
    const session = open.get('sop')?.session;
    if (!session || !sop || sop === edited) return;
    void unwritten.keep(edited, leftBefore);
    [edited, leftBefore] = [sop, null];
    void unwritten.keepOf(edited, session);
  }

  /** A window that was forced shut has not closed it. What was typed in it is rescued, so what it hid stays kept. */
  function leaveSop(): Promise<void> {
    const session = open.get('sop')?.session;
    const kept = session ? unwritten.keepOf(edited, session) : unwritten.keep(edited, null);
    endSession('sop');
    return kept;
  }

  const live = () => (covers?.sid === sidOf(store.read()) ? covers : undefined);

  sweep();
  // The copies of a capture that was built or discarded go with it, also when no page is there to say so.
  store.onChange(() => covers?.session.opened() && !live() && void close('capture'));

  return {
    openCapture,
    openSop,
    followSop,
    close,
    live,
    session: (scope: BlurScope) => open.get(scope)?.session,
    baked: (scope: BlurScope) => (scope === 'capture' && covers?.baked()) || 0,
    async shutDown(): Promise<void> {
      isShutDown = true;
      const closed = Promise.all([close('capture'), leaveSop()]);
      reader?.close();
      sweep();
      await closed;
    },
  };
}
