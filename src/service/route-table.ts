// Every route, and who may call it. A route never tests that itself.

import { type Answer, type Call, done, type Records, refusal, type UserCall } from './call.ts';
import { acceptTerms, changePassword, describeAccount, updateProfile } from './routes/account.ts';
import { requestPasswordReset, resendVerification, resetPassword, verifyEmail } from './routes/letters.ts';
import { logIn, logOut, signOutEverywhere, signOutOthers, signUp } from './routes/sign-in.ts';

type Answering<Given> = (records: Records, call: Given) => Answer | Promise<Answer>;

export type Route = { maxBodyBytes?: number } & (
  | { who: 'anybody'; answer: Answering<Call> }
  | { who: 'signed-in' | 'verified'; answer: Answering<UserCall> }
);

const NO_MODEL = refusal(501, 'This Ostrel service has no AI model to ask yet.');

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

  'POST /v1/messages': { who: 'verified', maxBodyBytes: 32 * 2 ** 20, answer: () => NO_MODEL },
});

export interface FoundRoute {
  /** As in the table, so that a log never holds an id. */
  name: string;
  route: Route;
  id: string;
}

/** An exact path wins over one with `{id}`, which stands for the second of its segments. */
export function findRoute(method: string, path: string): FoundRoute | null {
  const segments = path.split('/');
  const id = segments[2] ?? '';
  const exact = { name: `${method} ${path}`, id: '' };
  for (const asked of id ? [exact, { name: `${method} ${segments.with(2, '{id}').join('/')}`, id }] : [exact]) {
    const route = ROUTES[asked.name];
    if (route) return { ...asked, route };
  }
  return null;
}
