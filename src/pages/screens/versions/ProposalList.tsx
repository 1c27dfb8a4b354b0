// The proposed versions of the SOP on screen, above its history.

import { useMemo } from 'react';
import { allDocs } from '../../../shared/listing.ts';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import { openSop } from '../../commands/open.ts';
import { discardProposedVersion } from '../../commands/review/proposals.ts';
import { visibleProposals } from '../../rules/rights.ts';
import { useStore } from '../../state/store.ts';
import { Chip } from '../../ui/Badges.tsx';
import { RailSection } from './Rail.tsx';
import { VersionAction } from './VersionList.tsx';

/**
 * Finds the SOP's row in the library listing by its token and draws the proposals on it that the
 * user's rights let them see. With none to show, the whole section is left out. Opening a proposal
 * is offered on each row, while discarding needs the right to remove and waits until `settled` is
 * true.
 */
const STALE = 'Made from a version that has since been replaced, so it can’t be published';

/** `settled`: the SOP is being read, as it is in its file, and no command on its versions runs. */
export function ProposalList({ token, settled }: { token: string; settled: boolean }) {
  const app = useApp();
  const rights = useLibraryRights();
  // Only the tree is selected, and it is undefined as long as there is no listing.
  const tree = useStore(app.stores.library, ({ listing }) => listing?.tree);
  // Flattening the tree and searching it is repeated only when the tree or the token changes, not
  // at each drawing.
  const row = useMemo(() => tree && allDocs(tree).find(({ id }) => id === token), [tree, token]);
  // The row may be undefined, before the listing is there or when the SOP is not in it, so
  // `visibleProposals` has to accept undefined proposals.
  const proposals = visibleProposals(rights, row?.proposals);
  if (proposals.length === 0) return null;
  // A proposal without a version number shows as “v?”, and one without a proposer as “Proposed”. A
  // stale one keeps its Open button; the mark on it only explains, in its title, why it can't be
  // published.
  return (
    <RailSection title="Proposed — not published">
      <ol className="version-list">
        {proposals.map((proposal) => (
          <li key={proposal.id} className="version-row version-proposed">
            <div className="version-head">
              <Chip tone="warn">v{proposal.version || '?'}</Chip>
              <span className="cut">{proposal.proposed_by ? `by ${proposal.proposed_by}` : 'Proposed'}</span>
            </div>
            {proposal.stale && (
              <p className="version-meta faint" title={STALE}>
                from an older version
              </p>
            )}
            <div className="version-actions">
              <VersionAction onClick={() => openSop(app, proposal.id)}>Open</VersionAction>
              {rights.remove && (
                <VersionAction
                  className="version-danger"
                  disabled={!settled}
                  onClick={() => discardProposedVersion(app, proposal)}
                >
                  Discard
                </VersionAction>
              )}
            </div>
          </li>
        ))}
      </ol>
    </RailSection>
  );
}
