// What each request that writes to the library needs of the user's role.

import type { Action, ActionSet } from '../../shared/capabilities.ts';
import type { LibraryWrite } from '../../shared/channels.ts';
import type { PlainRecord } from '../../shared/plain.ts';
import type { DraftState } from './write-marks.ts';

/** Reads the draft state of the SOP that a payload names; the guard binds the write to what it read. */
export type ReadDraftState = (slug: unknown) => Promise<DraftState>;

export interface WriteRule {
  action: Action | ((payload: PlainRecord, stateOf: ReadDraftState) => Promise<Action>);
  /** Changes the content of an existing SOP; only such writes are ever sent to review. */
  edit?: true;
  /** The handler can hold the change in review instead of writing it. */
  heldInReview?: true;
  /** The flags that depend on the role, whatever the page sent for them. */
  adjust?: (payload: PlainRecord, can: ActionSet) => PlainRecord;
}

const CREATE: WriteRule = { action: 'createSop' };
const ADMIT: WriteRule = { action: 'createSop', adjust: (_, can) => ({ finalize: can.publish }) };
const RESTRUCTURE: WriteRule = { action: 'replaceTip' };
const EDIT_PUBLISHED: WriteRule = { action: 'replaceTip', edit: true };
const DELETE: WriteRule = { action: 'delete' };

const toEdit = (state: DraftState): Action => (state === 'draft' ? 'newVersion' : 'replaceTip');

export const WRITES: Readonly<Record<LibraryWrite, WriteRule>> = Object.freeze({
  'document-create-blank': CREATE,
  'document-discard-blank': CREATE,
  'folder-create': CREATE,
  'process-save': CREATE,
  'capture-build-manual': CREATE,
  'capture-build-mixed': CREATE,
  'capture-submit': CREATE,
  'capture-text': CREATE,
  'capture-upload': CREATE,
  'capture-upload-images': CREATE,
  'video-import-start': CREATE,
  'video-import-more': CREATE,
  'video-import-retry': CREATE,
  'arrivals-discard': CREATE,
  'arrivals-process-remove-member': CREATE,
  'arrivals-process-update': CREATE,
  'arrivals-process-ungroup': CREATE,
  'arrivals-process-group': CREATE,
  'arrivals-admit': ADMIT,
  'arrivals-process-admit': ADMIT,

  'document-save': {
    action: async ({ slug }, stateOf) => toEdit(await stateOf(slug)),
    edit: true,
    heldInReview: true,
    adjust: ({ finalize }, can) => (finalize && !can.publish ? { finalize: false } : {}),
  },
  'document-commit-version': {
    action: 'newVersion',
    edit: true,
    heldInReview: true,
    adjust: (_, can) => ({ asProposal: !can.publish }),
  },
  'document-merge-content': {
    action: async ({ mode, targetId }, stateOf) =>
      mode === 'replace' ? 'replaceTip' : toEdit(await stateOf(targetId)),
    edit: true,
    adjust: (_, can) => ({ aiChangelog: can.newVersion }),
  },
  'document-finalize-version': {
    // Finalising what is final already changes nothing, so everybody may ask for it.
    action: async ({ token }, stateOf) => ((await stateOf(token)) === 'established' ? 'read' : 'publish'),
    edit: true,
    adjust: ({ aiChangelog }, can) => (aiChangelog && !can.newVersion ? { aiChangelog: false } : {}),
  },
  'document-revert-to-version': { ...EDIT_PUBLISHED, heldInReview: true },
  'document-update-changelog': EDIT_PUBLISHED,
  'process-update': EDIT_PUBLISHED,
  'document-publish-version': { action: 'publish' },

  'doc-move': RESTRUCTURE,
  'folder-move': RESTRUCTURE,
  'folder-rename': RESTRUCTURE,
  'process-move': RESTRUCTURE,
  'lineage-merge': RESTRUCTURE,
  'lineage-unmerge': RESTRUCTURE,
  'lineage-split': RESTRUCTURE,
  'dup-keep-separate': RESTRUCTURE,
  'dup-cross-reference': RESTRUCTURE,
  'dup-unlink': RESTRUCTURE,

  'document-delete': DELETE,
  'document-discard-proposal': DELETE,
  'version-delete': DELETE,
  'version-delete-current': DELETE,
  'process-delete': DELETE,
  'folder-delete': DELETE,

  'dup-explain': { action: 'read' },
});
