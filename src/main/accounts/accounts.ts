// The room that ties the program to the account service: it keeps the sign-in token, answers the pages' account
// requests, and tells the other rooms who is signed in and what they may do.

import fs from 'node:fs/promises';
import path from 'node:path';
import type { Vault } from '../../desktop/desktop.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { Account } from '../../shared/requests/accounts.ts';
import { outsideOrgPin } from '../gate/org-pin.ts';
import { within } from '../kit/within.ts';
import { registerBoardRequests } from './board-requests.ts';
import { activeOrgHeaders } from './managed-settings/managed-settings.ts';
import { createOrganisations, type OrganisationsDeps } from './organisations/organisations.ts';
import { PROOF_STATE_DIRNAME } from './proofs/proofs.ts';
import { readServiceAddress } from './service-address.ts';
import { createServiceClient } from './service-client.ts';
import { createArrivalsOwner } from './sign-in/arrivals-owner.ts';
import { createAuthStorage } from './sign-in/auth-storage.ts';
import { createSessionEnder } from './sign-in/end-session.ts';
import { createKnownAccount } from './sign-in/known-account.ts';
import { owesMemoryOnlyNotice } from './sign-in/memory-only-notice.ts';
import { registerSignInRequests } from './sign-in/sign-in-requests.ts';
import { vaultOfService } from './sign-in/token-envelope.ts';
import { createUpdateSignOut } from './sign-in/update-sign-out.ts';
import { registerLetterRequests, registerUpkeepRequests } from './sign-in/upkeep-requests.ts';
import { registerWaitingLetter } from './sign-in/waiting-letter.ts';

export const ARRIVAL_THUMBS_DIRNAME = 'arrival-thumbs';
const MAX_EMAIL_LENGTH = 254;
/** How long a check holds its answer back for rights that are on their way, so that no wrong screen flashes up. */
const RIGHTS_PATIENCE_MS = 3000;
/** How long it waits for somebody to unlock the key store. */
const UNLOCK_PATIENCE_MS = 60_000;

export interface AccountsDeps extends OrganisationsDeps {
  vault: Vault;
  fetch: typeof fetch;
  /** Told of every sign-in, of every check that keeps the token, and with null of every sign-out. */
  setAiToken(token: string | null): void;
  signOutOnUpdate: boolean;
  windowIsVisible(): boolean;
  clock?: Clock;
  env?: NodeJS.ProcessEnv;
}

export type Accounts = ReturnType<typeof createAccounts>;

/** The service of this run, and the tokens that were issued by it. */
function connect({ userDataDir, log, env, ...deps }: AccountsDeps, clock: Clock) {
  // Read once, so that all of a run's calls go to one service.
  const address = readServiceAddress(userDataDir, env);
  if (!address.ok) log(`[auth] ${address.error}`);
  /** Null when the configured address is refused. */
  const workerBase = (): string | null => (address.ok ? address.base : null);
  // With a refused address nobody can tell whose the stored tokens are; they stay as they are for a later run.
  const vault = address.ok
    ? vaultOfService(deps.vault, address.isOwn ? null : address.base)
    : { ...deps.vault, available: () => false };
  const authStorage = createAuthStorage({ vault, userDataDir, warn: log });
  const call = createServiceClient({ fetch: deps.fetch, base: workerBase, clock, log });
  // `npm start` names it, beside the service that it has started.
  const outboxDir = address.ok && address.isOwn ? (env ?? process.env).OSTREL_OUTBOX : undefined;
  return {
    workerBase,
    outboxDir,
    authStorage,
    call,
    ender: createSessionEnder({ call, slot: authStorage.oldToken, clock }),
  };
}

export function createAccounts(deps: AccountsDeps) {
  const { guardedHandle, send, userDataDir, log, clock = systemClock } = deps;
  const { workerBase, outboxDir, authStorage, call, ender } = connect(deps, clock);
  const { loadToken } = authStorage;
  const busyTests: (() => boolean)[] = [];
  const settingsListeners: (() => unknown)[] = [];
  const signOutListeners: (() => unknown)[] = [];
  const accountListeners: (() => unknown)[] = [];
  let rightsKnown: Promise<unknown> = Promise.resolve();

  const idle = () => !busyTests.some((isBusy) => isBusy());
  /** Work that fails must not keep a sign-out from the work after it. */
  const inBackground = (work: () => unknown) =>
    outsideOrgPin(() => Promise.try(work)).catch((error) => log(`[auth] a follow-up failed: ${errorMessage(error)}`));

  const { roles, picker, managedSettings, proofs, firstRun, ...forLibraries } = createOrganisations(deps, {
    call,
    clock,
    inBackground,
    getToken: authStorage.tokenAtHand,
    isWithheld: () => updateSignOut.pending(),
    accountEmail: () => knownAccount.get()?.email.slice(0, MAX_EMAIL_LENGTH) ?? null,
    mayPrompt: () => idle() && deps.windowIsVisible(),
    onManagedSettings: () => settingsListeners.forEach(inBackground),
  });

  function forgetPictures(): void {
    void inBackground(deps.clearPictures);
    void inBackground(() => fs.rm(path.join(userDataDir, ARRIVAL_THUMBS_DIRNAME), { recursive: true, force: true }));
  }
  const knownAccount = createKnownAccount(userDataDir, loadToken);
  const arrivalsOwner = createArrivalsOwner({ stateDir: userDataDir, onOtherUser: forgetPictures });

  /** Each receiver only starts its work. Whoever calls this has stored or cleared the token first. */
  function fanOut(token: string | null): void {
    void inBackground(() => deps.setAiToken(token));
    rightsKnown = Promise.all([
      inBackground(() => roles.noteToken(token)),
      inBackground(() => deps.identity().resetRegistration(roles.sessionKey())),
    ]);
    const others = [picker.noteToken, picker.list, () => managedSettings.noteToken(token)];
    const atSignOut = [
      forgetPictures,
      knownAccount.forget,
      arrivalsOwner.noteSignedOut,
      proofs.onSignedOut,
      ...signOutListeners,
    ];
    for (const receive of token ? others : [...others, ...atSignOut]) void inBackground(receive);
  }

  function onAccountChecked(token: string, account: Account): Promise<unknown> {
    knownAccount.note(account);
    arrivalsOwner.noteAuth(account);
    accountListeners.forEach(inBackground);
    const firstRunNoted = rightsKnown.then(
      () => token === loadToken() && inBackground(() => firstRun.noteAuth(account)),
    );
    return within(RIGHTS_PATIENCE_MS, firstRunNoted, clock);
  }

  /** Gives the test whether the person who is signed in now is signed in then, be it anew. */
  function rememberUser(): () => boolean {
    const [asked, userId] = [loadToken(), arrivalsOwner.userId()];
    return () => {
      const token = loadToken();
      if (token === null || token === asked) return token !== null;
      return knownAccount.get()?.user_id === userId;
    };
  }

  const updateSignOut = createUpdateSignOut({
    authStorage,
    ender,
    idle,
    log,
    clock,
    stateDir: path.join(userDataDir, PROOF_STATE_DIRNAME),
    enabled: deps.signOutOnUpdate,
    clear(again) {
      authStorage.clearToken();
      fanOut(null);
      if (again) send('auth-required', {});
    },
  });

  registerSignInRequests({
    guardedHandle,
    call,
    authStorage,
    updateSignOut,
    fanOut,
    onAccountChecked,
    keyStoreAnswer: (how) => within(UNLOCK_PATIENCE_MS, deps.vault.unlock(how), clock),
    onSignedIn: () => void inBackground(proofs.onSignedIn),
    lastKnown: knownAccount.get,
    activeOrgHeaders: () => activeOrgHeaders(picker.activeOrgId()),
    owesMemoryOnlyNotice: (kept) => owesMemoryOnlyNotice(userDataDir, kept),
  });
  registerLetterRequests(guardedHandle, call);
  registerWaitingLetter(guardedHandle, outboxDir);
  registerBoardRequests(guardedHandle, call, loadToken);
  registerUpkeepRequests({
    guardedHandle,
    call,
    loadToken,
    noteProfile(token, profile) {
      if (token !== loadToken()) return;
      knownAccount.noteProfile(profile);
      arrivalsOwner.noteAuth(profile);
    },
  });

  return {
    loadToken,
    tokenAtHand: authStorage.tokenAtHand,
    workerBase,
    roles,
    managedSettings,
    proofs,
    arrivalsOwner,
    ...forLibraries,
    orgPicker: picker,
    signOutPending: updateSignOut.pending,
    /** The signed-in person's name as the last account check gave it. */
    displayName: () => arrivalsOwner.name() || null,
    /** What the SOPs name as their author, too, for whoever has not set a name. */
    nameInAddress: () => knownAccount.get()?.email.split('@')[0] || null,
    /** While this holds, the user is neither signed out nor asked to sign in. */
    busyWhile: (isBusy: () => boolean): void => void busyTests.push(isBusy),
    /** What the organisations fix has changed. */
    onManagedSettings: (listener: () => unknown): void => void settingsListeners.push(listener),
    onSignedOut: (listener: () => unknown): void => void signOutListeners.push(listener),
    rememberUser,
    /** The service has said who is signed in. */
    onAccount: (listener: () => unknown): void => void accountListeners.push(listener),
    /** Once the program is ready. Nothing waits for the key store, which may have to be unlocked by hand. */
    start(): void {
      proofs.start();
      void inBackground(async () => {
        await deps.vault.unlock();
        if (authStorage.warmEncryptionKey()) log('[auth] secure-storage key warmed');
        loadToken();
        void ender.endLeftOver();
        log(`[update] sign-out: ${await updateSignOut.run()}`);
      });
    },
  };
}
