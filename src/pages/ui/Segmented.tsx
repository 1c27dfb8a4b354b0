// A choice of two or three in one outline. Radio buttons underneath, so the arrow keys move the choice.

import { useId } from 'react';
import { classes } from './classes.ts';
import { Icon, type IconShape } from './Icon.tsx';
import './Segmented.css';

interface SegmentedProps<Value> {
  /** Its name for screen readers. */
  label: string;
  value: Value;
  /** An option with an icon shows the icon alone, and its label as a tooltip. */
  options: readonly { value: Value; label: string; icon?: IconShape; title?: string }[];
  onChange(value: Value): void;
  className?: string;
}

export function Segmented<Value extends string>({ label, value, options, onChange, className }: SegmentedProps<Value>) {
  const name = useId();
  return (
    <div className={classes('segmented', className)} role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.value} title={option.icon ? option.label : option.title}>
          <input
            type="radio"
            name={name}
            aria-label={option.icon && option.label}
            checked={option.value === value}
            onChange={() => onChange(option.value)}
          />
          {option.icon ? <Icon of={option.icon} size={15} /> : option.label}
        </label>
      ))}
    </div>
  );
}
