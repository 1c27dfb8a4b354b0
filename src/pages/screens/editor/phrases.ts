// What of a typed text is undone together: a phrase, neither a letter nor the whole text.

const PAUSE_MS = 800;
const TYPED = /^(insertText|insertCompositionText|insertLineBreak|deleteContent(Backward|Forward))$/;
/** The last letter before the caret begins another phrase. */
const BEGINS_PHRASE = /([.,;:!?…]\s+|[。、！？]\s*|\n\s*)\S$/u;

type Input = Pick<Event, 'timeStamp'> & Partial<Pick<InputEvent, 'inputType' | 'isComposing'>>;
type Field = Pick<HTMLTextAreaElement, 'value' | 'selectionEnd'>;

/** For one field. */
export function createPhrases() {
  let phrase = {};
  let last = { at: Number.NEGATIVE_INFINITY, length: 0, takesAway: true, isComposing: false };

  return {
    /** What an input method composes is one piece, however long somebody looks for the right signs. */
    beginComposing() {
      last.isComposing = false;
    },

    phraseOf({ timeStamp: at, inputType = '', isComposing = false }: Input, { value, selectionEnd }: Field): object {
      const takesAway = value.length <= last.length;
      const isNew = takesAway ? !last.takesAway : BEGINS_PHRASE.test(value.slice(0, selectionEnd));
      const goesOn = TYPED.test(inputType) && at - last.at <= PAUSE_MS && !isNew;
      if (!goesOn && !(isComposing && last.isComposing)) phrase = {};
      last = { at, length: value.length, takesAway, isComposing };
      return phrase;
    },
  };
}
