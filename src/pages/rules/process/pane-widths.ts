// How the step list, the preview and the history share the window.

export const PANES = Object.freeze({ minLeft: 380, minRight: 420, divider: 10, rail: 340, railBesideFrom: 1500 });

export const historyRailMode = (windowWidth: number) => (windowWidth >= PANES.railBesideFrom ? 'side' : 'overlay');

/** `wanted` is null until the divider is dragged. */
export function clampLeftWidth(wanted: number | null, windowWidth: number, railBeside = false): number {
  const shared = windowWidth - (railBeside ? PANES.rail : 0);
  const room = shared - PANES.divider - PANES.minRight;
  return Math.min(room, Math.max(PANES.minLeft, wanted ?? Math.round(shared / 3)));
}
