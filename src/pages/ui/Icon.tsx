// Line icons in the colour of their text, with the same stroke at every size.

import { createLucideIcon, type LucideIcon } from 'lucide-react';
import { classes } from './classes.ts';

export type IconShape = LucideIcon;

const GRID = 24;

interface IconProps {
  of: IconShape;
  size?: number;
  /** In pixels on screen. */
  stroke?: number;
  filled?: boolean;
  className?: string;
}

/** Decoration: the words beside it, or the label of its button, say what it means. */
export function Icon({ of: Shape, size = 16, stroke = 1.4, filled, className }: IconProps) {
  return (
    <Shape
      className={classes('icon', className)}
      size={size}
      strokeWidth={(stroke * GRID) / size}
      fill={filled ? 'currentColor' : 'none'}
      aria-hidden
    />
  );
}

export const ProcessIcon = createLucideIcon('process', [
  ['path', { key: 'lines', d: 'M10 6h10.5M10 12h10.5M10 18h6.5' }],
  ['circle', { key: 'first', cx: '4.6', cy: '6', r: '1.7', fill: 'currentColor', stroke: 'none' }],
  ['circle', { key: 'second', cx: '4.6', cy: '12', r: '1.7', fill: 'currentColor', stroke: 'none' }],
  ['circle', { key: 'third', cx: '4.6', cy: '18', r: '1.7', fill: 'currentColor', stroke: 'none' }],
]);

export const DuplicatesIcon = createLucideIcon('duplicates', [
  ['rect', { key: 'front', x: '3', y: '3', width: '12.5', height: '12.5', rx: '2.5' }],
  ['path', { key: 'back', d: 'M9 19.5v.5a1.5 1.5 0 0 0 1.5 1.5H20a1.5 1.5 0 0 0 1.5-1.5v-9.5A1.5 1.5 0 0 0 20 9h-.5' }],
]);

export const SettingsIcon = createLucideIcon('settings', [
  ['circle', { key: 'hub', cx: '12', cy: '12', r: '2.6' }],
  ['circle', { key: 'rim', cx: '12', cy: '12', r: '6.9' }],
  ['path', { key: 'straight', d: 'M12 5.1V2.4M12 21.6v-2.7M5.1 12H2.4M21.6 12h-2.7' }],
  ['path', { key: 'slanted', d: 'M7.1 7.1 5.2 5.2M18.8 18.8l-1.9-1.9M7.1 16.9l-1.9 1.9M18.8 5.2l-1.9 1.9' }],
]);
