import type { ReactNode } from 'react';
import { classes } from './classes.ts';
import { Modal } from './Modal.tsx';
import './FullWindow.css';

/** A gate: the bare desk over the whole window. It leaves only through its own buttons. */
export function FullWindow({ label, className, children }: { label: string; className?: string; children: ReactNode }) {
  return (
    <Modal className={classes('gate', className)} aria-label={label}>
      {children}
    </Modal>
  );
}
