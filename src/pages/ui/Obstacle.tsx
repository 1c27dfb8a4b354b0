// Stands where content should be and says why it is not: what happened, and a button to go on.

import type { ReactNode } from 'react';
import { classes } from './classes.ts';
import { Icon, type IconShape } from './Icon.tsx';
import './Obstacle.css';

interface ObstacleProps {
  icon: IconShape;
  /** Something went wrong, as opposed to taking its time. */
  failed: boolean;
  title: string;
  message: string;
  children: ReactNode;
}

export function Obstacle({ icon, failed, title, message, children }: ObstacleProps) {
  return (
    <div className={classes('obstacle', failed && 'obstacle-failed')} role={failed ? 'alert' : 'status'}>
      <Icon of={icon} size={24} />
      <h2>{title}</h2>
      <p>{message}</p>
      {children}
    </div>
  );
}
