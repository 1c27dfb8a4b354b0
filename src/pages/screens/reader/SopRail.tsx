// What stands beside an open SOP: the blurs while it is edited, and where it belongs, what is proposed and its versions.

import { lazy, Suspense } from 'react';
import { useApp } from '../../commands/context.ts';
import { useStore } from '../../state/store.ts';
import type { VersionsState } from '../../state/versions.ts';
import type { Editing } from '../editor/editing.tsx';
import { ProposalList } from '../versions/ProposalList.tsx';
import { Rail, RailSection } from '../versions/Rail.tsx';
import { VersionList } from '../versions/VersionList.tsx';
import { ProcessLinks } from './ProcessLinks.tsx';
import { RelatedSops } from './RelatedSops.tsx';
import type { Reading } from './reading.ts';

/**
 * Fetched when first drawn, so reading an SOP doesn't load the blur panel. The Suspense around it
 * has no fallback and shows nothing meanwhile.
 */
const EditorBlurs = lazy(() => import('../blur/EditorBlurs.tsx'));

/**
 * The keys are also the values that waitsAs may take, so a new kind of waiting needs its text
 * here.
 */
const NO_VERSIONS_YET = {
  held: 'Waiting in Review. Its versions start once it is approved.',
  proposal: 'A proposed version. It joins the SOP’s versions once it is published.',
};

interface Props {
  id: string;
  /** Null while it is edited, and until it has been read. */
  shown: Extract<Reading, { status: 'shown' }> | null;
  editing: Editing | null;
  versions: VersionsState;
  waitsAs: keyof typeof NO_VERSIONS_YET | null;
}

export function SopRail({ id, shown, editing, versions, waitsAs }: Props) {
  // Counted here and not in the panel, so the number is known before the panel's code has loaded.
  // Without a view it is 0.
  const blurCount = useStore(useApp().stores.blurs.sop, ({ view }) => view?.rows.length ?? 0);
  const blurs = (
    <Suspense>
      <EditorBlurs />
    </Suspense>
  );
  // While editing, `shown` is null, so the lineage comes from the version history instead and the
  // process links stay. For the same reason `settled` is false then: undefined is not false, and
  // only a page that was read and is up to date counts.
  const history = (
    <>
      <ProcessLinks id={id} lineageId={shown?.doc.lineage_id ?? versions.history?.lineageId ?? null} />
      <RelatedSops id={id} />
      <ProposalList token={id} settled={shown?.outdated === false && !versions.busy} />
      {waitsAs ? (
        <RailSection title="Versions">
          <p className="muted">{NO_VERSIONS_YET[waitsAs]}</p>
        </RailSection>
      ) : (
        <VersionList
          token={id}
          doc={shown?.doc ?? null}
          versions={versions}
          editing={editing !== null}
          outdated={shown?.outdated ?? false}
        />
      )}
    </>
  );
  // An edit that is view-only gets no blur panel, just the history.
  return (
    <Rail blurs={editing && !editing.viewOnly ? { panel: blurs, count: blurCount } : undefined} history={history} />
  );
}
