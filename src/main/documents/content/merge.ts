// Merges an edit into a manifest. A field that the edit does not carry keeps its stored value.

import { BLUR_MASK } from '../../../shared/blur-phrases.ts';
import { normalizeTagsDetailed, type StoredManifest, stepsOf, TAG_SANITY_CEILING } from '../../../shared/manifest.ts';
import { fieldsOf, listOf, textOr, type Untested } from '../../../shared/plain.ts';
import type { EditPayload, StepEdit } from '../../../shared/sop-view.ts';
import { STEP_TEXTS } from '../../../shared/step-texts.ts';
import { docIdOrNull, mintDocId } from '../../packages/ids.ts';
import { mergeSteps, type PictureStore } from './merge-steps.ts';

export interface MergedEdit {
  doc: StoredManifest & { id: string; updated_at: string };
  droppedTags: string[];
  formerTitle: string;
  /** The edit brings a blurred picture or a new mask. */
  blurs: boolean;
}

const DAY_LENGTH = 'YYYY-MM-DD'.length;

function detailsFrom(meta: unknown, createdAt: string): StoredManifest {
  const { author, department, category, date } = fieldsOf<Required<EditPayload>['meta']>(meta);
  const isDay = /^\d{4}-\d{2}-\d{2}$/.test(textOr(date));
  return {
    ...(typeof author === 'string' && { author }),
    ...(typeof department === 'string' && { department }),
    ...(typeof category === 'string' && { category }),
    ...(isDay && { created_at: `${date}${createdAt.slice(DAY_LENGTH) || 'T00:00:00'}` }),
  };
}

/** Verdicts tell states apart by this time alone, so two saves within one millisecond must not share it. */
function timeAfter(previous: unknown, nowMs: number): string {
  const ahead = Date.parse(textOr(previous)) - nowMs;
  return new Date(ahead >= 0 && ahead < 1000 ? nowMs + ahead + 1 : nowMs).toISOString();
}

function masksIn(doc: StoredManifest): number {
  const ofSteps = stepsOf(doc).map((step) => [step.annotations, ...STEP_TEXTS.map((field) => step[field])]);
  return JSON.stringify([doc.title, doc.overview, doc.warnings, doc.tags, ofSteps]).split(BLUR_MASK).length;
}

/** The model's analysis retells the screenshots and is shown nowhere, so it would keep what has just been blurred. */
function withoutAnalysis(doc: MergedEdit['doc']): MergedEdit['doc'] {
  const { procedure_analysis, ...provenance } = fieldsOf(doc.provenance);
  return procedure_analysis === undefined ? doc : { ...doc, provenance };
}

/** The edit has passed `validateEditPayload` and carries a list of steps. */
export async function mergeEdit(
  stored: StoredManifest,
  edit: Untested<EditPayload>,
  { nowMs, ...store }: PictureStore & { nowMs: number },
): Promise<MergedEdit> {
  const title = textOr(edit.title).trim();
  const { tags, dropped } = normalizeTagsDetailed(edit.tags, { max: TAG_SANITY_CEILING });
  const steps = listOf(edit.steps).map(fieldsOf<StepEdit>);
  const doc = {
    ...stored,
    ...(await mergeSteps(stored, steps, store)),
    ...(title !== '' && { title }),
    ...detailsFrom(edit.meta, textOr(stored.created_at)),
    ...(typeof edit.overview === 'string' && { overview: edit.overview }),
    ...(Array.isArray(edit.warnings) && { warnings: edit.warnings.filter((entry) => typeof entry === 'string') }),
    ...(Array.isArray(edit.tags) && { tags }),
    updated_at: timeAfter(stored.updated_at, nowMs),
    id: docIdOrNull(stored.id) ?? mintDocId(),
  };
  const blurs = steps.some(({ blurred }) => blurred === true) || masksIn(doc) > masksIn(stored);
  return { doc: blurs ? withoutAnalysis(doc) : doc, droppedTags: dropped, formerTitle: textOr(stored.title), blurs };
}
