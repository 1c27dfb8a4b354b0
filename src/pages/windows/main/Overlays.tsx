// What lies above everything, the gates included: the question whose turn it is, and the toast.

import { useApp } from '../../commands/context.ts';
import type { Gate } from '../../rules/gates.ts';
import { useStore } from '../../state/store.ts';
import { ConfirmDialog } from '../../ui/ConfirmDialog.tsx';
import { Toast } from '../../ui/Toast.tsx';

export function Overlays({ gate }: { gate: Gate | null }) {
  const { questions, toast } = useStore(useApp().stores.dialogs);
  const [question] = questions;
  // The browser stacks dialogs in the order they open, so a new gate makes the question open again above it.
  return (
    <>
      {question && <ConfirmDialog key={`${question.id} ${gate}`} {...question.request} onAnswer={question.answer} />}
      <Toast toast={toast} />
    </>
  );
}
