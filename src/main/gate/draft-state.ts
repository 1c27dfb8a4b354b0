// Names the state of an opened SOP for the write guard. Only a "draft" may be saved by somebody who cannot
// change the published SOP, so everything that does not fit together is "unknown".

import { textOrNull } from '../../shared/plain.ts';
import type { DraftState } from './write-marks.ts';

/** The fields of a manifest that decide. */
interface VersionFacts {
  id?: unknown;
  version_pending?: unknown;
  pending_publish?: unknown;
  parent_version_id?: unknown;
  parent_content_sha256?: unknown;
}

export interface DraftFacts {
  /** The package that the slug opens. */
  opened: VersionFacts | null;
  /** The newest version of its lineage. */
  tip: VersionFacts | null;
  /** The working copy, when there is one. */
  staged?: VersionFacts | null;
  /** The edit session went over into a kept copy. */
  forked?: boolean;
  /** The package is a proposal that waits to be published. */
  proposal?: boolean;
  /** The package is a change held in review. */
  held?: boolean;
}

export function draftStateFrom({ opened, tip, staged, forked, proposal, held }: DraftFacts): DraftState {
  if (!opened) return 'unknown';
  if (opened.version_pending !== true) return 'established';
  if (tip?.version_pending !== true || forked) return 'unknown';
  if (staged && (staged.id !== opened.id || staged.version_pending !== true)) return 'unknown';

  const draftIf = (holds: boolean) => (holds ? 'draft' : 'unknown');
  const waitsForPublishing = opened.pending_publish === true;
  if (proposal) return draftIf(waitsForPublishing);
  if (waitsForPublishing) return 'unknown';

  const isTip = tip.id === opened.id;
  const hasParent = textOrNull(opened.parent_version_id) !== null;
  if (held) return draftIf(isTip && (!hasParent || textOrNull(opened.parent_content_sha256) !== null));
  return hasParent ? 'live-draft' : draftIf(isTip);
}
