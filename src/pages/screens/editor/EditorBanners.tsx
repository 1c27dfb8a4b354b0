// The notes above the title: what kind of SOP this is, and once, how editing works.

import { X } from 'lucide-react';
import { useState } from 'react';
import { useLibraryRights } from '../../commands/context.ts';
import { recall, remember } from '../../state/page-storage.ts';
import { Chip } from '../../ui/Badges.tsx';
import { IconButton } from '../../ui/Button.tsx';
import { ProposalActions } from '../review/Decisions.tsx';
import { useOpenDoc } from './use-open-doc.ts';

/**
 * Draws the notes above the sheet's title, each independent of the others. The view-only note is
 * fixed text, the proposal bar follows the open record, and the editing hint combines its own
 * state with page storage. The key below must keep its value, or users who dismissed the hint
 * would see it again.
 */
const HINT_SEEN_KEY = 'ostrel_first_edit_hint_seen';

export function ViewOnlyBanner() {
  return (
    <p className="edit-note" role="status">
      View only — this SOP was opened from outside your library. Changes won’t be saved. Use Export to keep a copy.
    </p>
  );
}

export function ProposalBar() {
  // Only changes how the sentence ends; the proposal's actions are drawn either way.
  const canPublish = useLibraryRights().publish;
  // Gives the record itself only while it is pending and not held; any other outcome is falsy and
  // hides the bar.
  const doc = useOpenDoc((open) => open.pending_publish && !open.held && open);
  if (!doc) return null;
  return (
    <p className="edit-note" role="status">
      <Chip tone="warn">Proposed</Chip>
      <span className="grow">
        <b>
          {doc.version ? `v${doc.version}` : 'This version'}
          {doc.proposed_by && ` by ${doc.proposed_by}`}
        </b>{' '}
        isn’t published yet. Everyone else still sees the published version
        {canPublish ? '.' : ' until an Editor publishes this one.'}
      </span>
      <ProposalActions doc={doc} size="small" />
    </p>
  );
}

export function FirstEditHint() {
  // Passed as a function, so storage is read on the first render only.
  const [seen, setSeen] = useState(wasHintSeen);
  if (seen) return null;

  // The state hides the hint at once, and the stored "1" keeps it hidden the next time it mounts.
  function dismiss() {
    setSeen(true);
    remember(HINT_SEEN_KEY, '1');
  }

  return (
    <p className="edit-note">
      <span className="grow">
        Click any text to change it. Hover a step for move and delete; the lines between steps add new ones. Click a
        photo to frame, mark up or blur it.
      </span>
      <IconButton size="small" icon={X} label="Dismiss" onClick={dismiss} />
    </p>
  );
}

/** A hint that could never be dismissed for good is not shown at all. */
function wasHintSeen(): boolean {
  // Undefined counts as seen; any other value than "1" lets the hint show.
  const seen = recall(HINT_SEEN_KEY);
  return seen === '1' || seen === undefined;
}
