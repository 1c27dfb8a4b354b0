// What a role may do in Review. Only the role grants anything: no file in the area does.

import type { CapabilitiesView } from '../../shared/capabilities.ts';
import { isOneOf } from '../../shared/plain.ts';
import type { ReviewScope } from '../../shared/requests/review.ts';

const MANAGED_EDITORS = ['owner', 'admin', 'editor'];
const SHARED_REASONS = ['open-library', 'linked-personal-library'];

/**
 * Frozen because callers receive these very objects, not copies.
 */
const NONE: ReviewScope = Object.freeze({ see: 'none', land: false, send: false, shared: false, managed: false });
const EDITOR: ReviewScope = Object.freeze({ see: 'all', land: true, send: false, shared: true, managed: true });
const CONTRIBUTOR: ReviewScope = Object.freeze({ see: 'own', land: false, send: true, shared: true, managed: true });
const AMONG_EQUALS: ReviewScope = Object.freeze({ ...EDITOR, managed: false });
/**
 * Built on NONE, so `shared`, `send` and `managed` stay false.
 */
const ALONE: ReviewScope = Object.freeze({ ...NONE, see: 'own', land: true });

export function reviewScope(view: CapabilitiesView | null): ReviewScope {
  // Covers a null view too.
  if (!view?.can.createSop) return NONE;
  // Must come before the positions: 'ungoverned' is not among them and would end as NONE.
  if (!view.governed) return isOneOf(SHARED_REASONS, view.reason) ? AMONG_EQUALS : ALONE;
  // An owner, admin or editor without the right to publish falls through to NONE.
  if (isOneOf(MANAGED_EDITORS, view.position) && view.can.publish) return EDITOR;
  return view.position === 'contributor' ? CONTRIBUTOR : NONE;
}

/**
 * Of the scopes above, only NONE fails this; null does too.
 */
export const holdsNewSops = (scope: ReviewScope | null): boolean =>
  scope !== null && scope.see !== 'none' && (scope.land || scope.send);
