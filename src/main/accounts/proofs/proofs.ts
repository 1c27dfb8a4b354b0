// Only a library's real folder can speak for it. This keeps the folder proofs of the user's libraries in step with
// the service: every quarter of an hour, after a sign-in, and whenever a library is opened.

import type { Clock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, integerOrNull, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import { libraryIdOf } from '../../../shared/service-ids.ts';
import type { GuardedHandle, SendEvent } from '../../gate/handle.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { syncedFolder } from '../../storage/cloud/synced-folder.ts';
import { createAddSettle } from '../../storage/identity/add-settle.ts';
import { listKnownRoots } from '../../storage/identity/known-roots.ts';
import { MINT_SETTLE_MS } from '../../storage/identity/library-identity.ts';
import { sameFolder } from '../../storage/same-folder.ts';
import type { AskAsUser } from '../ask-as-user.ts';
import { foldRuns } from '../folded-runs.ts';
import { OFFLINE } from '../refusals.ts';
import type { RolesSession } from '../roles/roles-session.ts';
import type { SessionKey } from '../session-key.ts';
import { createAdding } from './adding.ts';
import { createFolderCheck } from './folder-check.ts';
import { createProofClient } from './proof-client.ts';
import { createProofLocations } from './proof-locations.ts';
import { createProofMarks } from './proof-marks.ts';
import { createProofMemory } from './proof-memory.ts';
import { createPublishing } from './publishing.ts';
import { type ProofSurroundings, watchSignIn } from './surroundings.ts';

export const PROOF_STATE_DIRNAME = 'library-proof';
const RUN_EVERY_MS = 15 * 60_000;
/**
 * A longer password is cut to this length before it is sent, not refused.
 */
const MAX_PASSWORD_SENT = 1024;

/**
 * The reset handler looks up its message by whatever status `check.reset` returns other than
 * 'reset', so a new status there needs a sentence here.
 */
const RESET_ERRORS = Object.freeze({
  'wrong-password': 'That password isn’t right.',
  locked: 'Too many incorrect passwords. Try again in 15 minutes.',
  'signed-out': 'Sign in again first.',
  'not-allowed': 'Only the library’s owner or an admin can do this.',
  'not-set': 'There’s nothing to reset for this library.',
  'no-folder':
    'Ostrel couldn’t use this folder right now. Check that it’s fully downloaded and that you can save to it, then try again.',
  changed: 'The account or the open library changed, so nothing was reset. Try again.',
  offline: OFFLINE,
});

export interface ProofsDeps extends Pick<ProofSurroundings, 'activeRoot' | 'activeId' | 'asWrite'> {
  stateDir: string;
  identityDir: string;
  guardedHandle: GuardedHandle;
  send: SendEvent;
  ask: AskAsUser;
  sessionKey: SessionKey;
  roles: Pick<RolesSession, 'libraries' | 'refresh'>;
  mayPrompt(): boolean;
  log: LogLine;
  clock: Clock;
}

/** An id that this computer has just made in a synced folder may still lose to another computer's. */
async function mayMint({ identityDir, clock }: ProofsDeps, root: string): Promise<boolean> {
  // Outside a synced folder no other computer can be making a rival id, so the known roots aren't
  // read at all.
  if (!syncedFolder(root).synced) return true;
  for (const known of await listKnownRoots(identityDir)) {
    // A mint time that can't be parsed gives NaN, and NaN is less than nothing, so such a root
    // counts as settled and doesn't hold up a new secret.
    const isFresh = clock.now() - Date.parse(known.lastMintAt ?? '') < MINT_SETTLE_MS;
    if (isFresh && (await sameFolder(known.root, root))) return false;
  }
  return true;
}

function surroundingsOf(deps: ProofsDeps): ProofSurroundings {
  const log: LogLine = (line) => deps.log(`[proof] ${line}`);
  // The order matters: `log` comes after the spread so that the prefixed version replaces the
  // plain one. `libraries` is handed over as a bare function, so it is called without `roles` as
  // its `this`.
  return {
    ...deps,
    log,
    client: createProofClient(deps.ask),
    locations: createProofLocations({ ...deps, log }),
    memory: createProofMemory(deps),
    marks: createProofMarks(deps.stateDir),
    libraries: deps.roles.libraries,
    refreshLibraries: async () => (await deps.roles.refresh()) === 'ok',
    mayMint: (root) => mayMint(deps, root),
  };
}

export type LibraryProofs = ReturnType<typeof createLibraryProofs>;

export function createLibraryProofs(deps: ProofsDeps) {
  const { guardedHandle, send, clock, mayPrompt } = deps;
  const around = surroundingsOf(deps);
  const { log, locations } = around;
  // `replaceOwed` is kept for the rounds below; whatever else adding offers goes straight out to
  // the callers of this object.
  const { replaceOwed, ...forAdds } = createAdding(around);
  const publishing = createPublishing(around, { mayPrompt, promptSignIn: () => send('auth-required', {}) });
  const check = createFolderCheck(around, (view) => send('library-proof-changed', view));
  // Set by a sign-in and used up by the next round, which tells `setAll` that a refusal came
  // straight after signing in.
  let hasSignedIn = false;

  // A failure ends here as a log line, so one failing step doesn't stop the next, and promises
  // that nobody awaits can't reject.
  const logged = (step: Promise<unknown>) => step.catch((error) => log(errorMessage(error)));

  const { run } = foldRuns(async () => {
    // Read and cleared before the first await. Cleared at the end instead, it would wipe out the
    // mark of a sign-in that arrived during this round.
    const afterSignIn = hasSignedIn;
    hasSignedIn = false;
    const isSameUser = watchSignIn(around);
    if (around.sessionKey() && (await around.refreshLibraries())) {
      // These are functions, not promises, so each starts only when the one before has ended and
      // the same user is still signed in. `setAll` may refresh the list of libraries, which
      // `proveLinks` then reads.
      const steps = [replaceOwed, () => publishing.setAll(afterSignIn, isSameUser), publishing.proveLinks];
      for (const step of steps) if (isSameUser()) await logged(step());
    }
    // Outside the condition, so the open folder is looked at even when nobody is signed in or the
    // list couldn't be fetched.
    await logged(check.look());
  }, around.sessionKey);

  function runEveryNowAndThen(): void {
    clock.after(RUN_EVERY_MS, () => {
      // The next timer is set before the round starts, so a slow or failing round can't break the
      // chain.
      runEveryNowAndThen();
      void run();
    });
  }

  function onSignedOut(): void {
    publishing.dropPrompt();
    check.showNothing();
  }

  guardedHandle('library-proof-get', check.view);
  guardedHandle('library-proof-choose', async (_, payload) => {
    const { libraryId, key } = fieldsOf(payload);
    if (!(await check.choose(libraryIdOf(libraryId), integerOrNull(key)))) {
      return failure('That folder can’t be used. Try again.');
    }
    // The answer waits for this, so the caller hears "ok" only once the run has ended.
    await run();
    return { ok: true };
  });
  guardedHandle('library-proof-reset', async (_, payload) => {
    const { libraryId, password } = fieldsOf(payload);
    const status = await check.reset(libraryIdOf(libraryId), textOr(password).slice(0, MAX_PASSWORD_SENT));
    // The status goes along with the sentence, so the caller can tell the cases apart without
    // reading the text.
    return status === 'reset' ? { ok: true } : { ...failure(RESET_ERRORS[status]), status };
  });

  return {
    ...forAdds,
    ...createAddSettle({ stateDir: deps.identityDir }),
    onSignedOut,
    carry: (from: string, to: string) => logged(locations.carry(from, to)),
    // Any root other than the open one resolves at once without a round.
    afterIdentity: (root: string) => (root === deps.activeRoot() ? run() : Promise.resolve()),
    onSignedIn(): Promise<void> {
      // One user may follow another with no sign-out between, so the earlier prompt and view are
      // cleared first. The flag must be set before `run`, since a round reads it as it begins.
      onSignedOut();
      hasSignedIn = true;
      return run();
    },
    /** Before the library is opened, so that what this computer knew until now is told from what it sees next. */
    start(): void {
      // Not awaited, so opening the library isn't held up. No round starts here either: the first
      // one from the timer comes 15 minutes later.
      void logged(
        locations.snapshot().then((count) => log(`${count} library location(s) recorded before folder proof`)),
      );
      runEveryNowAndThen();
    },
  };
}
