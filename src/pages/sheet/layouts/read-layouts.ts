// The ways in which the steps of a sheet can be arranged.

export const READ_LAYOUTS = [
  { id: 'standard', label: 'Standard', title: 'One card per step, photo below the text' },
  { id: 'two-column', label: 'Two-Column', title: 'One card per step, text left and photo right' },
  { id: 'quadrant', label: 'Quadrant', title: 'Compact cards, two across' },
] as const;

export type ReadLayoutId = (typeof READ_LAYOUTS)[number]['id'];

export function readLayoutId(id: unknown): ReadLayoutId {
  return READ_LAYOUTS.find((layout) => layout.id === id)?.id ?? 'standard';
}
