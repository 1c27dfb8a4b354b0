// What a blur session tells the page, with "Acme" as its one blur.

import type { BlurRow, StepBlurView } from '../../../src/shared/requests/step-blur.ts';

export const ACME: BlurRow = {
  id: 'b1',
  kind: 'text',
  mode: 'everywhere',
  label: 'Acme',
  texts: ['Acme'],
  on: true,
  steps: ['step-1'],
  matching: false,
  pending: null,
};

export const blurView = (more: Partial<StepBlurView> = {}): StepBlurView => ({
  total: 1,
  read: 1,
  loading: false,
  load: { done: 2, of: 2 },
  down: false,
  downReason: '',
  reading: false,
  unread: [],
  keys: ['step-1'],
  rows: [ACME],
  covers: {},
  sigs: {},
  baked: 0,
  ...more,
});
