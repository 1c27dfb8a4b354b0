// Where an allowed write goes: straight into the library, into a proposal, into review, or nowhere
// while it is not known how the library is shared.

import type { Action, LibraryEntry, RegistrationState } from '../../shared/capabilities.ts';
import type { DraftBinding } from './write-marks.ts';

/** "two-lane" sends changes to a shared library through review; "current" never does. */
export type WritePolicy = 'current' | 'two-lane';
export type Lane = 'personal' | 'shared' | 'unknown';
export type Route = 'direct' | 'proposal' | 'review' | 'lane-unknown';

/** Review of every change is for trying out only: there is no setting for it. */
export const writePolicyOf = (env: NodeJS.ProcessEnv): WritePolicy =>
  env.OSTREL_DEV === '1' && env.OSTREL_WRITE_POLICY === 'two-lane' ? 'two-lane' : 'current';

export interface LaneFacts {
  entry: LibraryEntry | null;
  registration: RegistrationState | null;
  /** The id of the user's personal organisation. */
  userId: string | null;
}

export function libraryLane({ entry, registration, userId }: LaneFacts): Lane {
  if (entry) return userId && entry.org.id === userId && !entry.linked ? 'personal' : 'shared';
  return registration === 'member-of-owner' || registration === 'elsewhere' ? 'shared' : 'unknown';
}

export interface RouteFacts {
  policy: WritePolicy;
  lane: Lane;
  action: Action;
  /** The write changes the content of an existing SOP. */
  edit: boolean;
  /** A new version by somebody who may not publish. */
  proposal: boolean;
  binding: DraftBinding | null;
}

export function writeRoute({ policy, lane, action, edit, proposal, binding }: RouteFacts): Route {
  if (policy === 'current' || lane === 'personal') return proposal ? 'proposal' : 'direct';
  if (action === 'read') return 'direct';
  if (lane === 'unknown') return 'lane-unknown';
  return edit && binding?.state !== 'draft' && !binding?.held ? 'review' : 'direct';
}
