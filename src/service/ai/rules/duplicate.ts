// Without a model, all that can be said of two SOPs is how many of their steps read the same.

import { counted } from '../../../shared/counted.ts';
import { plainWords } from '../../../shared/plain-words.ts';
import { COMPARED_BY_RULE, PAIR_MARKS } from '../../../shared/prompt-kinds.ts';
import { asJson, type Rule } from '../prompt.ts';

const stepsIn = (block: string) =>
  Array.from(block.matchAll(/^\d+\. (.+)$/gm), ([, step = '']) => plainWords(step).join(' '));

export const duplicate: Rule = ({ text }) => {
  const [a = [], b = []] = text.split(`\n\n${PAIR_MARKS.b}`).map(stepsIn);
  const same = a.filter((step) => step !== '' && b.includes(step)).length;
  const found = same === 0 ? 'no step has' : `${counted(same, 'step')} ${same === 1 ? 'has' : 'have'}`;
  return asJson({ text: `The two texts are alike, and ${found} the same words in both. ${COMPARED_BY_RULE}` });
};
