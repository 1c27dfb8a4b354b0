// Puts the steps of a text together with the details that the model wrote, and with whatever of the text is in neither.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { numbersOf, type SourceLine, wordsOfLine } from '../../../shared/source-lines.ts';
import { unguardHashes } from '../../../shared/source-text.ts';
import { type Apart, type KnownFacts, type ModelDetails, withKnownFacts } from '../../shell/ai/model-sop.ts';
import { leftOut } from '../../shell/ai/named-pieces.ts';
import { joined, type KeptStep, keepSource, type NumberedStep, nameOf } from './keep-source.ts';
import { quotingSteps } from './named-steps.ts';

export interface Aimed extends KnownFacts {
  /** The source's own revision history goes into `source_changelog_raw`, not into steps. */
  detectChangelog: boolean;
  /** The steps go into an SOP that has its own title and overview: only what no step says is added to these. */
  isAddition?: boolean;
}

export interface Written extends Apart {
  steps: NumberedStep[];
  /** What is dangerous or can't be undone. */
  warnings: string[];
}

const says = (text: string, name: string) => text.toLowerCase().includes(name.toLowerCase());

function numbered(steps: readonly KeptStep[], quoting: (text: string) => string) {
  let number = 0;
  return steps.map(({ instruction, notes, image_caption, is_section_header }) => ({
    step_number: is_section_header ? null : ++number,
    instruction: quoting(instruction),
    notes: quoting(unguardHashes(notes)),
    image_caption,
    ...(is_section_header && { is_section_header }),
  }));
}

export async function putTogether(
  aim: Aimed,
  read: readonly SourceLine[],
  { steps, elsewhere, explains, omitted, headings, history }: Written,
  details: ModelDetails,
): Promise<StoredManifest> {
  const wordsOf = new Map(headings.map(({ piece, words }) => [piece, words]));
  const lines = read.map((line): SourceLine => {
    const words = numbersOf(line).map((number) => wordsOf.get(number));
    if (line.kind === 'picture' || words.includes(undefined)) return line;
    const text = words.join(' ');
    const isWhole = words.every(Boolean) && leftOut([nameOf(line)], [], { text, pieces: [1] }).length === 0;
    return { ...line, kind: 'heading', text: isWhole ? `# ${text}` : line.text };
  });
  const { title = '', overview = '', author = '', department = '', warnings = [] } = details;
  const earlier = new Set(history);
  const earlierLines = lines.filter((line) => numbersOf(line).some((number) => earlier.has(number)));
  const told = joined(
    title,
    overview,
    author,
    department,
    warnings,
    earlierLines.map(({ text }) => text),
  );
  const known = withKnownFacts(details, aim);
  // The user may have set another author, and the SOP that an addition goes into has its own.
  const names = joined(overview, ...(aim.isAddition ? [] : [known.author, known.department]));
  const dropped = [author, department].filter((name) => !says(names, name));
  const isDropped = ({ kind, text }: SourceLine) => kind === 'fact' && dropped.some((name) => says(text, name));
  // What is to stay where it is was written nowhere else, whatever other list has it too.
  const inPlace = new Set([...explains, ...lines.filter(isDropped).flatMap(numbersOf)]);
  const kept = await keepSource(lines, steps, {
    title: aim.isAddition ? '' : title,
    text: told,
    pieces: [...new Set([...elsewhere, ...omitted]).difference(inPlace)],
    explains,
    history,
  });

  const ownHistory = joined(earlierLines.map(wordsOfLine), kept.history);
  const quoting = quotingSteps(kept.steps, lines);
  return {
    ...known,
    title: known.title && quoting(known.title),
    overview: quoting(joined(overview, kept.beside, aim.detectChangelog ? '' : ownHistory)),
    warnings: [...new Set([...warnings, ...kept.warnings].map(quoting))],
    steps: numbered(kept.steps, quoting),
    ...(aim.detectChangelog && ownHistory && { source_changelog_raw: ownHistory }),
  };
}
