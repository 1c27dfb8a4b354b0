// A panel that comes in from the right, under the top bar. That bar stays live, so this is no modal dialog:
// the window makes the screen behind it inert, and the panel keeps the keys from it.

import { X } from 'lucide-react';
import { type ReactNode, useEffectEvent, useId, useLayoutEffect, useRef } from 'react';
import { IconButton } from './Button.tsx';
import { classes } from './classes.ts';
import { leaveField } from './leave-field.ts';
import './SidePanel.css';

interface SidePanelProps {
  title: string;
  className?: string;
  children: ReactNode;
  footer: ReactNode;
  onClose(): void;
}

export function SidePanel({ title, className, children, footer, onClose }: SidePanelProps) {
  const panel = useRef<HTMLDivElement>(null);
  const titleId = useId();

  // Screens listen on the window, which a key reaches only after the document.
  const keepKey = useEffectEvent((event: KeyboardEvent) => {
    event.stopPropagation();
    if (event.key !== 'Escape' || event.defaultPrevented || event.repeat) return;
    leaveField();
    onClose();
  });
  useLayoutEffect(() => {
    const element = panel.current;
    const opener = document.activeElement;
    document.addEventListener('keydown', keepKey);
    element?.focus({ preventScroll: true });
    return () => {
      document.removeEventListener('keydown', keepKey);
      const hasFocus = element?.contains(document.activeElement) || document.activeElement === document.body;
      if (hasFocus && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, []);

  return (
    <div className="side-panel-layer">
      <div className="side-panel-scrim" aria-hidden onClick={onClose} />
      <div
        ref={panel}
        className={classes('side-panel', className)}
        role="dialog"
        aria-labelledby={titleId}
        tabIndex={-1}
      >
        <div className="side-panel-head">
          <h2 id={titleId}>{title}</h2>
          <IconButton icon={X} label="Close" onClick={onClose} />
        </div>
        <div className="side-panel-body">{children}</div>
        <footer>{footer}</footer>
      </div>
    </div>
  );
}
