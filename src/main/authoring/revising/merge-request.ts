// Reads a request to add to an SOP, and words the reply once the SOP is sealed.

import type { ContentSource } from '../../../shared/content-sources.ts';
import { fieldsOf, finiteOrNull, integerOrNull, isOneOf, listOf, textOrNull } from '../../../shared/plain.ts';
import type { MergedContent, MergeReply, MergeRequest, SourceSpec } from '../../../shared/requests/authoring.ts';
import type { SealOutcome } from '../../documents/saving/checked-seal.ts';
import { type DraftBinding, draftBindingOf } from '../../gate/write-marks.ts';
import { stemOfPackage } from '../../packages/ids.ts';
import { readAnchor } from '../assembly/anchors.ts';
import type { Spec } from '../assembly/combine-fragments.ts';
import type { MergeMode } from '../assembly/merge-steps.ts';
import { readFrameAnchors, readSource } from '../sources/read-sources.ts';

/**
 * What readMerge makes of a request whose fields may have any shape. A field that cannot be used
 * becomes null, false, an empty list or the mode 'append', so reading a request gives no failure
 * of its own.
 */
export interface Merge {
  token: string;
  basedOn: string | null;
  mode: MergeMode;
  /** None for a request that only removes steps. A source of an unknown kind is null. */
  specs: Spec[];
  /** The specs carry their own places. Otherwise the one source goes where `mode` and `index` say. */
  anchored: boolean;
  /**
   * Not held against any range here, so whoever places the steps must cope with a place outside
   * the SOP.
   */
  index: number | null;
  /**
   * Without repeats or negative places, in the order sent. No upper limit is checked.
   */
  deleted: number[];
  asNewVersion: boolean;
  aiChangelog: boolean;
  binding: DraftBinding | null;
}

function readSpecs(request: unknown): Pick<Merge, 'specs' | 'anchored'> {
  const { mode, source: given, sources, frameAnchors } = fieldsOf<MergeRequest>(request);
  const specs = listOf(sources).map((spec) => fieldsOf<SourceSpec>(spec));
  // For 'replace' the list is passed over, and only the single source counts.
  if (mode !== 'replace' && specs.length > 0) {
    const read = ({ source, anchor }: (typeof specs)[number]) => ({
      source: readSource(source),
      anchor: readAnchor(anchor),
    });
    // An entry without a source drops out, but one of an unknown kind stays, as a null source, so
    // that building it can fail openly instead of leaving it out in silence.
    return { specs: specs.filter(({ source }) => source).map(read), anchored: true };
  }
  const anchors = readFrameAnchors(frameAnchors);
  const one = readSource(given);
  // The anchors of the request take the place of those that readSource found in the capture
  // itself, even when the request has none. An empty record of anchors still makes the request
  // anchored.
  const source: ContentSource | null = one?.kind === 'capture' ? { ...one, frameAnchors: anchors } : one;
  return { specs: given ? [{ source, anchor: null }] : [], anchored: one?.kind === 'capture' && !!anchors };
}

export function readMerge(token: string, request: unknown): Merge {
  const { basedOn, mode, index, delete_indices, versionMode } = fieldsOf<MergeRequest>(request);
  // An entry that gives null falls out through the empty array, while place 0 stays because ??
  // looks only for null and undefined. With the filter and the Set below, [3, 0, 3, -1] ends as
  // [3, 0].
  const places = listOf(delete_indices).flatMap((place) => integerOrNull(place) ?? []);
  return {
    token,
    basedOn: textOrNull(basedOn),
    mode: isOneOf(['insert', 'replace'], mode) ? mode : 'append',
    ...readSpecs(request),
    index: finiteOrNull(index),
    deleted: [...new Set(places.filter((place) => place >= 0))],
    asNewVersion: versionMode === 'newVersion',
    aiChangelog: fieldsOf(request).aiChangelog === true,
    binding: draftBindingOf(request),
  };
}

const FORK_NOTICE =
  'This SOP changed on another computer while Ostrel was working on it, so the result was kept beside it as a copy.';

/** What a change tells of itself. */
export type Report = Omit<MergedContent, 'ok' | 'slug'>;

/**
 * Call it once the seal is over: `fill` in replace.ts sets the report's version during the change,
 * and the spread copies what the report holds by then. A fork leaves the report out and answers
 * with the copy's id.
 */
export function replyFor(outcome: SealOutcome, report: Report): MergeReply {
  if (!outcome.ok) return outcome;
  const slug = stemOfPackage(outcome.pkg);
  if (outcome.forked) return { ok: true, id: outcome.id, slug, forked: true, forkNotice: FORK_NOTICE };
  return { ok: true, ...report, slug, framesDropped: outcome.dropped.length };
}
