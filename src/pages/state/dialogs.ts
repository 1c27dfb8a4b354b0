// Questions and the toast. Questions wait in a queue, so one never replaces another and each gets its answer.

import type { Cancel, Clock } from '../../shared/clock.ts';
import type { Answer, ConfirmInput, ConfirmRequest } from '../ui/question.ts';
import { createStore } from './store.ts';

const TOAST_MS = 2500;

export interface Question {
  id: number;
  request: ConfirmRequest;
  /** Closes the question. Only the first answer counts. */
  answer(answer: Answer, text?: string): void;
}

export interface DialogsState {
  /** The first one is on screen. */
  questions: readonly Question[];
  toast: { message: string; shown: boolean };
}

export type DialogsStore = ReturnType<typeof createDialogsStore>;

export function createDialogsStore(clock: Clock) {
  const { set, ...store } = createStore<DialogsState>({ questions: [], toast: { message: '', shown: false } });
  let lastId = 0;
  let cancelHide: Cancel | undefined;

  // Stores the queue, then checks its front. The order matters because answering filters the
  // stored list: [b, c] must be in place before an outdated b cancels itself and leaves [c]. That
  // answer comes back here, so several outdated questions in a row fall away in one call.
  function line(questions: readonly Question[]) {
    set({ questions });
    const [next] = questions;
    // A request without `stillApplies` gives undefined here and stays.
    if (next?.request.stillApplies?.() === false) next.answer('cancel');
  }

  function enqueue(request: ConfirmRequest) {
    return new Promise<{ answer: Answer; text: string }>((resolve) => {
      const question: Question = {
        id: ++lastId,
        request,
        answer(answer, text = '') {
          resolve({ answer, text });
          line(store.get().questions.filter((other) => other !== question));
        },
      };
      const { questions } = store.get();
      // An urgent question pushes the one on screen back, unanswered; that one is checked again
      // when it returns to the front.
      line(request.first ? [question, ...questions] : [...questions, question]);
    });
  }

  return {
    ...store,
    ask: async (request: ConfirmRequest): Promise<Answer> => (await enqueue(request)).answer,
    /** The confirmed text, or null. */
    async askForText(request: ConfirmRequest & { input: ConfirmInput }): Promise<string | null> {
      const { answer, text } = await enqueue(request);
      // Any other answer, "extra" included, gives null, while a confirmed empty text gives ''.
      return answer === 'confirm' ? text : null;
    },
    cancelQuestions() {
      // Each answer stores a new array, so the loop still walks the list as it stood at the start.
      for (const question of store.get().questions) question.answer('cancel');
    },
    toast(message: string, durationMs = TOAST_MS) {
      // Otherwise the timer of the earlier toast would hide this one too soon.
      cancelHide?.();
      set({ toast: { message, shown: true } });
      cancelHide = clock.after(durationMs, () => set({ toast: { message, shown: false } }));
    },
  };
}
