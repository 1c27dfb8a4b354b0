// The base of every dialog and gate. While it is mounted the page behind is inert and gets no keys;
// afterwards the focus goes back to where it was.

import { type ComponentProps, type MouseEvent, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { classes } from './classes.ts';
import { type LayerKey, useLayerKeys } from './layer-keys.ts';
import './Modal.css';

interface ModalProps extends Omit<ComponentProps<'dialog'>, 'ref' | 'onCancel' | 'onClose' | 'onKeyDown'> {
  /** Escape, or a click beside it. Leave it out while the dialog must stay. */
  onCancel?(): void;
  /** Every key while this is the top layer, also when nothing inside it has the focus. */
  onKey?(event: LayerKey): void;
}

function isOnBackdrop({ target, currentTarget, clientX, clientY }: MouseEvent): boolean {
  const { left, right, top, bottom } = currentTarget.getBoundingClientRect();
  return target === currentTarget && (clientX < left || clientX > right || clientY < top || clientY > bottom);
}

/** The focus starts on the element with `data-autofocus`, else on the first control. */
export function Modal({ onCancel, onKey, className, ...rest }: ModalProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  const onKeyDown = useLayerKeys(dialog, onCancel, onKey);

  useLayoutEffect(() => {
    const element = dialog.current;
    element?.showModal();
    element?.querySelector<HTMLElement>('[data-autofocus]')?.focus();
    return () => element?.close();
  }, []);

  // A press, not a click: a selection dragged out of the box is no cancel.
  function onMouseDown(event: MouseEvent) {
    if (!isOnBackdrop(event)) return;
    event.preventDefault();
    if (event.button === 0) onCancel?.();
  }

  // Outside its screen: were that covered meanwhile, an unseen dialog would block the whole window.
  return createPortal(
    <dialog
      ref={dialog}
      className={classes('modal', className)}
      closedby="none"
      onKeyDown={onKeyDown}
      onMouseDown={onMouseDown}
      {...rest}
    />,
    document.body,
  );
}
