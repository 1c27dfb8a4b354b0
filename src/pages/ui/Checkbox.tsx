/*
 * Wraps a native checkbox and its tick in a label, so a click on the words toggles it too.
 */
import { Check } from 'lucide-react';
import type { ComponentProps } from 'react';
import { classes } from './classes.ts';
import { Icon } from './Icon.tsx';
import './Checkbox.css';

/**
 * `type` and `onChange` are left out because the other props are spread over the input last and
 * would replace its own.
 */
interface CheckboxProps extends Omit<ComponentProps<'input'>, 'type' | 'onChange' | 'children'> {
  label: string;
  /** Only screen readers get the label. */
  hideLabel?: boolean;
  checked: boolean;
  /**
   * Gets the new state; the box changes only once the caller passes it back as `checked`.
   */
  onChange(checked: boolean): void;
}

/**
 * `className` and `title` go to the label, so the tooltip covers the words as well.
 */
export function Checkbox({ label, hideLabel, onChange, className, title, ...input }: CheckboxProps) {
  return (
    <label className={classes('checkbox', className)} title={title}>
      <span className="checkbox-box">
        <input type="checkbox" onChange={(event) => onChange(event.target.checked)} {...input} />
        <Icon of={Check} size={11} stroke={2} />
      </span>
      <span className={hideLabel ? 'unseen' : undefined}>{label}</span>
    </label>
  );
}
