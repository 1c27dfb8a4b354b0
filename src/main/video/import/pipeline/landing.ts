// Makes drafts of the written SOPs and puts them into Review, those of one recording as one group.

import { rm } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '../../../../shared/errors.ts';
import { WHOLE_PICTURE } from '../../../../shared/framing.ts';
import { BLANK_TITLE, type StoredManifest } from '../../../../shared/manifest.ts';
import { stopIfCancelled } from '../../../kit/cancelled.ts';
import { persistOriginalFrame, type SavedFrame, sessionFolderName } from '../../../vision/frame-files.ts';
import type { Authorship, FinishedSop, KeptImport } from './kept.ts';
import { stillOf } from './pictures.ts';

/**
 * Matches a word that is digits from end to end, or one that begins like a time: "2024", "05" and
 * "10h30" are dropped, "v2" stays.
 */
const NUMBER_OR_TIME = /^(?:\d+$|\d{1,4}[:h]\d\d)/i;
const SAYS_NOTHING = /^(?:meeting|recording|screen|capture|video)$/i;

interface Draft {
  sop: FinishedSop;
  document: StoredManifest;
  wd: string;
}

/**
 * An empty title counts as missing. The draft and the list of landed SOPs both take the title from
 * here, so they agree.
 */
const titleOf = ({ title }: FinishedSop) => title || BLANK_TITLE;

/**
 * What the user chose goes before what the import came with, field by field. An empty string
 * counts as chosen, because only null and undefined fall through.
 */
const signatureOf = ({ choices, meta }: KeptImport): Authorship => ({
  author: choices.author ?? meta.author,
  department: choices.department ?? meta.department,
});

/** "team_meeting_2024-05-03_10h30.mp4" is "team — working session". */
export function sessionTitle(videoPath: string, now: Date): string {
  const name = path.basename(videoPath).replace(/\.[a-z0-9]{2,4}$/i, '');
  const words = name.split(/[\s_.-]+/).filter((word) => word && !NUMBER_OR_TIME.test(word));
  // Only trailing words that say nothing are cut: "meeting notes" keeps both, "team meeting" keeps
  // "team". If no word is telling, findLastIndex gives -1, the slice is empty and the title falls
  // back to the date.
  const telling = words.slice(0, words.findLastIndex((word) => !SAYS_NOTHING.test(word)) + 1);
  const text = telling.join(' ').slice(0, 120);
  // A letter of any script will do, so a Japanese name counts, and one of mere symbols does not.
  if (/\p{L}/u.test(text)) return `${text} — working session`;
  return `Working session — ${now.toLocaleDateString('en-GB', { day: 'numeric', month: 'short', year: 'numeric' })}`;
}

async function assembleDraft(kept: KeptImport, sop: FinishedSop, wd: string): Promise<StoredManifest> {
  const framesDir = path.join(wd, 'frames', sessionFolderName(new Date(kept.clock.now())));
  const frames: SavedFrame[] = [];
  for (const [at, step] of sop.steps.entries()) {
    // Saved one after another in step order, so that frames[at] below is the picture of step at +
    // 1. The picture comes through stillOf and so carries the review's cover.
    frames.push(await persistOriginalFrame(framesDir, at + 1, await stillOf(kept, step.frames[0].t)));
  }
  return {
    title: titleOf(sop),
    ...signatureOf(kept),
    authoring_language: kept.meta.language,
    overview: [sop.purpose, sop.overview].filter(Boolean).join(' '),
    steps: sop.steps.map(({ instruction, notes }, at) => ({
      step_number: at + 1,
      instruction,
      notes,
      image_caption: '',
      crop_hint: { ...WHOLE_PICTURE, source: 'default' },
      has_screenshot: true,
      frame_path: frames[at]?.original_path,
    })),
    warnings: [],
    tags: sop.tags,
    category: 'General',
    subcategory: '',
    original_frames: frames,
    frames_dir: framesDir,
  };
}

async function landDraft(kept: KeptImport, { sop, document, wd }: Draft): Promise<void> {
  const { destination } = kept;
  const refusal = await destination.refusal();
  if (refusal) throw new Error(refusal);
  // Until this has succeeded the SOP stays in waiting, so a refusal or a failed write leaves it
  // for the next try.
  const { id } = await destination.hold(document, wd);
  const { review, start, steps } = sop;
  kept.waiting = kept.waiting.filter((other) => other !== sop);
  kept.landed.push({ id, title: titleOf(sop), steps: steps.length, start, ...(review && { review }) });
  // The SOP has landed by now, so a note that fails must not fail the landing.
  if (review) await destination.noteForReview(id, review).catch(() => {});
}

/** Without the group the SOPs are in Review all the same. */
async function group(kept: KeptImport): Promise<void> {
  // Ordered by place in the recording, since an SOP written later may come from an earlier
  // stretch.
  const memberIds = kept.landed.toSorted((a, b) => a.start - b.start).map(({ id }) => id);
  if (memberIds.length < 2) return;
  const named = sessionTitle(kept.videoPath, new Date(kept.clock.now()));
  // The file name can hold what the review hides, so it is redacted too.
  const title = kept.review?.redact(named) ?? named;
  try {
    const held = await kept.destination.holdProcess({
      title,
      memberIds,
      replace: kept.processId,
      ...signatureOf(kept),
    });
    kept.processId = held?.id;
  } catch (error) {
    kept.log(`[video] the SOPs could not be grouped: ${errorMessage(error).slice(0, 200)}`);
  }
}

/** Those that could not land stay kept, and are the only ones to land when it is tried again. */
export async function land(kept: KeptImport): Promise<void> {
  if (kept.waiting.length === 0) return;
  const folders: string[] = [];
  const drafts: Draft[] = [];
  kept.link.onProgress({ stage: 'draft' });
  try {
    // Every draft is assembled before the first one lands, so a picture that can't be made stops
    // the landing with nothing half done. The folder is noted before it is filled, and so is
    // removed even then.
    for (const sop of kept.waiting) {
      const wd = await kept.destination.newWorkingDir();
      folders.push(wd);
      drafts.push({ sop, wd, document: await assembleDraft(kept, sop, wd) });
    }
    await kept.destination.asWrite(async () => {
      // The last look at the signal in this callback: the drafts then land in turn without another
      // check between them.
      stopIfCancelled(kept.link.signal);
      for (const draft of drafts) await landDraft(kept, draft);
      await group(kept);
    });
  } finally {
    // A folder that can't be removed must not hide the error of the landing, hence allSettled.
    await Promise.allSettled(folders.map((wd) => rm(wd, { recursive: true, force: true })));
  }
}
