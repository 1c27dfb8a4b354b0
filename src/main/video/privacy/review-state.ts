// The blurs of one review and which of its screens are read. It tests each operation of the page, numbers every
// change and hands it on as a patch. It finds nothing itself: the matcher writes into it through `update`.

import { errorMessage } from '../../../shared/errors.ts';
import { collapseSpaces, keyOf } from '../../../shared/find-words.ts';
import {
  joinedBlurs,
  MAX_BLURS,
  MAX_TEXT,
  type PrivacyOp,
  type ReviewBlur,
  type ReviewPatch,
  type ReviewSnapshot,
  SCREEN_MARKS,
  type ScreenMark,
} from '../../../shared/privacy-review.ts';
import { isBox } from '../../../shared/rects.ts';
import { failure } from '../../../shared/reply.ts';
import type { PrivacyOpReply } from '../../../shared/requests/video-privacy.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { toggle } from './toggle.ts';

/**
 * Each number of a box must stay below this, width and height included.
 */
const MAX_COORDINATE = 20_000;
export const NOT_AN_OPERATION = failure('That is not something the review can do.');

interface ReviewStateDeps {
  frames: readonly number[];
  hooks?: { added?(blur: ReviewBlur): void; view?(t: number): void };
  log?: LogLine;
  maxBlurs?: number;
}

/** What has happened since the last patch. */
function createChanges() {
  // A mark gets its key only when a screen earns it, because the number of keys tells whether
  // there is anything to send.
  const marks: Partial<Record<ScreenMark, number[]>> = {};
  // The sets hold the blurs themselves, so several changes to one blur before a flush go out once,
  // with its latest values.
  return { blurs: new Set<ReviewBlur>(), progress: new Set<ReviewBlur>(), marks, down: false };
}

/**
 * Null when nothing has changed, so that no revision is spent on it. A blur that goes out whole is
 * left out of the counts, and a patch without whole blurs is marked quiet.
 */
function patchOf({ blurs, progress, marks, down }: ReturnType<typeof createChanges>, rev: number): ReviewPatch | null {
  const counts = [...progress.difference(blurs)].map(({ id, checked, status }) => [id, { checked, status }] as const);
  if (blurs.size + counts.length + Object.keys(marks).length === 0 && !down) return null;
  return {
    rev,
    blurs: structuredClone([...blurs]),
    ...marks,
    ...(counts.length > 0 && { counts: Object.fromEntries(counts) }),
    ...(down && { down }),
    ...(blurs.size === 0 && { quiet: true }),
  };
}

export type ReviewState = ReturnType<typeof createReviewState>;

export function createReviewState({ frames: times, hooks = {}, log, maxBlurs = MAX_BLURS }: ReviewStateDeps) {
  const frames = new Set(times);
  // Removed blurs stay in here with `gone` set. That lets them be restored and keeps the numbering
  // by size from giving out an id twice.
  const blurs = new Map<string, ReviewBlur>();
  // Everything marked so far, for the snapshot; `changes.marks` has only what the next patch must
  // tell.
  const marked: Record<ScreenMark, number[]> = { read: [], unread: [], fast: [], unclear: [] };
  const listeners = new Set<(patch: ReviewPatch) => void>();
  let changes = createChanges();
  // `rev` counts every patch, `contentRev` holds the last one that carried whole blurs: after
  // patch 5 with a blur and two quiet ones they are 7 and 5.
  let [rev, contentRev, down] = [0, 0, false];

  const list = () => [...blurs.values()].filter(({ gone }) => !gone);
  const isFull = () => list().length >= maxBlurs;
  const fullSentence = `This review already holds ${maxBlurs} blurs, the most one import can.`;

  function flush(): ReviewPatch | null {
    const patch = patchOf(changes, rev + 1);
    if (!patch) return null;
    // Must come before the listeners are called: what they change then lands in the next patch
    // instead of being wiped, and a flush from inside one doesn't send this patch again.
    changes = createChanges();
    rev = patch.rev;
    if (!patch.quiet) contentRev = rev;
    // Runs over a copy, so that a listener added during the round isn't called with this patch. A
    // listener that throws doesn't keep it from the others.
    for (const listener of [...listeners]) guarded('listener', () => listener(patch));
    return patch;
  }

  function guarded(name: string, call: () => void): void {
    try {
      call();
    } catch (error) {
      log?.(`[video] review ${name} failed: ${errorMessage(error).slice(0, 120)}`);
    }
  }

  // Ends each successful change. The flush also takes along updates and marks that were waiting,
  // and the reply names the revision reached. With nothing to send the revision stays as it was.
  function done(changed: ReviewBlur[], blur?: ReviewBlur): PrivacyOpReply & { ok: true } {
    for (const each of changed) changes.blurs.add(each);
    flush();
    return { ok: true, rev, ...(blur && { blur: structuredClone(blur) }) };
  }

  // Given fields override the defaults, as they are spread last. The limit counts only blurs that
  // aren't removed, while the number in the id counts those too.
  function make(fields: Pick<ReviewBlur, 'kind'> & Partial<ReviewBlur>): PrivacyOpReply {
    if (isFull()) return failure(`${fullSentence} Continue with these, or remove some first.`);
    const blur: ReviewBlur = {
      id: `b${blurs.size + 1}`,
      on: true,
      here: {},
      spots: [],
      texts: [],
      items: [],
      text: null,
      t: null,
      box: null,
      status: 'matching',
      checked: 0,
      of: frames.size,
      unclear: false,
      gone: false,
      ...fields,
    };
    blurs.set(blur.id, blur);
    // Before the patch, so that the matcher's first findings travel with the blur.
    guarded('added', () => hooks.added?.(blur));
    return done([blur], blur);
  }

  function addBox({ t, box }: PrivacyOp): PrivacyOpReply {
    // x and y may be 0, width and height must be at least 2. NaN fails both comparisons. The size
    // of the picture plays no part.
    const fits = isBox(box) && box.every((value, at) => value >= (at < 2 ? 0 : 2) && value < MAX_COORDINATE);
    if (!fits || t === undefined || !frames.has(t)) return failure('Draw a box on one of the screens.');
    const [x, y, w, h] = box;
    const { round } = Math;
    return make({ kind: 'box', t, box: [round(x), round(y), round(w), round(h)], spots: [t], aimed: false });
  }

  function addText({ text: typed = '', words }: PrivacyOp): PrivacyOpReply {
    // Both limits apply to the text with its spaces collapsed, so " a " counts as one character.
    const text = collapseSpaces(typed);
    if (text.length < 2) return failure('Type at least two characters.');
    if (text.length > MAX_TEXT) {
      return failure(`That is ${text.length} characters. Blur at most ${MAX_TEXT} at a time, in parts.`);
    }
    // Looks at the texts of box blurs too, so typing a name that a box already covers adds
    // nothing. Removed blurs don't count.
    const holders = list().filter(({ texts }) => texts.some((other) => keyOf(other) === keyOf(text)));
    const [first] = holders;
    if (!first) return make({ kind: 'text', text, texts: [text], words: words === true });
    // Only blurs that are off or have exceptions in `here` need changing; the others would fill
    // the patch for nothing.
    const dimmed = holders.filter(({ on, here }) => !on || Object.keys(here).length > 0);
    for (const blur of dimmed) Object.assign(blur, { on: true, here: {} });
    return { ...done(dimmed, first), existing: true };
  }

  function switchBlur(blur: ReviewBlur | undefined, request: PrivacyOp): PrivacyOpReply {
    if (!blur || blur.gone) return failure('That blur is no longer here.');
    // Blurs that the shared code joins are switched together, so the whole row goes along.
    const row = joinedBlurs(list()).find((members) => members.includes(blur)) ?? [blur];
    const changed = toggle(blur, row, request, frames);
    // `toggle` gives either a finished refusal, which has `ok`, or the list of blurs that it
    // changed.
    return 'ok' in changed ? changed : done(changed, blur);
  }

  function restore(blur: ReviewBlur | undefined): PrivacyOpReply {
    if (!blur?.gone) return failure('That blur cannot be brought back.');
    return isFull() ? failure(fullSentence) : done([Object.assign(blur, { gone: false })], blur);
  }

  function op(request: PrivacyOp): PrivacyOpReply {
    const { id = '', t } = request;
    const blur = blurs.get(id);
    switch (request.op) {
      case 'add-box':
        return addBox(request);
      case 'add-text':
        return addText(request);
      case 'toggle':
        return switchBlur(blur, request);
      case 'remove':
        // Removing an unknown or already removed blur succeeds without a change, so a repeated
        // click does no harm.
        return done(blur && !blur.gone ? [Object.assign(blur, { gone: true })] : []);
      case 'restore':
        return restore(blur);
      case 'view':
        // Looking at a screen changes no blur; it only tells the hook, and an unknown time is
        // passed over.
        if (t !== undefined && frames.has(t)) guarded('view', () => hooks.view?.(t));
        return { ok: true, rev };
      default:
        return NOT_AN_OPERATION;
    }
  }

  /** With `quiet`, only the blur's progress is sent. Like the marks, it waits for the next flush. */
  function update(blur: ReviewBlur, change: Partial<ReviewBlur>, quiet = false): void {
    // Changes the stored blur in place. A quiet update sends only `checked` and `status`, so any
    // other field changed that way reaches the page no sooner than the next whole blur or
    // snapshot.
    (quiet ? changes.progress : changes.blurs).add(Object.assign(blur, change));
  }

  function markRead(t: number, how: Partial<Record<ScreenMark, boolean>> = {}): void {
    // The first reading of a screen stands: a second call adds no marks, not even different ones.
    if (!frames.has(t) || marked.read.includes(t)) return;
    for (const mark of SCREEN_MARKS.filter((each) => each === 'read' || how[each])) {
      marked[mark].push(t);
      // Screens can be read out of turn, so the full list is sorted again, while the patch just
      // adds the new time.
      marked[mark].sort((a, b) => a - b);
      changes.marks[mark] = [...(changes.marks[mark] ?? []), t];
    }
  }

  function markDown(): void {
    // Must look at `down` before it is set: only the first call puts the news into a patch.
    changes.down ||= !down;
    down = true;
  }

  function snapshot(): ReviewSnapshot {
    // A snapshot is exactly what its revision says.
    flush();
    const limits = { blurs: maxBlurs, text: MAX_TEXT };
    // Contains the removed blurs as well, with `gone` set. The copy keeps later changes out of it.
    return structuredClone({ rev, blurs: [...blurs.values()], ...marked, limits, ...(down && { down }) });
  }

  return {
    op,
    update,
    markRead,
    markDown,
    flush,
    snapshot,
    list,
    // Like `list`, this hands out the stored blurs themselves, so a change made to them without
    // `update` would not reach a patch.
    all: () => [...blurs.values()],
    isDown: () => down,
    rev: () => rev,
    contentRev: () => contentRev,
    counts: () => ({ blurs: list().length, matching: list().filter(({ status }) => status === 'matching').length }),
    // A new listener hears only of later patches and needs a snapshot for the state before them.
    subscribe(listener: (patch: ReviewPatch) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
