// A fragment is a piece of SOP that is not yet part of any: steps, with their pictures in a working folder.

import type { ContentSource } from '../../../shared/content-sources.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import type { Failure } from '../../../shared/reply.ts';
import type { CaptureFragment as PictureFragment } from '../../capture/builds/fragments.ts';

export interface Fragment extends Omit<PictureFragment, 'document'> {
  document: StoredManifest;
  /** Of uploaded documents: how many of their pictures no step took. */
  imagesUnmatched?: number;
}

/**
 * "new" for the source that a new SOP begins with: only that one gives the SOP its details and its provenance. For "add"
 * the overview of a text says just what none of its steps does; for "replace" it takes the place of the SOP's own.
 */
export type Aim = 'new' | 'add' | 'replace';

/** What is missing is an answer; failures of a reader, the model or the disk are thrown. */
export type BuildFragment = (source: ContentSource | null, aim?: Aim) => Promise<Fragment | Failure>;
