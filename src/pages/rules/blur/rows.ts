// The rows of "Your blurs": one list for the capture's blurs, those of the SOP that it adds to, and texts that wait.

import { keyOf } from '../../../shared/find-words.ts';
import type { BlurRow } from '../../../shared/requests/step-blur.ts';

export const QUEUED_BLUR_WAITING = 'Blurred on each screenshot you take';

export interface BlurPanelRow extends BlurRow {
  /** Its ids in the two sessions, where it is in them. */
  capId?: string;
  sopId?: string;
  /** The typed text, while there is no capture session to take it. */
  queued?: string;
}

export const sameBlurText = (a: string, b: string): boolean => keyOf(a) === keyOf(b);

export function mergeBlurRows(
  capture: readonly BlurRow[],
  sop: readonly BlurRow[],
  queued: readonly string[],
): BlurPanelRow[] {
  const untaken = new Set(sop);
  function take(label: string): BlurRow | undefined {
    const twin = untaken.values().find((row) => row.kind === 'text' && sameBlurText(row.label, label));
    if (twin) untaken.delete(twin);
    return twin;
  }

  const ofCapture = capture.map((row): BlurPanelRow => {
    const twin = row.kind === 'text' ? take(row.label) : undefined;
    const both = twin && { steps: [...row.steps, ...twin.steps], matching: row.matching || twin.matching };
    return { ...row, ...both, capId: row.id, sopId: twin?.id };
  });
  const waiting = queued.map((text): BlurPanelRow => {
    const twin = take(text);
    const alone = { kind: 'text', mode: 'everywhere', on: true, matching: false, pending: null } as const;
    return {
      ...alone,
      steps: [],
      ...twin,
      id: `queued:${text}`,
      label: text,
      texts: [text],
      queued: text,
      sopId: twin?.id,
    };
  });
  return [...ofCapture, ...waiting, ...[...untaken].map((row) => ({ ...row, id: `sop:${row.id}`, sopId: row.id }))];
}

/** The next one in that direction, round the ends. */
export function cycleItem<Item>(list: readonly Item[], current: Item | undefined, direction: 1 | -1): Item | undefined {
  const at = current === undefined ? -1 : list.indexOf(current);
  return at === -1 ? list.at(direction < 0 ? -1 : 0) : list.at((at + direction) % list.length);
}

export function placeCounterText(places: readonly string[], current = ''): string {
  return `${Math.max(0, places.indexOf(current)) + 1} of ${places.length}`;
}
