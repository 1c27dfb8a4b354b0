// Follows the selection in the transcript, snaps it to whole words, and says where the button that blurs them stands.

import { type RefObject, useEffect, useState } from 'react';
import { collapseSpaces } from '../../../../shared/find-words.ts';
import { MAX_TEXT } from '../../../../shared/privacy-review.ts';
import { useApp } from '../../../commands/context.ts';
import {
  cleanSelection,
  labelPoint,
  type PickPoint,
  pickPoint,
  snapToWords,
} from '../../../rules/privacy-review/selection.ts';

const REST_MS = 200;

/** The part of the selection that lies in the transcript. */
function selectedIn(transcript: HTMLElement, selection: Selection): Range | null {
  if (selection.isCollapsed) return null;
  // Cloned because the selection's own range is live: moving its ends would move what the user has
  // selected.
  const range = selection.getRangeAt(0).cloneRange();
  const [startsIn, endsIn] = [transcript.contains(range.startContainer), transcript.contains(range.endContainer)];
  if (!startsIn) range.setStart(transcript, 0);
  if (!endsIn) range.setEnd(transcript, transcript.childNodes.length);
  // At least one end must lie inside. A selection that starts above the transcript and ends below
  // it gives null, although it covers all of it.
  return startsIn || endsIn ? range : null;
}

function snap(range: Range): void {
  // The offsets are read before either end moves, so the second snap still works from what the
  // user selected. Within one text node both offsets are passed on; across two nodes, the first is
  // taken to its end and the last from its beginning. An end that is not in a text node stays put.
  const { startContainer: first, startOffset, endContainer: last, endOffset } = range;
  const isOnePiece = first === last;
  if (first instanceof Text)
    range.setStart(first, snapToWords(first.data, startOffset, isOnePiece ? endOffset : first.length)[0]);
  if (last instanceof Text) range.setEnd(last, snapToWords(last.data, isOnePiece ? startOffset : 0, endOffset)[1]);
}

/** The end that the user moves stays the one that moves. */
function select(selection: Selection, range: Range): void {
  const now = selection.getRangeAt(0);
  // Nothing is set when both ends already match. Setting the selection can fire selectionchange,
  // which would lead to another read.
  if ([Range.START_TO_START, Range.END_TO_END].every((how) => range.compareBoundaryPoints(how, now) === 0)) return;
  const { startContainer, startOffset, endContainer, endOffset } = range;
  if (selection.direction === 'backward')
    selection.setBaseAndExtent(endContainer, endOffset, startContainer, startOffset);
  else selection.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);
}

function selectionText(range: Range): string {
  // This is a copy, so the time stamps are removed from the text only and stay on the page. The
  // added space keeps the last word of one paragraph from running into the first of the next.
  const content = range.cloneContents();
  for (const stamp of content.querySelectorAll('time')) stamp.remove();
  for (const paragraph of content.querySelectorAll('p')) paragraph.append(' ');
  return collapseSpaces(content.textContent);
}

/** Calls `read` at once when a drag has ended, and when a selection made in another way has come to rest. */
function watchSelection(
  transcript: HTMLElement,
  read: (afterMs: number, isSettled: boolean) => void,
  hide: () => void,
) {
  // One signal serves all the listeners, so a single abort removes them together.
  const watching = new AbortController();
  const options = { capture: true, signal: watching.signal };
  let isPressed = false;
  function release(): void {
    if (isPressed) read(0, true);
    isPressed = false;
  }
  function press({ target }: PointerEvent): void {
    // Only a press that begins in the transcript counts as a drag; its release may happen anywhere
    // in the document. A press inside .privacy-pick leaves the pick standing, and any other press
    // hides it.
    isPressed = target instanceof Node && transcript.contains(target);
    if (!(target instanceof Element && target.closest('.privacy-pick'))) hide();
  }
  document.addEventListener('pointerdown', press, options);
  document.addEventListener('pointerup', release, options);
  document.addEventListener('pointercancel', release, options);
  // A move with no button down means that the release was missed, so it ends the drag. Without a
  // drag, release does nothing.
  document.addEventListener('pointermove', ({ buttons }) => buttons === 0 && release(), options);
  // During a drag the changes are ignored, as the release reads the result. Otherwise each change
  // starts the wait of REST_MS anew.
  document.addEventListener('selectionchange', () => isPressed || read(REST_MS, false), options);
  document.addEventListener('keydown', ({ key }) => key === 'Escape' && hide(), options);
  // The pick's place comes from the rectangles in the window, which scrolling shifts, so it is
  // worked out again without waiting.
  transcript.addEventListener('scroll', () => isPressed || read(0, false), options);
  return () => watching.abort();
}

export function usePickedWords(box: RefObject<HTMLElement | null>, toast: (message: string) => void) {
  const { clock } = useApp();
  const [pick, setPick] = useState<PickPoint | null>(null);

  useEffect(() => {
    const [transcript, selection] = [box.current, getSelection()];
    if (!transcript || !selection) return;
    let cancel = () => {};

    const readSelection = (isSettled: boolean) => {
      const range = selectedIn(transcript, selection);
      if (range) {
        // Snapping comes first, so that the visible selection, the text and the button's place all
        // come from the same whole words.
        snap(range);
        select(selection, range);
      }
      const selected = range ? selectionText(range) : '';
      const text = cleanSelection(selected);
      const next = range &&
        text && { text, ...labelPoint(range.getBoundingClientRect(), transcript.getBoundingClientRect()) };
      setPick((previous) => (next ? pickPoint(previous, next, isSettled) : null));
      // The length is that of the text before cleanSelection. The toast waits for the end of a
      // drag, so scrolling or selecting by keyboard does not raise it.
      if (!next && isSettled && selected.length > MAX_TEXT) {
        toast(`That is more than ${MAX_TEXT} characters. Select fewer words at a time.`);
      }
    };
    function read(afterMs: number, isSettled: boolean): void {
      // Any waiting read is dropped first, so at most one timer is pending and an older one cannot
      // overwrite a newer result.
      cancel();
      if (afterMs > 0) cancel = clock.after(afterMs, () => readSelection(isSettled));
      else readSelection(isSettled);
    }
    function hide(): void {
      cancel();
      setPick(null);
    }
    const stop = watchSelection(transcript, read, hide);
    return () => {
      stop();
      cancel();
    };
  }, [box, clock, toast]);

  /** Ends the selection, and answers its words. */
  function take({ text }: PickPoint): string {
    setPick(null);
    getSelection()?.removeAllRanges();
    return text;
  }
  return { pick, take };
}
