// The drawings that several scenes share. Each has its middle at the origin.

import { memo } from 'react';
import type { Action } from '../script.ts';

/** The window in which the film's user works, and the spot in it where they click. */
export const TASK = Object.freeze({ width: 400, height: 235, target: { x: 56, y: 28 } });

export function Box({ w, h, r = 8, className = 'paper' }: { w: number; h: number; r?: number; className?: string }) {
  return <rect className={className} x={-w / 2} y={-h / 2} width={w} height={h} rx={r} />;
}

/** The four corners of a camera's frame. */
export function Brackets({ w, h }: { w: number; h: number }) {
  const corner = (sx: number, sy: number) => `M${(sx * w) / 2} ${sy * (h / 2 - 22)}v${sy * 22}h${-sx * 22}`;
  return <path className="marker-line" d={[corner(-1, -1), corner(1, -1), corner(-1, 1), corner(1, 1)].join('')} />;
}

export function Disc({ children }: { children: string | number }) {
  return (
    <>
      <circle className="marker" r="13" />
      <text className="disc-number" y="4.700">
        {children}
      </text>
    </>
  );
}

export const TargetFrame = () => <Box w={104} h={80} r={12} className="marker-line" />;

export function Motif({ of }: { of: Action['motif'] }) {
  if (of === 'folder')
    return (
      <path
        className="soft inked"
        d="M-31 19v-37a4 4 0 0 1 4-4h16l8 8h30a4 4 0 0 1 4 4v29a4 4 0 0 1-4 4h-54a4 4 0 0 1-4-4zM-31-6h62"
      />
    );
  if (of === 'switch') {
    return (
      <>
        <Box w={64} h={36} r={18} className="soft inked" />
        <circle className="ink" cx="-14" r="11" />
      </>
    );
  }
  return (
    <>
      <Box w={72} h={40} className="ink" />
      <path className="on-ink-line" d="M-13 0h26M5-8l8 8-8 8" />
    </>
  );
}

/** Without its frame, so that a crop can cut it anywhere. */
export const TaskContent = memo(() => (
  <>
    <path className="rule" d="M-200-90h400M-104-90v207" />
    <path className="dots" d="M-183-104h0M-171-104h0M-159-104h0" />
    <rect className="soft" x="-190" y="-53" width="76" height="20" rx="4" />
    <path className="words" d="M-181-69h44M-181-43h54M-181-17h36M-181 9h48M-181 35h30M-80-52h236" />
    <path className="heading" d="M-79-70h104" />
    <path className="words" d="M-80 8h30M-80 28h22M-80 48h28M163 8h18M163 28h18M163 48h18M-30-28h120M-30 84h76" />
  </>
));
