// Reads the little Markdown that the agreement is written in: headings, rules, bullets and wrapped paragraphs.

export type AgreementBlock =
  | { type: 'h'; level: number; text: string }
  | { type: 'hr' }
  | { type: 'ul'; items: string[] }
  | { type: 'p'; text: string };

export function agreementMarkdown(text: string): AgreementBlock[] {
  const blocks: AgreementBlock[] = [];
  let afterBlank = false;
  for (const line of text.split('\n').map((raw) => raw.trimEnd())) {
    const open = afterBlank ? undefined : blocks.at(-1);
    const [, hashes, heading = ''] = /^(#{1,3})\s+(.*)/.exec(line) ?? [];
    const [, bullet] = /^[-*]\s+(.*)/.exec(line) ?? [];
    const words = line.trim();
    afterBlank = words === '';
    if (afterBlank) continue;

    if (words === '---') blocks.push({ type: 'hr' });
    else if (hashes) blocks.push({ type: 'h', level: hashes.length, text: heading });
    else if (open?.type === 'ul') open.items.push(bullet ?? `${open.items.pop()} ${words}`);
    else if (bullet) blocks.push({ type: 'ul', items: [bullet] });
    else if (open?.type === 'p') open.text += ` ${words}`;
    else blocks.push({ type: 'p', text: words });
  }
  return blocks;
}

/** The pieces of a text; those at odd places stood between double asterisks. */
export function boldRuns(text: string): string[] {
  return text.split(/\*\*([^*]+)\*\*/);
}
