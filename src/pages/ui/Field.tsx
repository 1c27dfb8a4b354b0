// What you type in: a line of text with a dark edge, its label above and its refusal below.

import { type ComponentProps, type ReactNode, useId } from 'react';
import { classes } from './classes.ts';
import { ErrorLine } from './ErrorLine.tsx';
import { Icon, type IconShape } from './Icon.tsx';
import './Field.css';

export interface FieldProps extends Omit<ComponentProps<'input'>, 'size' | 'onChange' | 'value'> {
  label: string;
  /** Only screen readers get the label. */
  hideLabel?: boolean;
  value: string;
  onChange(value: string): void;
  size?: 'normal' | 'large';
  icon?: IconShape;
  /** Stands inside the box, after the text. */
  after?: ReactNode;
  error?: string | null;
}

export function Field({
  label,
  hideLabel,
  onChange,
  size = 'normal',
  icon,
  after,
  error,
  className,
  ...input
}: FieldProps) {
  const id = useId();
  const errorId = `${id}-error`;
  return (
    <div className={classes('field', className)}>
      <label className={hideLabel ? 'unseen' : 'field-label'} htmlFor={id}>
        {label}
      </label>
      <div className={classes('field-box', `field-${size}`)}>
        {icon && <Icon of={icon} size={14} />}
        <input
          id={id}
          aria-invalid={error ? true : undefined}
          aria-describedby={error ? errorId : undefined}
          onChange={(event) => onChange(event.target.value)}
          {...input}
        />
        {after}
      </div>
      <ErrorLine id={errorId} error={error} />
    </div>
  );
}
