// Steps for screenshots without looking at them: all that is known of each stands in its label.

import { readPieces } from '../../../shared/pieces.ts';
import { LABEL_MARKS, PICTURE_ALONE } from '../../../shared/prompt-kinds.ts';
import { asJson, firstWords, type Rule, wholeSop } from '../prompt.ts';

interface Label {
  number: number;
  app: string;
  title: string;
  note: string;
  /** The numbers of the note’s pieces. */
  from: number[];
}

const NUMBER = new RegExp(`^${LABEL_MARKS.start}(\\d+)`);
const AFTER_POINTER = new RegExp(`^-?[\\d.]+, -?[\\d.]+\\)(?=$|${LABEL_MARKS.note})`);

/** From the right: a window's title may hold any of the marks. */
function splitAtPointer(text: string): [place: string, note: string] {
  const { pointer } = LABEL_MARKS;
  for (let at = text.lastIndexOf(pointer); at >= 0; at = at > 0 ? text.lastIndexOf(pointer, at - 1) : -1) {
    const rest = text.slice(at + pointer.length);
    const numbers = AFTER_POINTER.exec(rest);
    if (numbers) return [text.slice(0, at), rest.slice(numbers[0].length)];
  }
  return ['', text];
}

function readLabel(block: string): Label[] {
  const numbered = NUMBER.exec(block);
  if (!numbered) return [];
  const [place, note] = splitAtPointer(block.slice(numbered[0].length));
  const [app = '', ...title] = place.slice(LABEL_MARKS.app.length).split(LABEL_MARKS.title);
  const number = Number(numbered[1]);
  const [, remark = ''] = note.split(LABEL_MARKS.note, 2);
  const { first = 0, pieces = [] } = readPieces(remark) ?? {};
  const from = pieces.map((_, at) => first + at);
  return [{ number, app, title: title.join(LABEL_MARKS.title), note: pieces.join('').trim(), from }];
}

function instructionFor({ app, title, note }: Label): string {
  if (note) return note;
  if (!app) return PICTURE_ALONE;
  return `In ${title ? `“${title}” (${app})` : app}, ${PICTURE_ALONE.replace('Do', 'do')}`;
}

/** Of equally common ones, the first. */
function commonest(texts: string[]): string {
  const groups = [...Map.groupBy(texts.filter(Boolean), (text) => text).values()];
  return groups.toSorted((a, b) => b.length - a.length)[0]?.[0] ?? '';
}

export const screenshots: Rule = ({ blocks }) => {
  const labels = blocks.slice(0, -1).flatMap(readLabel);
  if (labels.length === 0) return { refused: 'There is no screenshot to write a step for.' };
  const steps = labels.map((label) => ({
    step_number: label.number,
    instruction: instructionFor(label),
    notes: '',
    from: label.from,
  }));
  // Blurred screenshots have no title. The program's name says less than a note.
  const title =
    commonest(labels.map((label) => label.title)) ||
    firstWords(labels.find(({ note }) => note)?.note) ||
    commonest(labels.map((label) => label.app));
  return asJson(wholeSop({ title, steps }));
};

/** Empty texts leave those of the first part standing. */
export const overview: Rule = () => asJson({ title: '', overview: '', category: '', subcategory: '' });
