// What a question to the user is made of, and how it can end.

export type Answer = 'confirm' | 'extra' | 'cancel';

export interface ConfirmRequest {
  title: string;
  description: string;
  confirmLabel?: string;
  cancelLabel?: string;
  /** A third button, between the other two. */
  extraLabel?: string;
  danger?: boolean;
  hideCancel?: boolean;
  /** Goes before every other question, even the one on screen. For the question on closing the window. */
  first?: boolean;
  /** Tested when its turn comes; a question that no longer applies answers as cancelled, unseen. */
  stillApplies?(): boolean;
  input?: ConfirmInput;
}

/** A line of text to confirm with. */
export interface ConfirmInput {
  label: string;
  value: string;
  /** Why this text cannot be taken, or null. */
  refusal?(value: string): string | null;
}
