// The shape that the model is asked to match. `readModelSop` takes no more than this.

import { PIECES_SCHEMA } from '../../shell/ai/named-pieces.ts';

const text = (description: string) => ({ type: 'string', description });
const texts = (description: string) => ({ type: 'array', items: { type: 'string' }, description });

/**
 * A step needs only its number and instruction, so readers must expect any other field to be
 * absent. `procedure_analysis` stands last here but is asked for before the steps, and its
 * description is what tells the model so. `from` is taken from `PIECES_SCHEMA`, which keeps the
 * numbers of remarks in one shape wherever they are asked for. The freeze covers only the top
 * level, so treat the nested objects as read-only too.
 */
export const GENERATION_SCHEMA = Object.freeze({
  type: 'object',
  required: ['title', 'overview', 'procedure_analysis', 'steps'],
  properties: {
    title: text('The subject and outcome of the procedure.'),
    overview: text('The purpose of the procedure and the state in which it ends.'),
    category: text('A broad category for the procedure.'),
    subcategory: text('The specific feature or workflow.'),
    tags: texts('At most 5 specific keywords.'),
    steps: {
      type: 'array',
      minItems: 1,
      items: {
        type: 'object',
        required: ['step_number', 'instruction'],
        properties: {
          step_number: { type: 'integer', minimum: 1 },
          instruction: text('One clear imperative sentence.'),
          notes: text('What else is to be known at this step; may be empty.'),
          from: PIECES_SCHEMA.from,
          image_caption: text('A short caption for the screenshot.'),
          crop_hint: {
            type: 'object',
            description: 'A region of the step’s screenshot, normalised 0–1, with the keys x, y, width and height.',
          },
        },
      },
    },
    warnings: texts('Cautions for the whole procedure.'),
    procedure_analysis: text('What the whole sequence accomplishes, and its end state. Emit it before "steps".'),
  },
});
