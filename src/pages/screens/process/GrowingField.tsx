// A text that is typed in where it stands. It takes its font from its place and grows with its content.

import type { ComponentProps } from 'react';
import { classes } from '../../ui/classes.ts';
import { joinLines, refuseEnter } from '../../ui/one-line.ts';

interface GrowingFieldProps extends Omit<ComponentProps<'textarea'>, 'onChange'> {
  label: string;
  onChange(text: string): void;
  /** It still wraps, but holds no line break. */
  oneLine?: boolean;
}

export function GrowingField({ label, onChange, oneLine, className, ...rest }: GrowingFieldProps) {
  return (
    <textarea
      className={classes('process-text', className)}
      rows={1}
      aria-label={label}
      autoComplete="off"
      onChange={({ target }) => {
        if (oneLine) joinLines(target);
        onChange(target.value);
      }}
      onKeyDown={oneLine ? refuseEnter : undefined}
      {...rest}
    />
  );
}
