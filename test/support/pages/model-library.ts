// The main process's side of saving as a model in memory: files, working copies with their baselines, verdicts,
// kept copies and edit snapshots. Requests wait in a queue, so that a test decides when each runs and is answered.

import type { BridgeKit } from '../../../src/shared/bridge-kit.ts';
import { failure } from '../../../src/shared/reply.ts';
import type { EditCancelReply, LoadReply } from '../../../src/shared/requests/documents.ts';
import type { SaveReply, SaveRequest } from '../../../src/shared/save.ts';
import type { DocumentView, StepView } from '../../../src/shared/sop-view.ts';
import { fakeStep } from './sample-library.ts';

/** A file is never changed in place: being the same record stands for having the same signature. */
interface WorkingCopy {
  /**
   * Can be ahead of the baseline: a save that ends as 'not sealed' changes these but writes no
   * file.
   */
  steps: StepView[];
  /**
   * The file record this copy was last loaded from or written as. Once `files` holds another
   * object, someone else has written.
   */
  baseline: DocumentView;
  /**
   * Tells `cancel` whether the file's present state came from a save here.
   */
  origin: 'open' | 'save';
}

/**
 * 'refused' and 'request lost' stop a request before it runs. 'not sealed' lets a save update the
 * working copy but not the file. 'reply lost' carries everything out and drops only the answer.
 */
export type Mishap = 'none' | 'refused' | 'not sealed' | 'request lost' | 'reply lost';

interface Request {
  channel: string;
  run(mishap: Mishap): unknown;
  answer: PromiseWithResolvers<unknown>;
}

const NO_REPLY = new Error('No reply');

export function modelLibrary(initial: DocumentView[]) {
  const files = new Map(initial.map((doc) => [doc.id ?? '', doc]));
  const working = new Map<string, WorkingCopy>();
  // `before` stays unset until the first save after the edit began, so its absence means there is
  // nothing to undo.
  const snapshots = new Map<string, { before?: DocumentView }>();
  // Slugs whose save went into a separate copy; loading the slug again clears the mark.
  const forked = new Set<string>();
  // Feeds both the `updated_at` stamps and the ids of kept copies.
  let writes = 0;
  let lostAReply = false;

  function write(doc: DocumentView): DocumentView {
    // The new object is what makes older baselines stop matching.
    const written = { ...doc, updated_at: `t${++writes}` };
    files.set(written.id ?? '', written);
    return written;
  }

  function load(token: string): LoadReply {
    const file = files.get(token);
    if (!file) return failure('Document not found');
    forked.delete(token);
    const old = working.get(token);
    // Loading drops unwritten steps. The origin survives only if the file is still the old
    // baseline, so reloading after one's own save does not block a later cancel.
    working.set(token, { steps: file.steps, baseline: file, origin: old?.baseline === file ? old.origin : 'open' });
    return { ...file, steps: file.steps.map((step) => ({ ...step })) };
  }

  function save({ slug, data, basedOn }: SaveRequest, mishap: Mishap): SaveReply {
    // A save without a working copy opens the file first. If that fails there is still no copy,
    // hence the check below.
    if (!working.has(slug)) load(slug);
    const copy = working.get(slug);
    if (!copy) return failure('Document not found.');
    const stored = new Map(copy.steps.map((step) => [step.id, step.image_data]));
    copy.steps = data.steps.map(({ id, instruction, image_data, photo_removed }, index) => {
      // A picture that was sent wins; otherwise a removed one becomes null; otherwise the working
      // copy's picture for the same step id stays. A step with an unknown id gets null.
      const picture = image_data ?? (photo_removed ? null : (stored.get(id ?? '') ?? null));
      return fakeStep({ id: id ?? '', instruction: instruction ?? '', image_data: picture }, index);
    });
    // Comes after the steps are replaced, so a retry that leaves out the pictures still finds them
    // in the working copy.
    if (mishap === 'not sealed') return failure('The file is busy.');

    const { baseline, steps } = copy;
    // Either the page built on another state than this baseline, or the file has been replaced or
    // removed since.
    const diverged =
      (basedOn !== undefined && basedOn !== baseline.updated_at) || files.get(baseline.id ?? '') !== baseline;
    // `writes` is read before `write` raises it: after four writes the copy is "copy-4", stamped
    // "t5".
    const id = diverged ? `copy-${writes}` : (baseline.id ?? '');
    const snapshot = snapshots.get(id);
    // Only the first save fills `before`, so cancelling returns to the state before the whole edit
    // and not to the last save.
    if (snapshot) snapshot.before ??= baseline;
    // The baseline now shares the `steps` array with the working copy, which `endEdit` relies on.
    // After a fork it also carries the copy's id, so further saves under the old slug aim at the
    // copy.
    copy.baseline = write({ ...baseline, id, steps });
    copy.origin = 'save';
    const wrote = {
      ok: true,
      id,
      step_count: steps.length,
      savedUpdatedAt: copy.baseline.updated_at,
      record: { ...copy.baseline, steps: steps.map((step) => ({ ...step, image_data: null })) },
    } as const;
    if (diverged) {
      forked.add(slug);
      // Gives the copy a working copy under its own id, since the page gets that id as its new
      // slug.
      load(id);
    }
    return diverged ? { ...wrote, forked: true, slug: id, forkNotice: '' } : wrote;
  }

  function cancel(slug: string, check: boolean): EditCancelReply {
    const [before, file, copy] = [snapshots.get(slug)?.before, files.get(slug), working.get(slug)];
    if (!before) return { ok: true, changed: false };
    if (forked.has(slug)) return { ok: false, reason: 'kept-copy' };
    if (!file) return { ok: false, reason: 'gone' };
    // Undoing is allowed only while the file is the very record that a save here produced;
    // otherwise it would wipe out someone else's write.
    if (copy?.baseline !== file || copy.origin !== 'save') return { ok: false, reason: 'changed-elsewhere' };
    if (check) return { ok: true, changed: true };
    // Puts the old record back directly. Going through `write` would give it a new stamp and a new
    // identity.
    files.set(slug, before);
    working.delete(slug);
    snapshots.delete(slug);
    return { ok: true, changed: true, restored: true };
  }

  function endEdit(slug: string) {
    const copy = working.get(slug);
    snapshots.delete(slug);
    // The arrays differ only when a save stopped before the file was written. Those steps are
    // dropped, so the next load or save starts from the file.
    if (copy && copy.steps !== copy.baseline.steps) working.delete(slug);
  }

  const handlers = {
    'document-load': load,
    'document-save': save,
    'document-edit-begin': ({ slug }: { slug: string }) => void snapshots.set(slug, {}),
    'document-edit-end': ({ slug }: { slug: string }) => endEdit(slug),
    'document-edit-cancel': ({ slug, check }: { slug: string; check: boolean }) => cancel(slug, check),
  };
  const waiting: Request[] = [];
  // A request passes through two queues: `waiting` until `runNext` carries it out, then here until
  // `deliver` settles its promise.
  const replies: (() => void)[] = [];
  const listeners: ((channel: string, value: unknown) => void)[] = [];

  const kit: BridgeKit = {
    async ask(channel, argument) {
      const handler = Reflect.get(handlers, channel);
      // A channel the model does not know is answered at once and never queued.
      if (!handler) return failure('Not in the model.');
      const answer = Promise.withResolvers<unknown>();
      waiting.push({ channel, answer, run: (mishap) => handler(argument, mishap) });
      return answer.promise;
    },
    tell(channel, value) {
      for (const listener of listeners) listener(channel, value);
    },
    listen: () => () => {},
    publish() {},
    pathOfFile: async () => '',
  };

  return {
    kit,
    files,
    write,
    onTold: (listener: (channel: string, value: unknown) => void) => void listeners.push(listener),
    knows: (token: string) => files.has(token) || working.has(token),
    lostAReply: () => lostAReply,
    isBusy: () => waiting.length + replies.length > 0,
    /** Requests run in the order they came, as under the folder's lock. */
    runNext(wanted: Mishap) {
      const request = waiting.shift();
      if (!request) return;
      const { channel, answer, run } = request;
      // Only loads and saves can go wrong; for other channels the wanted mishap is ignored.
      const mishap = channel === 'document-save' || channel === 'document-load' ? wanted : 'none';
      const reply = mishap === 'refused' || mishap === 'request lost' ? failure('Not now.') : run(mishap);
      // Stays true once set, and only a save that ran counts.
      lostAReply ||= mishap === 'reply lost' && channel === 'document-save';
      // The reply was worked out when the request ran, so later requests do not alter its outcome.
      // Both kinds of loss reject the promise.
      replies.push(() => (mishap.endsWith('lost') ? answer.reject(NO_REPLY) : answer.resolve(reply)));
    },
    /** Replies arrive in any order; `which` is a fraction. */
    deliver(which: number) {
      // With three replies, 0.5 picks index 1. `which` must stay below 1, because 1 itself points
      // past the end and delivers nothing.
      replies.splice(Math.floor(which * replies.length), 1)[0]?.();
    },
  };
}
