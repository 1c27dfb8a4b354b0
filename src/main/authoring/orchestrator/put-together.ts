// Puts the portions of a text together with the details that the model wrote, and with whatever of the text is in neither.

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { withoutNumber } from '../../../shared/source-outline.ts';
import { unguardHashes } from '../../../shared/source-text.ts';
import { type KnownFacts, type ModelSop, type ModelStep, withKnownFacts } from '../../shell/ai/model-sop.ts';
import { isPlainList, joined, type Kept, type KeptStep, keepSource } from './keep-source.ts';
import { headingsBefore } from './portions.ts';

/** A piece of the text, with the steps that were written from it. */
export interface WrittenPortion {
  text: string;
  /** "2/5" */
  label: string;
  steps: ModelStep[];
}

export interface Aimed extends KnownFacts {
  /** The source's own revision history goes into `source_changelog_raw`, not into steps. */
  detectChangelog: boolean;
  /** The steps go into an SOP that has its own title and overview: only what no step says is added to these. */
  isAddition?: boolean;
}

/** The step of a numbered heading that goes on in the next portion is one. Others that are alike stand there twice. */
function joinSteps(kept: readonly Kept[], portions: readonly WrittenPortion[]): KeptStep[] {
  const texts = portions.map(({ text }) => text);
  const headingBefore = (at: number) => withoutNumber(headingsBefore(texts.slice(0, at), texts[at] ?? '').at(-1) ?? '');
  const all: KeptStep[] = [];
  for (const [at, { steps }] of kept.entries()) {
    const [first, ...others] = steps;
    const last = all.at(-1);
    const goesOn = first && first.instruction === last?.instruction && first.instruction === headingBefore(at);
    if (goesOn) last.notes = joined(last.notes, first.notes);
    all.push(...(first && !goesOn ? [first] : []), ...others);
  }
  return all;
}

function numbered(steps: readonly KeptStep[]) {
  let number = 0;
  return steps.map((step) => ({
    ...{ step_number: step.is_section_header ? null : ++number, ...step },
    notes: unguardHashes(step.notes),
  }));
}

export async function putTogether(
  aim: Aimed,
  portions: readonly WrittenPortion[],
  { details, record }: ModelSop,
): Promise<StoredManifest> {
  const { title = '', overview = '', warnings = [] } = details;
  const history = aim.detectChangelog ? textOr(record.source_changelog_raw) : '';
  const beside = { title: aim.isAddition ? '' : title, overview, warnings, history };
  const isPlain = portions.every(({ text }) => isPlainList(text));
  const kept: Kept[] = [];
  for (const [at, { text, steps }] of portions.entries()) {
    const hasHeadings = kept.some((one) => one.steps.some((step) => step.is_section_header));
    kept.push(keepSource(text, steps, beside, { beginning: at === 0, isPlainList: isPlain, hasHeadings }));
    // Some take a twentieth of a second, and there may be dozens.
    await nextTurn();
  }

  const hasOverview = !aim.isAddition || kept.some(({ needsOverview }) => needsOverview);
  const earlier = joined(history, ...kept.flatMap((one) => one.history));
  const told = [...kept.flatMap((one) => one.beside), aim.detectChangelog ? '' : earlier];
  return {
    ...withKnownFacts(details, aim),
    overview: joined(hasOverview ? overview : '', ...told),
    warnings: [...new Set([...warnings, ...kept.flatMap((one) => one.warnings)])],
    steps: numbered(joinSteps(kept, portions)),
    ...(aim.detectChangelog && earlier && { source_changelog_raw: earlier }),
  };
}
