// The room in which text and files become steps: for a new SOP, at chosen places of an existing one, or as its next
// version. What does the work is loaded with the first request.

import { BLANK_TITLE } from '../../shared/manifest.ts';
import { fieldsOf, listOf } from '../../shared/plain.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import type { AuthoringSurroundings } from './surroundings.ts';

const UNTITLED = 'Untitled';

export function registerAuthoringRequests(handle: GuardedHandle, around: AuthoringSurroundings): void {
  const newSop = async (request: unknown, sources: unknown[], defaultTitle: string) =>
    (await import('./new-sops.ts')).buildNewSop(around, request, sources, defaultTitle);

  handle('capture-text', (_, request) => newSop(request, [{ kind: 'text', text: fieldsOf(request).input }], UNTITLED));
  handle('capture-upload', (_, request) =>
    newSop(request, [{ kind: 'files', files: fieldsOf(request).files }], UNTITLED),
  );
  handle('capture-build-mixed', (_, request) => newSop(request, listOf(fieldsOf(request).sources), BLANK_TITLE));
  handle('document-merge-content', async (_, request) =>
    (await import('./revising/merge-content.ts')).mergeContent(around, request),
  );
}
