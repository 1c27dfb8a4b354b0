// A new SOP with nothing in it, for somebody who wants to start by typing.

import { errorMessage } from '../../../shared/errors.ts';
import { BLANK_TITLE } from '../../../shared/manifest.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import type { CreateBlankRequest, NewDocument } from '../../../shared/requests/documents.ts';
import type { BlankDrafts } from '../removing/blank-drafts.ts';
import { sentenceFor } from '../sentences.ts';
import type { DocumentService } from '../service.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';

export function createBlankMaker(
  { preferences, log }: DocumentsSurroundings,
  service: DocumentService,
  drafts: BlankDrafts,
) {
  // Takes the request as unknown and reads just author and department from it, each passed through
  // `textOr`. An error while writing is logged and answered as a failure with a sentence for the
  // user, so the caller gets a reply instead of an exception.
  return async function createBlank(request: unknown): Promise<Reply<NewDocument>> {
    const { author, department } = fieldsOf<CreateBlankRequest>(request);
    try {
      // An empty working language also falls back to "en", because `||` is used and not `??`.
      const placed = await service.writeNew({
        title: BLANK_TITLE,
        author: textOr(author),
        department: textOr(department),
        overview: '',
        steps: [],
        warnings: [],
        tags: [],
        authoring_language: preferences().working_language || 'en',
        original_frames: [],
        frames_dir: '',
      });
      // Noted only once the SOP has been written, so a failed write leaves no id behind; a held
      // one is not noted.
      if (!placed.held) drafts.add(placed.id);
      return { ok: true, ...placed, title: BLANK_TITLE };
    } catch (error) {
      log(`[create-blank] failed: ${errorMessage(error)}`);
      return failure(sentenceFor(error, 'create'));
    }
  };
}
