// The account as the page follows it: checking it, its terms, and the ways a sign-in ends. What stands behind the sign-in
// form is the last user's: `mayTakeOver` keeps it from the next one, as `belongTo` keeps their screenshots.

import { failure, type Reply } from '../../shared/reply.ts';
import type { AuthCheckResult } from '../../shared/requests/accounts.ts';
import { AGREEMENT_VERSION, TERMS_VERSION } from '../../shared/terms.ts';
import { shouldAutoAcceptTerms } from '../rules/gates.ts';
import { watchStore } from '../state/store.ts';
import type { App } from './app.ts';
import { mayAbandonUnbuiltWork } from './capture/ending.ts';
import { leavePlace } from './leave.ts';
import { couldLoseWork, forgetWork } from './open-work.ts';

const SESSION_ENDED = 'Your sign-in has ended. Sign in again to go on where you were.';
const SIGNING_OUT = { leave: 'Sign out', confirmLabel: 'Sign out', cancelLabel: 'Stay signed in' };
const OTHERS_STAY = 'Other devices may still be signed in. Sign in and try again.';

/** Shows the sign-in form. Checks and loads still under way belong to the old sign-in and are dropped. */
function showSignIn(app: App, notice: string | null, email = '') {
  app.latest('account');
  app.latest('start');
  app.stores.session.signedOut(notice, email);
}

/** The sign-in ended without the user's doing. What is open stays as it is behind the form. */
export function sessionEnded(app: App) {
  const { authState, user } = app.stores.session.get();
  if (authState !== 'unauthenticated') showSignIn(app, authState === 'loading' ? null : SESSION_ENDED, user?.email);
}

/** Answers whether the user may go on into the app. */
export function takeAuthCheck(app: App, check: AuthCheckResult): boolean {
  const { session } = app.stores;
  if (!check.authenticated) sessionEnded(app);
  else if (check.offline) session.signedIn(session.get().user ?? check.lastKnown);
  else if (!check.email_verified) session.awaitVerification(check.email);
  else session.signedIn(check);
  return session.get().authState === 'authenticated-verified';
}

/** A request that fails changes nothing. */
export async function refreshAuth(app: App) {
  if (app.stores.session.get().authState !== 'authenticated-verified') return;
  const isLatest = app.latest('account');
  const check = await app.bridge.authCheck().catch(() => null);
  if (check && isLatest()) takeAuthCheck(app, check);
}

/** Where the service has not yet said who it is, the address tells with which they have just signed in. */
function isLastUser({ stores }: App, check: Extract<AuthCheckResult, { authenticated: true }>): boolean {
  const { lastUser, user, signInEmail } = stores.session.get();
  const person = check.offline ? check.lastKnown : check;
  if (!lastUser || person) return !lastUser || person?.id === lastUser.id;
  return user !== null || signInEmail.trim().toLowerCase() === lastUser.email.toLowerCase();
}

/**
 * To be asked before `check` is taken in. What is open behind the sign-in form is the last user's: somebody else
 * neither sees it nor saves it in their own name. False when they leave it to its owner, and are signed out again.
 */
export async function mayTakeOver(app: App, check: AuthCheckResult): Promise<boolean> {
  const { lastUser } = app.stores.session.get();
  if (!lastUser || !check.authenticated || isLastUser(app, check)) return true;
  app.stores.dialogs.cancelQuestions();
  if (couldLoseWork(app)) {
    const answer = await app.ask({
      title: 'Somebody else’s work is still open here',
      description: `${lastUser.email} has changes that are not saved yet. Only they can save them, after signing in.`,
      confirmLabel: 'Lose their changes',
      cancelLabel: 'Leave it to them',
      danger: true,
    });
    if (answer !== 'confirm') {
      await app.bridge.authLogout().catch(() => {});
      showSignIn(app, `Sign in as ${lastUser.email} to go on with the work that is open.`, lastUser.email);
      return false;
    }
  }
  forgetWork(app);
  return true;
}

/** `end` answers with what the next sign-in form has to say. It runs once nothing unsaved is left. */
async function leaveAndSignOut(app: App, end: () => Promise<string | null>) {
  if (!(await leavePlace(app)) || !(await mayAbandonUnbuiltWork(app, SIGNING_OUT))) return;
  showSignIn(app, await end());
  forgetWork(app);
}

export async function signOut(app: App) {
  try {
    await leaveAndSignOut(app, () => app.bridge.authLogout().then(() => null));
  } catch {
    // The sign-in is still stored: the form would tell the user that it is safe to walk away.
    app.toast('Couldn’t sign you out. Try again.');
  }
}

/** This computer is signed out whatever the service says, so a failure is told on the sign-in form. */
export function signOutEverywhere(app: App): Promise<void> {
  return leaveAndSignOut(app, async () => {
    const reply = await app.bridge.authSignOutEverywhere().catch(() => failure(OTHERS_STAY));
    return reply.ok ? null : reply.error;
  });
}

export async function readAgreement(app: App) {
  const reply = await app.bridge.eulaGetAcceptance().catch(() => null);
  const acceptance = reply?.acceptance;
  app.stores.session.setAgreement(acceptance?.version === AGREEMENT_VERSION, acceptance?.termsVersion ?? null);
}

/** When it cannot be stored, it holds for this run and the next start asks again. */
export async function acceptAgreement(app: App) {
  await app.bridge.eulaAccept(AGREEMENT_VERSION, TERMS_VERSION).catch(() => null);
  app.stores.session.setAgreement(true, TERMS_VERSION);
}

export async function acceptTerms(app: App): Promise<Reply> {
  const reply = await app.bridge.termsAccept();
  if (reply.ok) {
    app.stores.session.termsRecorded();
    await refreshAuth(app);
  }
  return reply;
}

/** Tried once per sign-in; if the account still lacks the terms afterwards, the user is asked. */
async function acceptTermsUnasked(app: App) {
  const { session } = app.stores;
  session.setTermsAttempt('running');
  const reply = await acceptTerms(app).catch(() => null);
  if (!reply?.ok) console.warn('[terms] device-side acceptance could not be recorded on the account; showing the gate');
  if (session.get().termsAttempt === 'running') session.setTermsAttempt('over');
}

export function watchTerms(app: App) {
  const { session } = app.stores;
  const warnedOf = new Set([TERMS_VERSION]);
  session.subscribe(() => {
    if (session.get().termsAttempt === 'idle' && shouldAutoAcceptTerms(session.get())) void acceptTermsUnasked(app);
  });
  watchStore(
    session,
    ({ user }) => user?.current_terms_version,
    (version) => {
      if (!version || warnedOf.has(version)) return;
      warnedOf.add(version);
      console.warn(
        `[terms] version skew — this build bundles ${TERMS_VERSION}, the server reports ${version}. ` +
          'The summary shown may not describe the version being accepted.',
      );
    },
  );
}
