// The room's requests. Each token is tested here, once, before it can become part of a path.

import { fieldsOf } from '../../shared/plain.ts';
import { failure } from '../../shared/reply.ts';
import type { LoadOptions } from '../../shared/requests/documents.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import { isValidSlug } from '../kit/safe-names.ts';
import type { Loader } from './loading/load.ts';
import type { BlankDrafts } from './removing/blank-drafts.ts';
import type { createSopDeleter } from './removing/delete-sop.ts';
import type { createBlankMaker } from './saving/create-blank.ts';
import type { OpenEdits } from './saving/open-edits.ts';
import { INVALID_ID } from './sentences.ts';
import type { DocumentService } from './service.ts';

interface Deps {
  loader: Loader;
  service: DocumentService;
  edits: OpenEdits;
  blankDrafts: BlankDrafts;
  createBlank: ReturnType<typeof createBlankMaker>;
  deleteSop: ReturnType<typeof createSopDeleter>;
}

/**
 * Handlers that take a token or slug answer a malformed one themselves, each in the reply shape
 * its own request uses, and call nothing further. Creating and saving hand the whole request on
 * instead.
 */
export function registerDocumentRequests(guardedHandle: GuardedHandle, deps: Deps): void {
  const { loader, service, edits, blankDrafts, createBlank, deleteSop } = deps;

  // Only a literal true allows a stale copy; a missing option or a truthy value such as 1 loads
  // with false.
  guardedHandle('document-load', (_message, token, options) =>
    isValidSlug(token) ? loader.load(token, fieldsOf<LoadOptions>(options).allowStale === true) : failure(INVALID_ID),
  );
  // The reply tells whether the token was well formed, not whether a load was running.
  guardedHandle('document-load-cancel', (_message, token) => {
    if (isValidSlug(token)) loader.cancel(token);
    return { ok: isValidSlug(token) };
  });
  guardedHandle('document-open-path', (_message, token) =>
    isValidSlug(token) ? loader.openPath(token) : failure(INVALID_ID),
  );

  guardedHandle('document-create-blank', (_message, request) => createBlank(request));
  guardedHandle('document-save', async (_message, request) => {
    // A forked save has landed under reply.id, which the page has not loaded, so that SOP's record
    // is fetched and sent along. If this load fails, the save still stands and its own reply goes
    // back unchanged.
    const reply = await service.writeEdit(request);
    if (!reply.ok || !reply.forked) return reply;
    const record = await loader.load(reply.id, false);
    return record.ok ? { ...reply, record } : reply;
  });

  guardedHandle('document-edit-begin', (_message, request) => {
    const { slug } = fieldsOf(request);
    return isValidSlug(slug) ? edits.begin(slug) : { ok: false, reason: 'no-file' };
  });
  // The answer waits until the edit has ended. A malformed slug can have no open edit, so it gets
  // the same ok.
  guardedHandle('document-edit-end', async (_message, request) => {
    const { slug } = fieldsOf(request);
    if (isValidSlug(slug)) await edits.end(slug);
    return { ok: true };
  });
  guardedHandle('document-edit-cancel', (_message, request) => {
    // Whatever the page sends as check is reduced to true or false before it is passed on.
    const { slug, check } = fieldsOf(request);
    return isValidSlug(slug) ? edits.cancel(slug, Boolean(check)) : { ok: false, reason: 'invalid' };
  });

  guardedHandle('document-delete', (_message, token) => (isValidSlug(token) ? deleteSop(token) : failure(INVALID_ID)));
  // A refused token reports kept: true, since nothing was discarded.
  guardedHandle('document-discard-blank', (_message, token) =>
    isValidSlug(token) ? blankDrafts.discard(token) : { ok: false, kept: true, error: INVALID_ID },
  );
}
