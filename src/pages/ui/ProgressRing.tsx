import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { clamp } from '../../shared/numbers.ts';
import { classes } from './classes.ts';
import { Icon } from './Icon.tsx';
import './ProgressRing.css';

interface ProgressRingProps {
  /** From 0 to 100. Without it the ring turns, unless it holds something. */
  pct?: number | null;
  size?: number;
  /** Whether the figure stands in the middle. */
  label?: boolean;
  done?: boolean;
  children?: ReactNode;
}

/** Decoration: the words beside it say how far the work is. */
export function ProgressRing({ pct = null, size = 40, label = true, done = false, children }: ProgressRingProps) {
  const turns = pct === null && !children;
  const arc = turns ? 25 : clamp(pct ?? 0, 0, 100);
  const circle = { cx: size / 2, cy: size / 2, r: size / 2 - 3, pathLength: 100 };
  const figure = label && pct !== null && (done ? <Icon of={Check} stroke={2} /> : `${Math.round(arc)}%`);
  return (
    <span className={classes('ring', turns && 'ring-turning', done && 'ring-done')} aria-hidden>
      <svg width={size} height={size} role="presentation">
        <circle {...circle} />
        <circle {...circle} className="ring-arc" strokeDasharray="100" strokeDashoffset={100 - arc} />
      </svg>
      <span>{children || figure}</span>
    </span>
  );
}
