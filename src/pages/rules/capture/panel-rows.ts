// The rows of the panel that shows a draft: new material among the existing steps, in the order in which it is built.

import { counted } from '../../../shared/counted.ts';
import type { StepView } from '../../../shared/sop-view.ts';
import type { AiProcessDraft } from './draft.ts';
import { type StagedEntry, stagedKey } from './staged-order.ts';

/** The place of the existing step before which something stands; null for the end. */
export type Slot = number | null;

export interface EntryRow {
  type: 'entry';
  key: string;
  entry: StagedEntry;
  slot: Slot;
  /** Its place in the draft's order, and those of its neighbours in the same slot. */
  position: number;
  above: number | undefined;
  below: number | undefined;
  number: number;
}

export interface ExistingRow {
  type: 'existing';
  key: string;
  step: StepView;
  position: number;
  removed: boolean;
  /** Null for a removed step and for a section header. */
  number: number | null;
}

/** Where the user can have new material go. */
export interface SlotRow {
  type: 'slot';
  key: string;
  slot: Slot;
}

export type PanelRow = EntryRow | ExistingRow | SlotRow;

export function slotOf(entry: StagedEntry, { items }: AiProcessDraft, frameAnchors: Record<string, number>): Slot {
  return (entry.t === 'frame' ? frameAnchors[entry.k] : items.find(({ id }) => id === entry.id)?.anchor) ?? null;
}

export function panelRows(draft: AiProcessDraft, frameAnchors: Record<string, number>): PanelRow[] {
  const placed = draft.order.map((entry, position) => ({ entry, position }));
  const bySlot = Map.groupBy(placed, ({ entry }) => slotOf(entry, draft, frameAnchors));
  const rows: PanelRow[] = [];
  let number = 0;

  function addSlot(slot: Slot): void {
    if (draft.mode === 'resubmit') rows.push({ type: 'slot', key: `slot:${slot}`, slot });
    const group = bySlot.get(slot) ?? [];
    for (const [at, own] of group.entries()) {
      const neighbours = { above: group[at - 1]?.position, below: group[at + 1]?.position };
      rows.push({ type: 'entry', key: stagedKey(own.entry), slot, ...own, ...neighbours, number: ++number });
    }
  }

  for (const [position, step] of draft.referenceSteps.entries()) {
    addSlot(position);
    const removed = draft.deletedRefs.includes(position);
    const counts = !removed && !step.is_section_header;
    rows.push({ type: 'existing', key: `step:${position}`, step, position, removed, number: counts ? ++number : null });
  }
  addSlot(null);
  return rows;
}

/** The line between the panel's buttons. */
export function draftSummary({ mode, order, deletedRefs }: AiProcessDraft): string {
  if (mode === 'new') {
    if (order.length === 0) return 'Add screenshots, uploads, or notes';
    return `${counted(order.length, 'item')} · Ostrel structures them into steps`;
  }
  const counts = [order.length > 0 && `${order.length} new`, deletedRefs.length > 0 && `${deletedRefs.length} removed`];
  const said = counts.filter(Boolean).join(' · ');
  return said ? `${said} → the current version` : 'Add or remove steps to update this version';
}
