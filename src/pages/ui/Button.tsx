// The one button. Ink is the next step, soft the others, quiet stands in bars; a link sits in a line of text.

import type { ComponentProps } from 'react';
import { classes } from './classes.ts';
import { Icon, type IconShape } from './Icon.tsx';
import './Button.css';

export interface ButtonProps extends ComponentProps<'button'> {
  /** `danger` offers a destructive action, `destroy` confirms it. */
  kind?: 'ink' | 'soft' | 'quiet' | 'danger' | 'destroy' | 'link';
  size?: 'small' | 'normal' | 'large';
  icon?: IconShape;
  /** The word shown while its work runs ("Saving…"). Meanwhile it takes no clicks, but keeps the focus. */
  busy?: string | false;
}

export function Button({
  kind = 'soft',
  size = 'normal',
  icon,
  busy,
  className,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      className={classes('button', `button-${kind}`, `button-${size}`, className)}
      aria-disabled={busy ? true : undefined}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      {...rest}
    >
      {icon && <Icon of={icon} size={size === 'small' ? 14 : 16} />}
      {busy ? (
        <span className="button-working">
          <span aria-hidden>{children}</span>
          <span>{busy}</span>
        </span>
      ) : (
        children
      )}
    </button>
  );
}

interface IconButtonProps extends Omit<ButtonProps, 'children' | 'busy'> {
  icon: IconShape;
  /** Its tooltip and its name for screen readers. */
  label: string;
}

export function IconButton({ label, className, ...rest }: IconButtonProps) {
  return (
    <Button kind="quiet" className={classes('button-square', className)} title={label} aria-label={label} {...rest} />
  );
}
