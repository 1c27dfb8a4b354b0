// What the user may do in the open library. The main process decides and refuses; the page mirrors its decision
// so that it never offers what would be refused.

import type { CapabilitiesView } from '../../shared/capabilities.ts';

export type Right = 'create' | 'newVersion' | 'editLive' | 'restructure' | 'move' | 'publish' | 'remove' | 'manage';

export interface LibraryRights extends Readonly<Record<Right, boolean>> {
  readonly known: boolean;
  readonly position: CapabilitiesView['position'] | null;
}

/** Only the value `true` grants; an unknown library grants nothing. */
export function toLibraryRights(capabilities: CapabilitiesView | null): LibraryRights {
  const can = capabilities?.can;
  return Object.freeze({
    known: Boolean(can),
    position: capabilities?.position ?? null,
    create: can?.createSop === true,
    newVersion: can?.newVersion === true,
    editLive: can?.replaceTip === true,
    restructure: can?.replaceTip === true,
    move: can?.replaceTip === true,
    publish: can?.publish === true,
    remove: can?.delete === true,
    manage: can?.manageLibrary === true,
  });
}

/** The entries the user may use, without separators at the ends or twice in a row. */
export function filterMenuByRights<Item extends { need?: Right; separator?: boolean }>(
  items: readonly Item[],
  rights: LibraryRights,
): Item[] {
  const allowed = items.filter((item) => !item.need || rights[item.need]);
  const followsAnEntry = (index: number) => index > 0 && !allowed[index - 1]?.separator;
  const placed = allowed.filter((item, index) => !item.separator || followsAnEntry(index));
  return placed.at(-1)?.separator ? placed.slice(0, -1) : placed;
}

interface VersionFacts {
  version_pending?: unknown;
  held?: boolean;
  pending_publish?: unknown;
  parent_version_id?: unknown;
}

/** A version that nobody relies on yet takes the right to make versions; any other the right to change live text. */
export function versionEditRight(rights: LibraryRights, doc: VersionFacts | null): boolean {
  if (!doc) return false;
  const isPending =
    doc.version_pending === true && (doc.pending_publish === true || doc.held === true || !doc.parent_version_id);
  return isPending ? rights.newVersion : rights.editLive;
}

/** One that is new, or a draft in Review, takes the right to make one. */
export const processEditRight = ({ create, editLive }: LibraryRights, ref: { held?: boolean } | null): boolean =>
  ref === null || ref.held === true ? create : editLive;

export function visibleProposals<Proposal extends { id?: unknown }>(
  rights: LibraryRights,
  proposals: readonly Proposal[] | undefined,
): Proposal[] {
  return rights.newVersion && proposals ? proposals.filter((proposal) => typeof proposal.id === 'string') : [];
}
