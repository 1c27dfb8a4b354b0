// The small labels: a count, a word on a tinted ground, the number of a step.

import type { ComponentProps } from 'react';
import { classes } from './classes.ts';
import './Badges.css';

type TintedProps<Tone = never> = ComponentProps<'span'> & { tone?: Tone };

export function Badge({ tone, className, ...rest }: TintedProps<'marker' | 'ink' | 'process'>) {
  return <span className={classes('badge', tone && `badge-${tone}`, className)} {...rest} />;
}

export function Chip({ tone, className, ...rest }: TintedProps<'marker' | 'warn' | 'process'>) {
  return <span className={classes('chip', tone && `chip-${tone}`, className)} {...rest} />;
}

export function Disc({ className, ...rest }: ComponentProps<'span'>) {
  return <span className={classes('disc', className)} {...rest} />;
}
