import { clamp } from '../../shared/numbers.ts';
import './Progress.css';

/** A bar for work of known length; `value` runs from 0 to 1. The sentence with the figures stands above it. */
export function Progress({ value, label }: { value: number; label: string }) {
  const percent = Math.round(clamp(value, 0, 1) * 100);
  return (
    <div className="progress" role="progressbar" aria-label={label} aria-valuenow={percent}>
      <span style={{ width: `${percent}%` }} />
    </div>
  );
}
