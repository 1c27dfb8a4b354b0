// One save of the open SOP: sending the record, and what the page makes of the reply.

import type { SaveReply } from '../../../shared/save.ts';
import type { EditPayload } from '../../../shared/sop-view.ts';
import { forkNoticeText } from '../../rules/save.ts';
import type { OpenSopStore } from './open-sop.ts';
import {
  adoptOwnSave,
  factsOf,
  leavesPicturesOut,
  stillUntouched,
  toSavePayload,
  type UntouchedFacts,
  withMovedFrames,
} from './payload.ts';
import type { EditorDoc } from './steps.ts';

const FAILURE_WITHOUT_WORDS = 'the file may be read-only or still syncing.';
export const NOTICE_MS = 12_000;

export interface DocumentWriter {
  saveDocument(id: string, data: EditPayload, finalize: boolean, basedOn?: string): Promise<SaveReply>;
}

export interface RoundDeps {
  openSop: OpenSopStore;
  writer: DocumentWriter;
  toast(message: string, durationMs?: number): void;
  /** What a save had to say beside its success. */
  tell(notices: string[]): void;
  refreshLibrary(): void;
  /** The record's pictures may have other files now. */
  onStored(sent: EditorDoc, stored: EditorDoc): void;
}

/** What saving knows about one opened record. It ends with that record, so a late reply cannot reach the next. */
export interface SaveMemory {
  readonly openNo: number;
  /** `updated_at` of the file on which the page's text stands. */
  basedOn: string | undefined;
  /** A record whose pictures the working copy is known to hold. */
  stored: EditorDoc | null;
  untouched: UntouchedFacts;
  failureShown: boolean;
  /** Why the last save failed, when the main process said so. */
  lastError: string | undefined;
  lastWarning: string | undefined;
  lastForkNotice: string | undefined;
  finalized: boolean;
  /** Notices for the next save that succeeds. */
  toTell: string[];
}

type Written = Extract<SaveReply, { ok: true }>;

export function saveMemoryFor(openNo: number, doc: EditorDoc): SaveMemory {
  return {
    openNo,
    basedOn: doc.updated_at || undefined,
    stored: doc,
    untouched: factsOf(doc),
    failureShown: false,
    lastError: undefined,
    lastWarning: undefined,
    lastForkNotice: undefined,
    finalized: false,
    toTell: [],
  };
}

/** True when the record was written. */
export async function saveRound(deps: RoundDeps, memory: SaveMemory, finalize: boolean): Promise<boolean> {
  const { openSop } = deps;
  const { activeId: id, activeDoc: sent, openNo } = openSop.get();
  if (openNo !== memory.openNo || !id || !sent) return false;
  const isOpen = () => openSop.get().openNo === openNo;

  memory.untouched = stillUntouched(memory.untouched, sent);
  const payload = toSavePayload(sent, memory.untouched, memory.stored);
  const reply = await send(deps, memory, id, payload, finalize);
  memory.lastError = reply.ok ? undefined : reply.error || undefined;
  if (!reply.ok) {
    // The edit may have been merged without being sealed.
    memory.stored = null;
    if (!memory.failureShown || !isOpen())
      deps.toast(`Couldn’t save: ${reply.error || FAILURE_WITHOUT_WORDS}`, NOTICE_MS);
    memory.failureShown = true;
    if (isOpen() && openSop.get().activeDoc === sent) openSop.markSaveFailed();
    return false;
  }
  if (!isOpen()) return true;

  noteWritten(deps, memory, sent, reply);
  if (reply.forked && leavesPicturesOut(payload)) {
    // The copy may have been made from somebody else's pictures: it gets the whole record with the next save.
    memory.stored = null;
    openSop.markDocEdited({ ...(openSop.get().activeDoc ?? sent) });
  }
  showOutcome(deps, memory, sent, reply);
  return true;
}

async function send(
  { writer }: RoundDeps,
  memory: SaveMemory,
  id: string,
  payload: EditPayload,
  finalize: boolean,
): Promise<SaveReply> {
  try {
    return await writer.saveDocument(id, payload, finalize, memory.basedOn);
  } catch (error) {
    console.error('Save failed:', error);
    // The file may have been written after all, and the next save must not take it for a colleague's.
    memory.basedOn = undefined;
    return { ok: false, error: '' };
  }
}

function noteWritten(
  { openSop, toast, tell, refreshLibrary }: RoundDeps,
  memory: SaveMemory,
  sent: EditorDoc,
  reply: Written,
) {
  memory.basedOn = reply.savedUpdatedAt ?? undefined;
  memory.stored = sent;
  memory.finalized ||= !reply.forked && reply.finalized === true;
  if (sent.title.trim()) openSop.setStoredTitle(sent.title);

  const notices = memory.toTell.splice(0);
  if (reply.warning && reply.warning !== memory.lastWarning) notices.push(reply.warning);
  memory.lastWarning = reply.warning;
  if (reply.forked) {
    if (memory.lastForkNotice !== reply.id) notices.unshift(forkNoticeText(reply));
    memory.lastForkNotice = reply.id;
    if (openSop.get().activeId !== reply.id) openSop.moveToCopy(reply.id);
    refreshLibrary();
  }
  // The toast that told of the failure may still be on screen.
  if (memory.failureShown && notices.length === 0) toast('Your changes are saved now.');
  memory.failureShown = false;
  // One toast: a second would replace the first before anybody has read it.
  if (notices.length > 0) tell(notices);
}

function showOutcome({ openSop, onStored }: RoundDeps, memory: SaveMemory, sent: EditorDoc, reply: Written) {
  const { activeDoc, isClosing } = openSop.get();
  const live = activeDoc ?? sent;
  const { record } = reply;
  if (live !== sent) {
    if (reply.forked && record) openSop.markDocEdited(withMovedFrames(live, sent, record));
    // Its pictures are just being covered for good, and would have to be covered again under their new names.
  } else if (!record || (isClosing && !reply.forked)) {
    openSop.markSaved({ ...sent, updated_at: reply.savedUpdatedAt ?? sent.updated_at });
  } else {
    memory.stored = adoptOwnSave(sent, record, Boolean(reply.dropped_tags?.length));
    onStored(sent, memory.stored);
    openSop.markSaved(memory.stored);
  }
}
