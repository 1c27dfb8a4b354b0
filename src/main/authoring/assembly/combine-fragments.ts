// Several sources for an existing SOP become one fragment in which every step knows its anchor.

import type { ContentSource } from '../../../shared/content-sources.ts';
import { framesOf, type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import { listOf } from '../../../shared/plain.ts';
import type { Failure } from '../../../shared/reply.ts';
import type { BuildFragment, Fragment } from '../sources/fragment.ts';
import { beforeFramesOf } from '../sources/read-sources.ts';
import { type Anchor, resolveAnchorsByKey } from './anchors.ts';
import { joinPhotos } from './join-photos.ts';
import { overviewOf } from './words-beside.ts';

/**
 * One staged source and the place it was staged for; an anchor of null means the end of the SOP.
 */
export interface Spec {
  source: ContentSource | null;
  anchor: Anchor;
}

/**
 * `stepAnchors` runs parallel to the document's steps, so whoever adds, drops or moves a step must
 * do the same to both.
 */
export interface Combined {
  ok: true;
  document: StoredManifest;
  /** Undefined for a step that the model wrote without a screenshot: it stays with its neighbour. */
  stepAnchors: (Anchor | undefined)[];
}

/**
 * Keeps a step together with its anchor, screenshot and kind of source, so that inserting rows and
 * joining photos cannot pull them apart.
 */
interface Row {
  step: StoredStep;
  anchor: Anchor | undefined;
  frameKey: string | undefined;
  kind: ContentSource['kind'] | undefined;
}

function rowsOf({ document, stepFrameIdx, frameKeyOrder = [] }: Fragment, { source, anchor }: Spec): Row[] {
  // Only a capture with anchors for its frames places its steps one by one; otherwise every step
  // takes the anchor of the whole source.
  const anchorsByKey = source?.kind === 'capture' && stepFrameIdx && source.frameAnchors;
  const frameAnchors = anchorsByKey && resolveAnchorsByKey(frameKeyOrder, anchorsByKey);
  return stepsOf(document).map((step, at) => {
    // Place -1 finds nothing in either list, which leaves anchor and key undefined. With frame
    // anchors 2 and 5 and steps from frames 0, none and 1, the anchors are 2, undefined and 5; the
    // middle step later goes with 2.
    const frame = stepFrameIdx?.[at] ?? -1;
    return {
      step,
      anchor: frameAnchors ? frameAnchors[frame] : anchor,
      frameKey: frameKeyOrder[frame],
      kind: source?.kind,
    };
  });
}

/** The first step under the same anchor that was written from one of `beforeFrames`; -1 when there is none. */
export function placeIndexInGroup(
  frameKeys: readonly (string | undefined)[],
  anchors: readonly (Anchor | undefined)[],
  beforeFrames: readonly string[],
  anchor: Anchor,
): number {
  // With keys a, b, b under anchors 3, 3, null, a source that goes before b at the end gets 2, not
  // 1: the same frame under another anchor does not count.
  return frameKeys.findIndex((key, at) => !!key && beforeFrames.includes(key) && (anchors[at] ?? null) === anchor);
}

const anchorsOf = (rows: readonly Row[]) => rows.map(({ anchor }) => anchor);

/** The first source that fails ends it. */
export async function combineFragments(specs: readonly Spec[], build: BuildFragment): Promise<Combined | Failure> {
  const rows: Row[] = [];
  const documents: StoredManifest[] = [];
  const overviews: string[] = [];
  for (const spec of specs) {
    // One at a time and in order, because each source looks for its place among the rows of those
    // before it.
    const fragment = await build(spec.source);
    if (!fragment.ok) return fragment;
    const frameKeys = rows.map(({ frameKey }) => frameKey);
    const found = placeIndexInGroup(frameKeys, anchorsOf(rows), beforeFramesOf(spec.source), spec.anchor);
    // Without a match the rows go to the back; otherwise they push the found step and all after it
    // along.
    rows.splice(found === -1 ? rows.length : found, 0, ...rowsOf(fragment, spec));
    documents.push(fragment.document);
    overviews.push(overviewOf(spec.source, fragment.document));
  }
  // Joining can leave fewer rows, so steps and anchors are both read from `joined` and never from
  // `rows`.
  const joined = joinPhotos(rows);
  // The frames of all sources are kept, while the folder is the first one that is not empty.
  const document = {
    steps: joined.map(({ step }) => step),
    original_frames: documents.flatMap(framesOf),
    frames_dir: documents.find(({ frames_dir }) => frames_dir)?.frames_dir ?? '',
    overview: overviews.filter(Boolean).join('\n'),
    warnings: documents.flatMap(({ warnings }) => listOf(warnings)),
  };
  return { ok: true, document, stepAnchors: anchorsOf(joined) };
}
