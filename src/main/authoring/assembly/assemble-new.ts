// One new SOP from several sources, in the order in which the user staged them. The first source is its base; a later
// one that fails costs only itself.

import type { ContentSource } from '../../../shared/content-sources.ts';
import { type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { listOf, textOr } from '../../../shared/plain.ts';
import { type Failure, failure } from '../../../shared/reply.ts';
import { buildFailure } from '../../capture/builds/new-sop.ts';
import { CaptureHeld } from '../../capture/builds/send-gate.ts';
import { isCancelled } from '../../kit/cancelled.ts';
import type { LogLine } from '../../kit/log-file.ts';
import type { ModelDetails, ToldStep } from '../../shell/ai/model-sop.ts';
import type { BuildFragment, Fragment } from '../sources/fragment.ts';
import { beforeFramesOf } from '../sources/read-sources.ts';
import { carriedForward } from './anchors.ts';
import { joinPhotos } from './join-photos.ts';
import { mergeSteps } from './merge-steps.ts';
import { overviewOf, withWordsBeside } from './words-beside.ts';

export interface Assembled extends Fragment {
  /** The later sources that gave nothing. */
  failures: { source: ContentSource; reason: string }[];
}

export type DescribeWhole = (steps: ToldStep[], title: string) => Promise<ModelDetails>;

const KINDS = ['capture', 'images', 'text', 'files'];
const MAX_SOURCES = 200;

/** For each step, the place of its screenshot in the capture. A step without one counts with its neighbour. */
function captureFrameAt({ document, stepFrameIdx }: Fragment): (number | null)[] {
  return carriedForward(stepsOf(document).map((_, at) => stepFrameIdx?.[at] ?? undefined));
}

/** The first step written from one of these frames or a later one; -1 when there is none. */
function placeIndex(frameAt: (number | null)[], frameKeyOrder: string[], beforeFrames: string[]): number {
  const earliest = frameKeyOrder.findIndex((key) => beforeFrames.includes(key));
  return earliest === -1 ? -1 : frameAt.findIndex((place) => place !== null && place >= earliest);
}

function failureOf(error: unknown): Failure {
  if (error instanceof CaptureHeld || isCancelled(error)) throw error;
  return buildFailure(error);
}

/** A photo or a note at the beginning tells nothing of what follows. A document has a title of its own. */
async function describedAsWhole(
  document: StoredManifest,
  { first, begun }: { first: ContentSource; begun: StoredManifest },
  describe: DescribeWhole,
): Promise<StoredManifest> {
  if (first.kind === 'files') return document;
  const steps = stepsOf(document).map((step) => ({ instruction: textOr(step.instruction), notes: textOr(step.notes) }));
  const { overview, ...details } = await describe(steps, textOr(begun.title));
  if (!overview || first.kind === 'text') return { ...document, ...details };
  const added = textOr(document.overview).trim().slice(textOr(begun.overview).trim().length).trim();
  return { ...document, ...details, overview: [overview, added].filter(Boolean).join('\n') };
}

export async function assembleNewSop(
  given: readonly (ContentSource | null)[],
  { build, describe, log }: { build: BuildFragment; describe: DescribeWhole; log: LogLine },
): Promise<Assembled | Failure> {
  const [first, ...later] = given.flatMap((source) => (source && KINDS.includes(source.kind) ? source : []));
  if (!first) return failure('Add a screenshot, upload, or note first');
  if (later.length >= MAX_SOURCES)
    return failure(`One SOP can be built from ${MAX_SOURCES} uploads and notes at most.`);
  const base = await build(first, 'new');
  if (!base.ok) return base;

  let { document, frameKeyOrder = [], imagesUnmatched } = base;
  const frameAt = captureFrameAt(base);
  const kinds = frameAt.map(() => first.kind);
  const failures: Assembled['failures'] = [];
  for (const source of later) {
    const part = await build(source).catch(failureOf);
    if (!part.ok || stepsOf(part.document).length === 0) {
      const reason = part.ok ? 'It gave no steps.' : part.error;
      // Without the reason, which may name a file or quote what was sent.
      log(`a ${source.kind} part ${part.ok ? 'gave no steps' : 'produced nothing'}`);
      failures.push({ source, reason });
      continue;
    }
    const found = placeIndex(frameAt, frameKeyOrder, beforeFramesOf(source));
    const index = found === -1 ? frameAt.length : found;
    const { doc } = mergeSteps(document, part.document, { mode: 'insert', index });
    const overview = overviewOf(source, part.document);
    document = withWordsBeside(doc, { overview, warnings: listOf(part.document.warnings) });
    frameAt.splice(index, 0, ...captureFrameAt(part));
    kinds.splice(index, 0, ...stepsOf(part.document).map(() => source.kind));
    frameKeyOrder = part.frameKeyOrder ?? frameKeyOrder;
    if (part.imagesUnmatched) imagesUnmatched = (imagesUnmatched ?? 0) + part.imagesUnmatched;
  }
  const steps = joinPhotos(stepsOf(document).map((step, at) => ({ step, kind: kinds[at] }))).map(({ step }) => step);
  if (steps.length < kinds.length) {
    document = mergeSteps(document, { ...document, steps }, { mode: 'replace', ownSteps: true }).doc;
  }
  if (failures.length < later.length)
    document = await describedAsWhole(document, { first, begun: base.document }, describe);
  return { ok: true, document, wd: base.wd, imagesUnmatched, failures };
}
