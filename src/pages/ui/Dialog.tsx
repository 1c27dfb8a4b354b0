import { type ReactNode, useId } from 'react';
import { classes } from './classes.ts';
import { ErrorLine } from './ErrorLine.tsx';
import { Modal } from './Modal.tsx';
import './Dialog.css';

interface DialogProps {
  title: string;
  description?: ReactNode;
  children?: ReactNode;
  error?: string | null;
  /** In the order cancel, extra, confirm. */
  buttons: ReactNode;
  /** For a dialog with a list. */
  wide?: boolean;
  /** Its request is under way: it cannot be dismissed. */
  busy?: boolean;
  role?: 'alertdialog';
  className?: string;
  onCancel(): void;
}

/** The usual box on the scrim: a title, a sentence or two, and buttons at the right. */
export function Dialog({
  title,
  description,
  children,
  error,
  buttons,
  wide,
  busy,
  role,
  className,
  onCancel,
}: DialogProps) {
  const id = useId();
  return (
    <Modal
      className={classes('dialog', wide && 'dialog-wide', className)}
      role={role}
      aria-labelledby={`${id}-title`}
      aria-describedby={description ? `${id}-description` : undefined}
      onCancel={busy ? undefined : onCancel}
    >
      <h2 className="dialog-title" id={`${id}-title`}>
        {title}
      </h2>
      {description && (
        <p className="dialog-description" id={`${id}-description`}>
          {description}
        </p>
      )}
      {children && <div className="dialog-body">{children}</div>}
      <ErrorLine error={error} />
      <footer className="dialog-buttons">{buttons}</footer>
    </Modal>
  );
}
