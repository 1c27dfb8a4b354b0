// Every route, and who may call it. A route never tests that itself.

import { answerMessages } from './ai/messages.ts';
import { type Answer, type Call, done, type Records, type UserCall, type VisitorCall } from './call.ts';
import { acceptTerms, changePassword, describeAccount, updateProfile } from './routes/account.ts';
import { agreementPage } from './routes/agreement-page.ts';
import { listRequests, postRequest, requestsPage, voteOnRequest } from './routes/board.ts';
import { requestPasswordReset, resendVerification, resetPassword, verifyEmail } from './routes/letters.ts';
import {
  describeLibrary,
  describeRemoval,
  listLibraries,
  registerLibrary,
  removeLibrary,
  unlinkLibrary,
} from './routes/libraries.ts';
import { onlyFor } from './routes/library-callers.ts';
import { orgPage } from './routes/org-page.ts';
import { acceptInvite, declineInvite, leaveOrg, listInvites, listManagedSettings, listOrgs } from './routes/orgs.ts';
import { checkProof, proveLink, resetProof, rotateProof, setProofs } from './routes/proofs.ts';
import { logIn, logOut, signOutEverywhere, signOutOthers, signUp } from './routes/sign-in.ts';

/**
 * A handler may answer at once or with a promise, so whoever calls it has to await the result.
 */
type Answering<Given> = (records: Records, call: Given) => Answer | Promise<Answer>;

/**
 * `who` decides which call the handler receives, so under strict function types a handler that
 * needs more than its `who` provides does not compile. 'signed-in' and 'verified' share
 * `UserCall`, so the compiler cannot tell when one is written for the other. `maxBodyBytes` is set
 * only where a route needs a limit of its own, as `POST /v1/messages` does with 32 · 2^20 =
 * 33,554,432 bytes.
 */
export type Route = { maxBodyBytes?: number } & (
  | { who: 'anybody'; answer: Answering<Call> }
  | { who: 'visitor'; answer: Answering<VisitorCall> }
  | { who: 'signed-in' | 'verified'; answer: Answering<UserCall> }
);

/**
 * The keys are looked up as text, so each must be the method, one space and the path, with `{id}`
 * spelled just so and as the second segment. The order of the entries does not matter. Where
 * `onlyFor` wraps a handler, its first argument names who may use that library, on top of what
 * `who` asks.
 */
export const ROUTES: Readonly<Record<string, Route>> = Object.freeze({
  'GET /health': { who: 'anybody', answer: () => done({ service: 'ostrel-service' }) },

  'POST /auth/signup': { who: 'anybody', answer: signUp },
  'POST /auth/login': { who: 'anybody', answer: logIn },
  'POST /auth/verify-email': { who: 'anybody', answer: verifyEmail },
  'POST /auth/resend-verification': { who: 'anybody', answer: resendVerification },
  'POST /auth/request-password-reset': { who: 'anybody', answer: requestPasswordReset },
  'POST /auth/reset-password': { who: 'anybody', answer: resetPassword },

  'GET /auth/check': { who: 'signed-in', answer: describeAccount },
  'POST /auth/change-password': { who: 'signed-in', answer: changePassword },
  'PATCH /auth/update-profile': { who: 'signed-in', answer: updateProfile },
  'POST /terms/accept': { who: 'signed-in', answer: acceptTerms },
  'POST /auth/logout': { who: 'signed-in', answer: logOut },
  'POST /auth/sign-out-others': { who: 'signed-in', answer: signOutOthers },
  'POST /auth/sign-out-everywhere': { who: 'signed-in', answer: signOutEverywhere },

  'GET /org': { who: 'anybody', answer: orgPage },
  'GET /orgs': { who: 'signed-in', answer: listOrgs },
  'POST /orgs/{id}/leave': { who: 'verified', answer: leaveOrg },
  'GET /managed-settings/mine': { who: 'verified', answer: listManagedSettings },
  'GET /invites/mine': { who: 'signed-in', answer: listInvites },
  'POST /invites/{id}/accept': { who: 'verified', answer: acceptInvite },
  'POST /invites/{id}/decline': { who: 'verified', answer: declineInvite },

  'GET /libraries': { who: 'verified', answer: listLibraries },
  'POST /libraries/register': { who: 'verified', answer: registerLibrary },
  'POST /libraries/proofs': { who: 'verified', answer: setProofs },
  'POST /libraries/{id}/unlink': { who: 'verified', answer: unlinkLibrary },
  'GET /libraries/{id}': { who: 'verified', answer: onlyFor('whoever sees it', describeLibrary) },
  'GET /libraries/{id}/remove': { who: 'verified', answer: onlyFor('its personal owner', describeRemoval) },
  'POST /libraries/{id}/remove': { who: 'verified', answer: onlyFor('its personal owner', removeLibrary) },
  'POST /libraries/{id}/proof/check': { who: 'verified', answer: onlyFor('whoever sees it', checkProof) },
  'POST /libraries/{id}/proof/prove': { who: 'verified', answer: onlyFor('a linker', proveLink) },
  'POST /libraries/{id}/proof/rotate': { who: 'verified', answer: onlyFor('its owner or an admin', rotateProof) },
  'POST /libraries/{id}/proof/reset': { who: 'verified', answer: onlyFor('its owner or an admin', resetProof) },

  'GET /eula': { who: 'anybody', answer: agreementPage },
  'GET /requests': { who: 'anybody', answer: requestsPage },
  'GET /requests/public': { who: 'visitor', answer: listRequests },
  'POST /requests': { who: 'verified', answer: postRequest },
  'POST /requests/{id}/vote': { who: 'verified', answer: voteOnRequest },

  'POST /v1/messages': { who: 'verified', maxBodyBytes: 32 * 2 ** 20, answer: answerMessages },
});

export interface FoundRoute {
  /** As in the table, so that a log never holds an id. */
  name: string;
  route: Route;
  /**
   * The segment as it stood in the path, neither decoded nor checked here; empty when the exact
   * path matched.
   */
  id: string;
}

/** An exact path wins over one with `{id}`, which stands for the second of its segments. */
export function findRoute(method: string, path: string): FoundRoute | null {
  // The leading slash yields an empty first piece: '/orgs/42/leave' becomes '', 'orgs', '42',
  // 'leave', so the second segment sits at index 2.
  const segments = path.split('/');
  // Empty for '/orgs' and for '/orgs/' alike; then only the exact name is tried.
  const id = segments[2] ?? '';
  const exact = { name: `${method} ${path}`, id: '' };
  // 'POST' with '/orgs/42/leave' asks first for 'POST /orgs/42/leave', then for 'POST
  // /orgs/{id}/leave' with id '42'. The test for an id also guards `with`, which throws a
  // RangeError when the path has no index 2. A word can end up as the id: 'GET
  // /libraries/register' has no exact entry, so it finds 'GET /libraries/{id}' with id 'register'.
  for (const asked of id ? [exact, { name: `${method} ${segments.with(2, '{id}').join('/')}`, id }] : [exact]) {
    // A name contains a space, so it cannot hit an inherited member such as `constructor`.
    const route = ROUTES[asked.name];
    if (route) return { ...asked, route };
  }
  // An unknown path and a known path under another method give the same null.
  return null;
}
