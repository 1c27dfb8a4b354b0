import { clamp } from '../../shared/numbers.ts';
import './Progress.css';

/** `value` runs from 0 to 1, and is null while nobody can say. The sentence with the figures stands above it. */
export function Progress({ value, label }: { value: number | null; label: string }) {
  const percent = value === null ? undefined : Math.round(clamp(value, 0, 1) * 100);
  return (
    <div className="progress" role="progressbar" aria-label={label} aria-valuenow={percent}>
      <span style={{ width: `${percent ?? 20}%` }} />
    </div>
  );
}
