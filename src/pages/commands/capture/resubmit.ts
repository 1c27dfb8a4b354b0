// Capture Mode: a draft that adds to the SOP in the editor. The edit lasts under it, so that Cancel still takes back
// what was typed before; but it is saved first, for the main process changes the file and not the editor's record.

import { type Failure, failure } from '../../../shared/reply.ts';
import { type MergedContent, type MergeRequest, MOVED_ON } from '../../../shared/requests/authoring.ts';
import { type AiProcessDraft, NEW_DRAFT } from '../../rules/capture/draft.ts';
import type { App } from '../app.ts';
import { beginMove, closeEditor, renameReaderTop, settleOpenSop } from '../leave.ts';
import { refreshLibrary } from '../library.ts';
import { enterEditor } from '../open.ts';
import { reloadAfterSave } from '../versions/new-version.ts';
import { type BuildPlan, NO_MANUAL_UPLOADS, PROCESSING_FAILED, runBuild } from './build.ts';
import { anchoredSources, manualSources } from './draft-sources.ts';
import { closeDraft, holdsStaged, stopCaptureSession } from './ending.ts';
import { resendFrameOrder } from './frames.ts';
import { openDraft } from './staging.ts';

type Change = Omit<MergeRequest, 'targetId'>;

interface MergePlan extends Omit<BuildPlan<MergedContent>, 'send'> {
  prepare(draft: AiProcessDraft): Promise<Change | Failure>;
  told(reply: MergedContent): string;
  /** What is staged has no part in it, and stays. The steps get other words, and seldom other places. */
  rewordsOnly?: boolean;
}

const NOTHING_TO_DO = failure('Add or remove something first');
const UPDATED = () => 'Updated the current version';

const REPROCESS_CONFIRM = {
  title: 'Reprocess this SOP?',
  description:
    'Every step that has a photo gets a fresh description written from that photo. Steps without a photo are left exactly as they are. This rebuilds the SOP from the photos it already has, so any shots you have staged right now are not included. It is saved as a new version, so the current one is kept and you can go back to it at any time.',
  confirmLabel: 'Reprocess',
  cancelLabel: 'Cancel',
};

/** What a draft knows of the SOP in the editor. */
function referenceOf({ stores }: App) {
  const { activeId: targetId, activeDoc } = stores.openSop.get();
  return targetId && activeDoc && { targetId, referenceSteps: activeDoc.steps, basedOn: activeDoc.updated_at };
}

export async function startAddWithAi(app: App): Promise<void> {
  const reference = (await settleOpenSop(app)) && referenceOf(app);
  // A second click during a slow save finds the draft of the first.
  if (reference && !app.stores.places.get().aiProcess)
    await openDraft(app, { ...NEW_DRAFT, mode: 'resubmit', ...reference });
}

/** The editor's record is behind its file now, and must never be saved over it. */
async function reopen(app: App, oldId: string, id: string): Promise<void> {
  closeEditor(app);
  app.stores.reader.setBlankDraft(null);
  renameReaderTop(app, oldId, id);
  const isWanted = beginMove(app);
  const doc = await reloadAfterSave(app, id);
  if (!isWanted()) return;
  if (!doc || !enterEditor(app, id, doc)) app.stores.reader.reload();
}

/**
 * The draft goes on above the steps as they are now. Unless they still stand where they stood, the places that the user
 * chose were those of others, and what is staged goes to the end.
 */
async function showNewSteps(app: App, oldId: string, id = oldId, { rewordsOnly = false } = {}): Promise<void> {
  await reopen(app, oldId, id);
  const { capture, places } = app.stores;
  const now = { targetId: id, ...referenceOf(app) };
  const stepCount = places.get().aiProcess?.referenceSteps.length;
  if (rewordsOnly && now.referenceSteps?.length === stepCount) return places.changeDraft(() => now);
  capture.forgetAnchors();
  places.changeDraft(({ items }) => ({
    ...now,
    items: items.map((item) => ({ ...item, anchor: null })),
    insertIdx: null,
    deletedRefs: [],
  }));
}

/**
 * Writes the blurs on the SOP's own pictures, and lets the draft stand on the file that has them. False when that
 * failed, or went into a copy: the saver has said so, and the draft now adds to the copy.
 */
async function settleUnderDraft(app: App): Promise<boolean> {
  const { places, capture } = app.stores;
  if (capture.get().processing || !(await settleOpenSop(app))) return false;
  const [draft, now] = [places.get().aiProcess, referenceOf(app)];
  if (!draft || !now || now.basedOn === draft.basedOn) return true;
  const idsOf = ({ referenceSteps }: Pick<AiProcessDraft, 'referenceSteps'>) =>
    referenceSteps.map(({ id }) => id).join();
  if (idsOf(now) === idsOf(draft)) places.changeDraft(() => now);
  return now.targetId === draft.targetId;
}

async function mergeContentIntoSop(app: App, { prepare, told, rewordsOnly, ...look }: MergePlan): Promise<boolean> {
  const { places } = app.stores;
  if (!(await settleUnderDraft(app))) return false;
  const { targetId, basedOn } = places.get().aiProcess ?? {};
  if (!targetId) return false;

  const merged = await runBuild(app, {
    ...look,
    async send(blurAnyway) {
      const draft = places.get().aiProcess;
      const change = draft ? await prepare(draft) : NOTHING_TO_DO;
      if ('error' in change) return change;
      const reply = await app.bridge.documentMergeContent({
        ...app.profile(),
        author: app.signer(),
        targetId,
        basedOn,
        blurAnyway,
        ...change,
      });
      if (!reply.ok && reply.notSealed === MOVED_ON && places.get().aiProcess) await showNewSteps(app, targetId);
      return reply;
    },
  });
  if (!merged) return false;

  const id = merged.id || merged.slug;
  const staysOpen = rewordsOnly && holdsStaged(app);
  if (!staysOpen) closeDraft(app);
  app.toast(merged.forked ? merged.forkNotice || 'Kept beside it as a copy' : told(merged));
  if (staysOpen) await showNewSteps(app, targetId, id, { rewordsOnly });
  else await Promise.all([reopen(app, targetId, id), stopCaptureSession(app)]);
  void refreshLibrary(app);
  return true;
}

function editOf({ deletedRefs, insertIdx }: AiProcessDraft, sources: Change['sources'] = []): Change | Failure {
  if (sources.length + deletedRefs.length === 0) return NOTHING_TO_DO;
  return { sources, delete_indices: deletedRefs, mode: insertIdx === null ? 'append' : 'insert', versionMode: 'edit' };
}

export function submitResubmitDraft(app: App): Promise<boolean> {
  return mergeContentIntoSop(app, {
    async prepare(draft) {
      const { sources, frameOrder } = await anchoredSources(draft, app.stores.capture.get().frameAnchors);
      const ordered = await resendFrameOrder(app, frameOrder);
      return ordered.ok ? editOf(draft, sources) : ordered;
    },
    sendsCapture: true,
    crashed: PROCESSING_FAILED,
    showsCards: true,
    told: UPDATED,
  });
}

async function finishBlursOnly(app: App): Promise<boolean> {
  if (!(await settleUnderDraft(app))) return false;
  closeDraft(app);
  if (app.saver.told().length === 0) app.toast('Blurs saved');
  await stopCaptureSession(app);
  return true;
}

export function buildResubmitManually(app: App): Promise<boolean> {
  const { order = [], deletedRefs = [] } = app.stores.places.get().aiProcess ?? {};
  if (order.length + deletedRefs.length === 0 && app.stores.openSop.get().unwrittenBlurs) return finishBlursOnly(app);
  return mergeContentIntoSop(app, {
    async prepare(draft) {
      if (draft.items.some(({ kind }) => kind === 'upload')) return failure(NO_MANUAL_UPLOADS);
      return editOf(draft, manualSources(draft, app.stores.capture.get().frameAnchors));
    },
    sendsCapture: true,
    crashed: 'Could not revise the SOP',
    showsCards: false,
    told: UPDATED,
  });
}

export async function reprocessSop(app: App): Promise<boolean> {
  if ((await app.ask(REPROCESS_CONFIRM)) !== 'confirm') return false;
  return mergeContentIntoSop(app, {
    prepare: async ({ targetId }) => ({
      source: { kind: 'reprocess', targetId: targetId ?? '' },
      mode: 'replace',
      versionMode: 'newVersion',
    }),
    rewordsOnly: true,
    crashed: 'Failed to reprocess this SOP',
    showsCards: true,
    told: ({ noop, version = '' }) =>
      noop
        ? 'Reprocessed — the descriptions came out the same, so no new version was created'
        : `Reprocessed — saved as version ${version}`.trim(),
  });
}
