// A new account's first, empty library folder becomes its personal library without a question, once for each account
// on this computer. Whatever is not known yet only makes it wait for the next account check or change of identity.

import path from 'node:path';
import type { LibraryEntry, RegistrationState } from '../../../shared/capabilities.ts';
import { fieldsOf, isOneOf } from '../../../shared/plain.ts';
import type { Account } from '../../../shared/requests/accounts.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { foldRuns } from '../folded-runs.ts';
import type { Adder } from './add-current.ts';
import type { Standing } from './standing.ts';

const USER_ID_RE = /^[\w-]{1,64}$/;
const ALREADY_A_LIBRARY = ['registered', 'already', 'linked', 'member-of-owner', 'elsewhere'];
const FINAL_ADD_STATUSES = [...ALREADY_A_LIBRARY, 'barred', 'not-allowed', 'holds-sops', 'not-made-here'];

type AccountFacts = Pick<Account, 'user_id' | 'signup_origin' | 'first_run_pending'>;

export interface FirstRunFacts {
  account: AccountFacts;
  /** Null unless they were fetched just now. */
  libraries: readonly LibraryEntry[] | null;
  /** Of the open library; null while it has no id, or the service has not answered. */
  registration: RegistrationState | null;
}

export type FirstRunDecision = { action: 'wait' | 'create' } | { action: 'done'; outcome: string };

const WAIT: FirstRunDecision = Object.freeze({ action: 'wait' });
const done = (outcome: string): FirstRunDecision => ({ action: 'done', outcome });

export function decide({ account, libraries, registration }: FirstRunFacts): FirstRunDecision {
  if (account.signup_origin === 'invite') return done('invite-account');
  if (account.signup_origin !== 'self') return WAIT;
  if (account.first_run_pending === false) return done('not-a-new-account');
  if (!account.first_run_pending || !libraries) return WAIT;
  if (libraries.some(({ org }) => org.id === account.user_id)) return done('has-personal-library');
  if (isOneOf(ALREADY_A_LIBRARY, registration)) return done('open-folder-is-a-library');
  return registration === 'unregistered' ? { action: 'create' } : WAIT;
}

function readOutcomes(stored: unknown): Map<string, unknown> {
  const { v, done: outcomes } = fieldsOf(stored);
  const entries = Object.entries(fieldsOf(v === 1 && outcomes));
  return new Map(entries.filter(([userId, outcome]) => USER_ID_RE.test(userId) && typeof outcome === 'string'));
}

export interface FirstRunDeps {
  stateDir: string;
  standing: Pick<Standing, 'roles' | 'identity' | 'currentId'>;
  addFirstRun: Adder['addFirstRun'];
  log: LogLine;
}

export function createFirstRunLibrary({ stateDir, standing, addFirstRun, log }: FirstRunDeps) {
  const { roles, identity, currentId } = standing;
  const outcomes = createStateFile(path.join(stateDir, 'first-run-library.json'), {
    read: readOutcomes,
    write: (byUser) => ({ v: 1, done: Object.fromEntries(byUser) }),
  });
  let checked: { account: AccountFacts; sessionKey: string | null } | null = null;
  /** The user and the library whose folder could not be judged. */
  let unsure: string | null = null;

  const record = (userId: string, outcome: string) => outcomes.set(new Map(outcomes.get()).set(userId, outcome));

  /** In a synced folder the service is not asked about a fresh id for a while; nobody else can have registered it. */
  function registration(): RegistrationState | null {
    const view = identity().current();
    return view.registration ?? (view.id && identity().isRegistrationHeld() ? 'unregistered' : null);
  }

  async function create(userId: string): Promise<void> {
    const folder = `${userId}|${currentId()}`;
    const { ok, status } = await addFirstRun(userId);
    if (status === 'folder-unsure') unsure = folder;
    if (ok) log(`[first-run] created the personal library (${status})`);
    if (ok || isOneOf(FINAL_ADD_STATUSES, status)) await record(userId, ok ? 'created' : `not-created:${status}`);
  }

  const { run } = foldRuns(async () => {
    if (!checked) return;
    const { account, sessionKey } = checked;
    const { user_id: userId } = account;
    const isSameUser = () => sessionKey === roles.sessionKey();
    if (!isSameUser() || outcomes.get().has(userId) || unsure === `${userId}|${currentId()}`) return;

    const isCandidate = account.signup_origin === 'self' && account.first_run_pending;
    const libraries = isCandidate && (await roles.refresh()) === 'ok' ? roles.libraries() : null;
    if (!isSameUser()) return;
    const decision = decide({ account, libraries, registration: registration() });
    if (decision.action === 'done') await record(userId, decision.outcome);
    if (decision.action === 'create') await create(userId);
  }, roles.sessionKey);

  return {
    poke: run,
    noteAuth(account: AccountFacts): Promise<void> {
      checked = USER_ID_RE.test(account.user_id) ? { account, sessionKey: roles.sessionKey() } : null;
      return run();
    },
  };
}
