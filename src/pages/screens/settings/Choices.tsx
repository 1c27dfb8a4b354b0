// A list of large buttons in a dialog, each a name with a line below it.

import type { ComponentProps, ReactNode } from 'react';
import { classes } from '../../ui/classes.ts';
import './Choices.css';

export function Choices({ children }: { children: ReactNode }) {
  return <div className="choices">{children}</div>;
}

export function Choice({
  name,
  danger,
  children,
  ...button
}: ComponentProps<'button'> & { name: string; danger?: boolean }) {
  return (
    <button type="button" className={classes('choice', danger && 'choice-danger')} {...button}>
      <span className="choice-name">{name}</span>
      <span className="choice-line">{children}</span>
    </button>
  );
}
