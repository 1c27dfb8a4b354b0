// Whoever was signed in before folder proofs existed is signed out once, at the service and here. If they sign in anew
// first, the new session stays and only the old one is ended, also across restarts.

import path from 'node:path';
import type { Clock } from '../../../shared/clock.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { createStateFile } from '../../kit/state-file.ts';
import type { AuthStorage } from './auth-storage.ts';
import type { SessionEnder } from './end-session.ts';

/** "replaced": a newer session is stored, and the old token's is still to be ended. */
type Stage = 'pending' | 'replaced' | 'done';

export interface UpdateSignOutDeps {
  stateDir: string;
  enabled: boolean;
  authStorage: Pick<AuthStorage, 'loadToken' | 'hasStored' | 'oldToken'>;
  /** It also empties the old slot, but only of the token that it has ended. */
  ender: SessionEnder;
  /** Signs this computer out. `again`: the page is past its first check, and has to be told. */
  clear(again: boolean): void;
  idle(): boolean;
  log: LogLine;
  clock: Clock;
}

function readStage(stored: unknown): Stage {
  const { v, done, replaced } = fieldsOf(stored);
  if (v === 1 && done === true) return 'done';
  return v === 1 && replaced === true ? 'replaced' : 'pending';
}

export type UpdateSignOut = ReturnType<typeof createUpdateSignOut>;

export function createUpdateSignOut(deps: UpdateSignOutDeps) {
  const { authStorage, ender, clock } = deps;
  const { oldToken: slot } = authStorage;
  const log: LogLine = (line) => deps.log(`[update] ${line}`);
  const file = createStateFile(path.join(deps.stateDir, 'update-sign-out.json'), {
    read: readStage,
    write: (stage) => ({
      v: 1,
      done: stage === 'done',
      ...(stage === 'replaced' && { replaced: true }),
      at: new Date(clock.now()).toISOString(),
    }),
  });
  const stage = (): Stage => (deps.enabled ? file.get() : 'done');
  let old: string | null = null;
  let tried = false;
  let running: Promise<'done' | 'kept'> | null = null;

  async function become(next: Stage): Promise<void> {
    if (next === 'done') old = null;
    if (stage() !== next && !(await file.set(next))) log('sign-out could not be recorded');
  }

  function setReplaced(token: string): void {
    if (old === null) slot.save(token);
    old ??= token;
    void become('replaced');
  }

  async function endOld({ once }: { once: boolean }): Promise<boolean> {
    old ??= slot.load();
    const token = old;
    const ended = token === null ? !slot.has() : await ender.end(token, { once });
    if (ended && old === token) await become('done');
    return ended;
  }

  async function signOutStored(again: boolean): Promise<boolean> {
    if (again && !deps.idle()) return false;
    const token = authStorage.loadToken();
    if (token === null && authStorage.hasStored()) return false;
    if (token !== null) {
      if (!(await ender.end(token, { once: again }))) {
        log('the server could not be reached; the sign-in is kept until it can');
        return false;
      }
      if (authStorage.loadToken() === token) deps.clear(again);
      log('signed out once, for the update');
    }
    await become('done');
    return true;
  }

  async function attempt(): Promise<'done' | 'kept'> {
    if (stage() === 'done') return 'done';
    const again = tried;
    tried = true;
    return (await (stage() === 'replaced' ? endOld({ once: true }) : signOutStored(again))) ? 'done' : 'kept';
  }

  return {
    /** The stored token is about to be signed out. */
    pending: () => stage() === 'pending',
    run(): Promise<'done' | 'kept'> {
      running ??= attempt().finally(() => {
        running = null;
      });
      return running;
    },
    /** Ends any token's session; with the one that is waited for, that settles the matter. */
    endSession(token: string): Promise<boolean> {
      if (stage() === 'done' || (stage() === 'replaced' && token !== old)) return ender.endSession(token);
      setReplaced(token);
      return endOld({ once: false });
    },
    noteReplacing(token: string): void {
      if (stage() === 'pending') setReplaced(token);
    },
    noteNewSession(): void {
      if (stage() !== 'done') void become(old === null && !slot.has() ? 'done' : 'replaced');
    },
  };
}
