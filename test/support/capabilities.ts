import { BY_POSITION, type CapabilitiesView, type GovernedPosition } from '../../src/shared/capabilities.ts';

export const LIBRARY_ID = 'tarn';

/** What the main process knows of somebody who holds this position in a team's library. */
export function capabilitiesOf(position: GovernedPosition): CapabilitiesView {
  const can = BY_POSITION[position];
  return {
    governed: true,
    position,
    reason: 'library-role',
    can,
    libraryId: LIBRARY_ID,
    rolesKnown: true,
    fetchedAt: 0,
  };
}
