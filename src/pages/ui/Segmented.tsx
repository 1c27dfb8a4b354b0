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
  options: readonly { value: Value; label: string; icon?: IconShape; title?: string; disabled?: boolean }[];
  /** Shows the labels beside the icons. */
  worded?: boolean;
  onChange(value: Value): void;
  className?: string;
}

export function Segmented<Value extends string>(props: SegmentedProps<Value>) {
  const { label, value, options, worded, onChange, className } = props;
  const name = useId();
  return (
    <div className={classes('segmented', worded && 'segmented-worded', className)} role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.value} title={option.icon && !worded ? option.label : option.title}>
          <input
            type="radio"
            name={name}
            aria-label={option.icon && option.label}
            checked={option.value === value}
            disabled={option.disabled}
            onChange={() => onChange(option.value)}
          />
          {option.icon && <Icon of={option.icon} size={15} />}
          {(worded || !option.icon) && option.label}
        </label>
      ))}
    </div>
  );
}
